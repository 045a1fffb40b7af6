#include "por/write_binary_image.h"

#include <bit>
#include <limits>

#include "core/common/error_image.h"
#include "por/module_error.h"
#include "por/unit_walk.h"
#include "por/value_type.h"

namespace Por::Util {
namespace {

static_assert(std::endian::native == std::endian::little);

class ImageWriter {
public:
    explicit ImageWriter(Blob& out) : out_(out) {}

    void Begin() { out_.push_back('U'); }
    void End() { out_.push_back('E'); }
    void Property(const Title& name) { WriteName('P', name); }
    void Trait(const Title& name) { WriteName('T', name); }
    void Nil() { WriteKind(ValueType::Nil); }
    void Array() { out_.push_back('A'); }
    void Composite() { out_.push_back('C'); }

    template <class T>
    void Value(const T& value) {
        WriteKind(kValueType<T>);
        Write(&value, sizeof value);
    }
    void Value(const Blob& value) { WriteSized(ValueType::Blob, value.data(), value.size()); }
    void Value(const Common::String& value) {
        WriteSized(ValueType::String, value.data(), value.size() * sizeof(char16_t));
    }
    void Value(const Common::Error& value) {
        const std::string image = Common::ToBinary(value);
        WriteSized(ValueType::Error, image.data(), image.size());
    }

private:
    void Write(const void* data, size_t size) {
        const auto* bytes = static_cast<const uint8_t*>(data);
        out_.insert(out_.end(), bytes, bytes + size);
    }
    void WriteKind(ValueType kind) { out_.push_back(static_cast<uint8_t>(kind)); }
    void WriteSized(ValueType kind, const void* data, size_t size) {
        if (size > std::numeric_limits<uint32_t>::max()) throw ModuleError(Messages::OutOfRange);
        WriteKind(kind);
        const auto length = static_cast<uint32_t>(size);
        Write(&length, sizeof length);
        Write(data, size);
    }
    void WriteName(uint8_t marker, const Title& name) {
        out_.push_back(marker);
        Value(Common::Utf16FromUtf8(name.GetText()));
    }

    Blob& out_;
};

}  // namespace

void WriteBinaryImage(const View::Unit& unit, Blob& out) {
    ImageWriter writer(out);
    WalkUnitHierarchy(unit, writer);
}

}  // namespace Por::Util

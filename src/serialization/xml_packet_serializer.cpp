#include "serialization/xml_packet_serializer.h"

#include <charconv>

#include "core/common/error_image.h"
#include "core/text/base64.h"
#include "core/xml/xml_writer.h"
#include "serialization/typed_writes.h"

namespace Serialization {
namespace {

std::string TextOf(const Common::Guid& id) { return id.ToString(); }
std::string TextOf(const Common::String& text) {
    std::string escaped;
    Common::EscapeXmlText(escaped, text, Common::XmlPlace::Packet);
    return escaped;
}
std::string TextOf(const std::string& text) {  // each byte is a character
    const auto* bytes = reinterpret_cast<const unsigned char*>(text.data());
    return TextOf(Common::String(bytes, bytes + text.size()));
}
std::string TextOf(const std::vector<uint8_t>& bytes) { return Common::Base64EncodeNarrow(bytes); }
std::string TextOf(const Common::SharedBlob& blob) {
    return Common::Base64EncodeNarrow(blob.GetBytes());
}
std::string TextOf(const Common::Error& error) {
    const std::string image = Common::ToBinary(error);
    return TextOf(std::vector<uint8_t>(image.begin(), image.end()));
}
std::string TextOf(double value) {  // whatever the locale
    char text[32];
    return {text, std::to_chars(text, std::end(text), value, std::chars_format::general, 6).ptr};
}
template <std::integral Number>
std::string TextOf(Number value) {
    return std::to_string(value);
}

class XMLPacketSerializer final : public TypedWrites<XMLPacketSerializer, Serializer> {
public:
    explicit XMLPacketSerializer(uint32_t variant_id) : variant_id_(variant_id) {}

    template <class T>
    Serializer& WriteValue(const FieldDescriptor& field, const T& value) {
        BeginNode(field);
        if (!left_out_) packet_ += TextOf(value);
        return EndNode(field);
    }

    void TakeResult(std::vector<uint8_t>& result) override {
        packet_ += "</XML_SERIALIZER>";
        result.assign(packet_.begin(), packet_.end());
        packet_ = {};
    }
    Common::SharedBlob TakeResult() override {
        std::vector<uint8_t> result;
        TakeResult(result);
        return Common::SharedBlob(result);
    }

    FieldDescriptor GetCurrentField() override {
        return {open_elements_.empty() ? std::string() : open_elements_.back()};
    }

    Serializer& BeginNode(const FieldDescriptor& field) override {
        const bool has_variant = variant_id_ && field.VariantId;
        if (left_out_ || (has_variant && field.VariantId != variant_id_)) {
            ++left_out_;
            return *this;
        }
        if (field.Name.empty()) return *this;
        open_elements_.push_back(field.Name);
        packet_ += "<" + field.Name;
        if (field.Category) {
            const uint64_t version = has_variant ? field.VariantVersion : field.Category;
            packet_ += " version=\"" + std::to_string(version) + "\"";
        }
        packet_ += ">";
        return *this;
    }

    Serializer& EndNode(const FieldDescriptor& field) override {
        if (left_out_) {
            --left_out_;
            return *this;
        }
        if (field.Name.empty()) return *this;
        WriteTraits(field);
        packet_ += "</" + field.Name + ">";
        if (!open_elements_.empty()) open_elements_.pop_back();
        return *this;
    }

    Serializer& SetCategory(uint64_t category) override {
        category_ = category;
        return *this;
    }
    uint64_t GetCategory() const override { return category_; }

private:
    void WriteTraits(const FieldDescriptor& field) {
        std::string traits;
        for (const MetaInfo& info : {field.TypeMetaInfo, field.FieldMetaInfo}) {
            if (!info) continue;
            for (const auto& [name, kind, value] : *info)
                traits += std::string("<trait  name=\"") + name + "\" type=\"" + kind + "\">" +
                          TextOf(std::string(value ? value : "")) + "</trait>";
        }
        if (!traits.empty()) packet_ += "<traits>" + traits + "</traits>";
    }

    const uint32_t variant_id_;
    std::string packet_ = "\xEF\xBB\xBF<XML_SERIALIZER>";
    std::vector<std::string> open_elements_;
    uint32_t left_out_ = 0;  // open nodes that belong to another variant, or lie in one that does
    uint64_t category_ = 0;
};

}  // namespace

std::unique_ptr<Serializer> CreateXMLPacketSerializer(uint32_t, uint32_t variant_id) {
    return std::make_unique<XMLPacketSerializer>(variant_id);
}

}  // namespace Serialization

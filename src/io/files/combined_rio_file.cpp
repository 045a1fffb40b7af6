#include "io/files/combined_rio_file.h"

#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using namespace Common;

using Reader = Detail::RiMixin<
    Detail::DelegateBase<rio_file, ri_file, Detail::DelegateRules{.forwards_empty = true}>>;

class CombinedRioFile final : public Reader {
public:
    CombinedRioFile(PointerVariant<ri_file> reader, PointerVariant<o_file> writer)
        : Reader(std::move(reader)), writer_(std::move(writer)) {}

    void Write(const void* buffer, size_t size, size_t& count) override {
        Transfer(*writer_, size, count, [&](o_file& file) { file.Write(buffer, size, count); });
    }
    void Flush() override {
        Forward(*writer_, [](o_file& file) { file.Flush(); });
    }
    void Truncate(int64_t) override { SetNotSupported(); }

    // What the reader doesn't know the writer may.
    void IOCTL(IoctlRequest& request) override {
        if (HasError()) return;
        Reader::IOCTL(request);
        Error error = TakeError();
        if (error.GetCode() == Messages::NotSupported.code)
            Forward(*writer_, [&](o_file& file) { file.IOCTL(request); });
        else
            SetError(std::move(error));
    }

private:
    const PointerVariant<o_file> writer_;
};

}  // namespace

std::unique_ptr<rio_file> CreateCombinedRioFile(PointerVariant<ri_file> reader,
                                                PointerVariant<o_file> writer) {
    return std::make_unique<CombinedRioFile>(std::move(reader), std::move(writer));
}

}  // namespace VizOdiziv

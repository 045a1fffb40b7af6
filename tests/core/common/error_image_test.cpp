#include "core/common/error_image.h"

#include <gmock/gmock.h>

#include "core/file/messages.h"

namespace Common {
namespace {

using namespace std::string_literals;
using testing::StrEq;

template <class Number>
std::string Bytes(Number number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

Error MakeError() {
    const Here here("some/file.cpp", "Function", 7);
    return Error(RaisedText(Messages::FileNotFound, here))
        .With("path", u"\u00E9")
        .With("size", 5)
        .AddReason(Error(ErrorCode(3, here), "\xE9").With("name", "\xE9"));
}

TEST(ErrorImage, HoldsEveryRecordWithItsParametersAndPlace) {
    const Error error = MakeError();
    const std::string place =
        "$module\0Ahostdeck_agent_lxa64_28500\0"
        "$file\0Asome/file.cpp\0$func\0AFunction\0$line\0N"s +
        Bytes<uint64_t>(7) + "\0"s;
    const std::string image = "\1" + Bytes(0x40011) + Bytes(error.GetLocation().id) +
                              "The specified file does not exist.\0"
                              "path\0W\xC3\xA9\0size\0N"s +
                              Bytes<uint64_t>(5) + place + Bytes(3) +
                              Bytes(error.GetLocation().id) + "\xC3\xA9\0name\0A\xE9\0"s + place;
    EXPECT_EQ(ToBinary(error), image);

    Error rebuilt = FromBinary(image);
    EXPECT_EQ(ToBinary(rebuilt), image);
    EXPECT_EQ(rebuilt.GetMessage(), u"The specified file does not exist.");
    EXPECT_EQ(String(rebuilt.GetWideParameter("path")), u"\u00E9");
    EXPECT_EQ(rebuilt.GetAnsiParameter("path"), nullptr) << "of another kind";
    EXPECT_EQ(rebuilt.GetNumberParameter("size"), 5u);
    EXPECT_EQ(rebuilt.GetNumberParameter("siz"), 0u);
    EXPECT_THAT(rebuilt.GetParameterNames(), StrEq("path,size,$module"));
    EXPECT_THAT(rebuilt.GetLocation().file, StrEq("some/file.cpp"));

    const Error copy = rebuilt;
    rebuilt.AddReason(Error());
    EXPECT_EQ(ToBinary(copy), image) << "the shared record has been copied, not changed";
    EXPECT_EQ(rebuilt.GetMessage(), copy.GetMessage());
}

TEST(ErrorImage, IsOneByteForSuccess) {
    EXPECT_EQ(ToBinary({}), "\1");
    for (const char* image : {"", "\1", "\2"}) EXPECT_FALSE(FromBinary(image));
}

TEST(ErrorImage, GivesTheRecordsBeforeAFlaw) {
    const std::string first = "\1" + Bytes(3) + Bytes<uint64_t>(9) + "first\0\0"s;
    ASSERT_EQ(FromBinary(first).GetMessage(), u"first");

    const std::string header = Bytes(4) + Bytes<uint64_t>(9);
    const std::string second = header + "second\0n\0N12345678w\0Wx\0a\0Ay\0\0"s;
    ASSERT_EQ(FromBinary(first + second).GetReason().GetMessage(), u"second");

    std::vector<std::string> flawed = {
        Bytes(0) + second.substr(4),  // the code 0 ends the image
        header + "bad\xFF\0\0"s,       header + "\0w\0W\xFF\0\0"s,
        header + "\0name\0Xtext\0\0"s, header + "\0two,names\0Atext\0\0"s,
    };
    std::string crowded = header + '\0';
    for (int i = 0; i < 100; ++i) crowded += "name\0N"s + Bytes<uint64_t>(i);
    EXPECT_EQ(ToBinary(FromBinary("\1" + crowded + '\0')), "\1" + crowded + '\0');
    flawed.push_back(crowded + "name\0A\0\0"s);
    for (size_t size = 0; size < second.size(); ++size) flawed.push_back(second.substr(0, size));
    for (const std::string& flaw : flawed) {
        const Error error = FromBinary(first + flaw);
        EXPECT_EQ(error.GetMessage(), u"first");
        EXPECT_FALSE(error.GetReason()) << testing::PrintToString(flaw);
    }
}

// Places are kept until the process exits, and a peer could send new ones without end.
TEST(ErrorImage, KeepsOnlySoManyPlaces) {
    const auto places_kept = [] {
        int count = 0;
        for (int i = 0; i < 2000; ++i) {
            const std::string file = std::to_string(i) + std::string(4096, 'x');
            const Error error = FromBinary("\1" + Bytes(3) + Bytes<uint64_t>(9) +
                                           "text\0$file\0A"s + file + "\0\0"s);
            count += error.GetLocation().file && error.GetLocation().file == file;
        }
        return count;
    };
    EXPECT_EXIT(_exit(places_kept() / 100), testing::ExitedWithCode(9), "");
}

TEST(DeserializeError, NeverTakesAnUnreadableImageForSuccess) {
    const Error error = Error(Messages::CannotOpenFile).AddReason(Error(Messages::FileNotFound));
    const std::string image = ToBinary(error);
    const struct {
        std::string image;
        uint32_t code;
    } cases[] = {
        {ToBinary({}), 0},
        {image, 0x40007},
        {"", 0x15D0014},
        {"\2", 0x15D0014},
        {"\2" + image.substr(1), 0x15D0014},
        {image.substr(0, 5), 0x15D0014},
    };
    for (const auto& [bytes, code] : cases)
        EXPECT_EQ(DeserializeError(bytes.data(), bytes.size()).GetCode(), code)
            << testing::PrintToString(bytes);
    EXPECT_EQ(DeserializeError(image.data(), image.size()).GetReason().GetCode(), 0x40011u);
    EXPECT_EQ(DeserializeError(nullptr, 0).GetCode(), 0x15D0014u);
}

}  // namespace
}  // namespace Common

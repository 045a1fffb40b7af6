#include "core/common/error.h"

#include <gmock/gmock.h>

#include "core/common/error_record.h"
#include "core/common/message_catalogue.h"
#include "core/file/messages.h"

namespace Common {
namespace {

using testing::StrEq;

TEST(Error, CarriesItsCodeTextAndPlace) {
    const uint32_t line = __LINE__ + 1;
    const Error error(Messages::EndOfFile);
    EXPECT_EQ(error.GetCode(), 0x40002u);
    EXPECT_EQ(error.GetMessage(), u"The end of the file has been reached.");
    EXPECT_EQ(error.GetRecord()->size, 80u) << "a catalogue text is not copied";

    const SourceLocation location = error.GetLocation();
    EXPECT_THAT(location.file, StrEq("tests/core/common/error_test.cpp"));
    EXPECT_THAT(location.function, StrEq("TestBody"));
    EXPECT_EQ(location.line, line);
    EXPECT_EQ(Error(5).GetLocation().id - location.id, __LINE__ - line) << "one value a file";
}

TEST(Error, IsSuccessForTheCodeZero) {
    for (const Error& error : {Error(), Error(0), Error(0, "text"), Error(0, u"text")}) {
        EXPECT_FALSE(error);
        EXPECT_EQ(error.GetCode(), 0u);
        EXPECT_EQ(error.GetMessage(), u"");
        EXPECT_EQ(error.GetParameterNames(), nullptr);
        EXPECT_EQ(error.GetLocation().line, 0u);
    }
}

TEST(Error, KeepsNamedParametersAtTheirFixedPlaces) {
    const Error error = Error(Messages::CannotRenameFile)
                            .With("path1", "/a")
                            .With("path2", u"\u00E9")
                            .With("number", 7)
                            .AddReason(Error(5));
    EXPECT_THAT(error.GetParameterNames(), StrEq("path1,path2,number,$module"));
    EXPECT_THAT(error.GetAnsiParameter("path1"), StrEq("/a"));
    EXPECT_EQ(error.GetWideParameter("path1"), nullptr) << "of another kind";
    EXPECT_EQ(String(error.GetWideParameter("path2")), u"\u00E9");
    EXPECT_EQ(error.GetNumberParameter("number"), 7u);
    EXPECT_THAT(error.GetAnsiParameter("$module"), StrEq("hostdeck_agent_lxa64_28500"));
    EXPECT_EQ(error.GetReason().GetCode(), 5u);

    const char* record = reinterpret_cast<const char*>(error.GetRecord());
    const uint64_t first_text = *reinterpret_cast<const uint64_t*>(record + 80);
    EXPECT_EQ(first_text, 80u + 3 * 8) << "the catalogue text before it is not copied";
    EXPECT_THAT(record + first_text, StrEq("/a"));
}

TEST(Error, ReplacesItsReasonWithoutChangingCopies) {
    Error error(1);
    error.AddReason(Error(2));
    const Error copy = error;
    error.AddReason(Error(3)).AddReason(Error(4));
    EXPECT_EQ(error.GetReason().GetCode(), 4u);
    EXPECT_EQ(copy.GetReason().GetCode(), 2u);
    EXPECT_EQ(error.FindByCode(4).GetCode(), 4u);
    EXPECT_FALSE(error.FindByCode(2));

    error.AddReason(error);
    EXPECT_EQ(error.GetReason().GetReason().GetCode(), 4u) << "a copy of itself, not a circle";

    const Error reason(6);
    EXPECT_EQ(Error().AddReason(reason).GetRecord(), reason.GetRecord());
}

TEST(Error, HoldsTheErrorOfTheCLibrary) {
    Error error(1);
    AddPosixError(error, ENOENT);
    const Error reason = error.GetReason();
    EXPECT_EQ(reason.GetCode(), 0xFFF1u);
    EXPECT_EQ(reason.GetNumberParameter("code"), 2u);
    EXPECT_THAT(reason.GetParameterNames(), StrEq("code,$module"));
    EXPECT_EQ(reason.GetMessage(), u"No such file or directory");
}

TEST(Error, WidensAnEightBitTextByteByByte) { EXPECT_EQ(Error(1, "\xE9").GetMessage(), u"\u00E9"); }

}  // namespace
}  // namespace Common

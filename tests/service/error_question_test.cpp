#include "service/error_question.h"

#include <gmock/gmock.h>

namespace VizOdiziv {
namespace {

using Common::Error;

TEST(MessageConverter, TellsAboutAnError) {
    const Error error =
        Error(0x2760003, u"outer").AddReason(Error(5, u"reason").AddReason(Error(6, u"inner")));
    EXPECT_EQ(ConvertErrorToMessage(error, 0x20211), (Core::NamedTexts{{"Target", u"Messenger"},
                                                                       {"Title", u"Error"},
                                                                       {"Message", u"outer"},
                                                                       {"Details", u"reason"},
                                                                       {"Actions", u"131601"},
                                                                       {"Code", u"41287683"},
                                                                       {"Event", u"41287683"}}));
    const auto success = ConvertErrorToMessage({}, 0);
    EXPECT_EQ(success.size(), 6u) << "no details";
    EXPECT_EQ(success.at("Message"), u"");
    EXPECT_EQ(success.at("Code"), u"0");
}

TEST(MessageConverter, ReadsTheResponse) {
    Core::NamedTexts message = {{"Other", u"stays"}, {"Response", u"old"}};
    MakeResponseMessage(0x20000, message);
    EXPECT_EQ(message, (Core::NamedTexts{{"Other", u"stays"}, {"Response", u"131072"}}));
    EXPECT_EQ(ConvertResponse(message), 0x20000u);

    const std::pair<Common::String, uint32_t> cases[] = {
        {u" 512 and more", 512}, {u"", 0}, {u"x1", 0}, {u"99999999999", 0xFFFFFFFF}};
    for (const auto& [text, response] : cases)
        EXPECT_EQ(ConvertResponse({{"Response", text}}), response) << Common::ToString(text);
    EXPECT_EQ(ConvertResponse({}), 0u);
}

}  // namespace
}  // namespace VizOdiziv

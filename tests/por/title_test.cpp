#include "por/title.h"

#include <gtest/gtest.h>

#include <cstring>

namespace Por {
namespace {

TEST(Title, IsTheSameNameWhateverItWasMadeFrom) {
    char buffer[10] = "abc";
    const Title literal("abc");
    const Title copies[] = {Title(buffer), Title(std::string("abc")),
                            Title(static_cast<const char*>(buffer)), Title(Common::String(u"abc"))};
    buffer[0] = 'x';
    for (const Title& copy : copies) {
        EXPECT_EQ(copy, literal);
        EXPECT_EQ(copy.GetHash(), 0x28253ca30c4acu);
    }
    const char constant[] = "abc";  // no literal, although it has the type of one
    EXPECT_NE(Title(constant).GetText(), constant);
    EXPECT_EQ(Title(static_cast<const char*>(nullptr)), Title());
    EXPECT_EQ(Title().GetHash(), 0x9e3779b9u);
}

// Its own text, the pointer to the text in use, the hash.
TEST(Title, LiesInMemoryAsTheAgentReadsIt) {
    Title assigned("other");
    assigned = Title(std::string("abc"));
    for (const Title& title : {Title("abc"), assigned}) {
        const char* text;
        std::memcpy(&text, reinterpret_cast<const char*>(&title) + sizeof(std::string),
                    sizeof text);
        EXPECT_STREQ(text, "abc");
    }
    EXPECT_EQ(sizeof(Title), sizeof(std::string) + 16);
}

TEST(Title, SortsByItsBytes) {
    EXPECT_LT(Title("B"), Title("a"));
    EXPECT_LT(Title("ab"), Title("abc"));
    EXPECT_LT(Title("z"), Title("\xC3\xA9"));
}

}  // namespace
}  // namespace Por

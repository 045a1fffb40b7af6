/*
 * Writes trees of xml_tag to a file in memory, as text or as binary XML, and loads documents back
 * into trees. Most tests compare the exact bytes or check that a tree survives the way out and
 * back. The others give the reader broken documents and the writer trees that it must refuse. A
 * tag with n children has n + 1 texts, one before each child and one behind the last, and many of
 * the expected values rest on that.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "core/file/memory_file.h"
#include "core/file/posix_folder.h"
#include "core/xml/xml_reader.h"
#include "core/xml/xml_writer.h"

namespace Common {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;

// What LoadXml has given back. The tests look at line and column just for documents that fail.
struct Loaded {
    bool complete;
    std::unique_ptr<xml_tag> root;
    uint32_t line, column;
};

Loaded Load(const std::string& document) {
    MemoryFile file;
    Write(file, document.data(), document.size());
    // Writing has left the position at the end, and the reader starts from where the file stands.
    file.Rewind();
    Loaded loaded;
    loaded.complete = LoadXml(loaded.root, file, loaded.line, loaded.column);
    return loaded;
}

std::string Save(const xml_tag& root, unsigned flags = XML_SAVE_NO_DECLARATION) {
    MemoryFile file;
    SaveXml(&root, file, flags);
    EXPECT_TRUE(file.IsOk());
    // The size is passed along because binary XML contains zero bytes, at which a plain C string
    // would end.
    return {file.GetData(), file.GetSize()};
}

bool IsRefused(const xml_tag& root, unsigned flags = 0) {
    MemoryFile file;
    SaveXml(&root, file, flags);
    // Both must hold: the file carries an error, and no part of a document has been left in it.
    return file.TakeError() && file.GetSize() == 0;
}

bool AreSame(const xml_tag& a, const xml_tag& b) {
    // With both ends given, std::equal also compares the numbers of children, so a missing child
    // is a difference.
    return a.Name == b.Name && a.Attributes == b.Attributes && a.Text == b.Text &&
           std::equal(a.Children.begin(), a.Children.end(), b.Children.begin(), b.Children.end(),
                      [](const auto& one, const auto& other) { return AreSame(*one, *other); });
}

xml_tag& Add(xml_tag& parent, const char* name, String text = {}) {
    xml_tag& child = parent.AddChild(std::make_unique<xml_tag>(name));
    // Text[0] of the new tag is the text before its first child. The parent owns the tag, so the
    // reference returned is good until the tag is removed or the parent is gone.
    child.Text[0] = std::move(text);
    return child;
}

using XmlFile = PosixFolder;

TEST(Xml, WritesRegistryFiles) {
    xml_tag root("registry");
    root.SetAttribute("name", u"Agent");
    // A child with the name "!--" is written as a comment. Two hyphens may not follow each other
    // there, so a zero-width space, E2 80 8B, is put between them.
    Add(root, "!--", u"a--b");
    xml_tag& key = Add(root, "key");
    Add(key, "value", u"1 < 2").SetAttribute("type", u"\"string\"");
    Add(key, "key");
    EXPECT_EQ(Save(root, XML_SAVE_BOM | XML_SAVE_INDENT),
              "\xEF\xBB\xBF<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\r\n"
              "<registry name=\"Agent\">\r\n"
              "\t<!-- a-\xE2\x80\x8B-b -->\r\n"
              "\t<key>\r\n"
              "\t\t<value type=\"&quot;string&quot;\">1 &lt; 2</value>\r\n"
              "\t\t<key />\r\n"
              "\t</key>\r\n"
              "</registry>\r\n");
    // With indenting, an empty root gets a start and an end tag, unlike the empty key above, which
    // becomes <key />.
    EXPECT_EQ(Save(xml_tag("a"), XML_SAVE_NO_DECLARATION | XML_SAVE_INDENT), "<a>\r\n</a>\r\n");
}

TEST(Xml, WritesTextSoThatItComesBack) {
    const struct {
        String text;
        // The text is expected as content between the tags and as value in the attribute. White
        // space that a reader would drop or join becomes a number: of the two spaces in " a  b "
        // the second is written as &#32;, and so are those at the ends. A CDATA section holds \r\n
        // for a line break that is \n in the tree, so a real \r has to be written as &#13;.
        const char *content, *value;
    } cases[] = {
        {u" a  b ", "&#32;a &#32;b&#32;", "&#32;a &#32;b&#32;"},
        {u"a\n b", "<![CDATA[a\r\n b]]>", "a&#10; b"},
        {u"a\r\n", "a&#13;&#10;", "a&#13;&#10;"},
        {u"\n]]>", "&#10;]]&gt;", "&#10;]]>"},
        {u"\x1\xD800\xFFFE", "&#1;&#55296;&#65534;", "&#1;&#55296;&#65534;"},
        {u"\u042F\U0001F600>", "\xD0\xAF\xF0\x9F\x98\x80>", "\xD0\xAF\xF0\x9F\x98\x80>"},
    };
    for (const auto& c : cases) {
        xml_tag tag("a");
        tag.Text[0] = c.text;
        tag.SetAttribute("b", c.text);
        EXPECT_EQ(Save(tag), "<a b=\""s + c.value + "\">" + c.content + "</a>\r\n");
        EXPECT_TRUE(AreSame(tag, *Load(Save(tag)).root)) << c.content;
    }
}

// Every text of up to three of these characters, in every place that a text can have.
TEST_F(XmlFile, IsAcceptedByOthersAndComesBackTheSame) {
    // The empty string is one of the twelve, so the three loops also give the shorter texts: 12 *
    // 12 * 12 = 1728 tags, some with equal texts.
    const std::vector<String> characters = {u"",  u" ", u"\n", u"\r", u"\t", u"a",
                                            u"]", u">", u"<",  u"&",  u"\"", u"\U0001F600"};
    xml_tag root("root");
    for (const String& a : characters) {
        for (const String& b : characters) {
            for (const String& c : characters) {
                const String text = a + b + c;
                xml_tag& tag = Add(root, "tag", text);
                tag.SetAttribute("value", text);
                // Two children make three places: before the first, which Add has filled, between
                // them, and behind the last. After each Add, Text.back() is the place behind the
                // new child.
                for (int i = 0; i < 2; ++i) {
                    Add(tag, "child", text);
                    tag.Text.back() = text;
                }
            }
        }
    }
    for (const unsigned flags : {0u, unsigned{XML_SAVE_INDENT}}) {
        // The texts are compared exactly, so indenting may not add white space to them. The
        // attribute asks for that, and stays out of the first round, which has no indenting.
        if (flags == XML_SAVE_INDENT) root.SetAttribute("xml:space", u"preserve");
        const std::string document = Save(root, flags);
        // The stream is a temporary and closes at the end of this statement, so xmllint finds the
        // whole file.
        std::ofstream(path_ + "/file.xml") << document;
        // With --noout xmllint prints nothing but complaints, so no output means that it accepts
        // the document.
        EXPECT_EQ(Shell("xmllint --noout file.xml"), "");
        EXPECT_TRUE(AreSame(root, *Load(document).root));
        EXPECT_TRUE(AreSame(root, *Load(Save(root, XML_SAVE_BINARY)).root));
    }
}

TEST(Xml, JoinsWhiteSpaceUnlessItIsPreserved) {
    const auto root = Load(
                          "\xEF\xBB\xBF<?xml?><!DOCTYPE a><!-- b -->\n"
                          "<a b=' \"x\ty\" '> 1\r\n 2 <!-- - --> 3 <c/>\n<c xml:space='preserve'>"
                          " 4\r\n<d/> </c> <![CDATA[ ]]]>&#x20;&#x10FFFF;&apos; </a> <?end?>\n")
                          .root;
    ASSERT_TRUE(root);
    EXPECT_EQ(root->GetAttribute("b"), u"\"x y\"");
    // Runs of plain white space become one space, and none at the two ends of the tag. CDATA and
    // references are left alone: the last text is one plain space, " ]" from the CDATA section, a
    // space from &#x20;, the character and the apostrophe.
    EXPECT_THAT(root->Text, ElementsAre(u"1 2 3 ", u" ", u"  ] \U0010FFFF'"));
    EXPECT_THAT(root->Children[1]->Text, ElementsAre(u" 4\r\n", u" "));
}

TEST(Xml, TellsWhereADocumentIsWrong) {
    const struct {
        std::string document;
        // Both count from 1. A tab leads to the next stop after eight columns, so &b; behind one
        // tab is at column 9.
        uint32_t line, column;
    } cases[] = {
        {"", 1, 1},
        {"<a>\n\n\t&b;</a>", 3, 9},
        {"<a>&</a>", 1, 4},
        {"<a>&#x110000;</a>", 1, 4},
        {"<a>&#X20;</a>", 1, 4},
        {"<a b='1' b='2'/>", 1, 10},
        {"<a b=1/>", 1, 5},
        {"<a b='<'/>", 1, 7},
        {"<a></b>", 1, 4},
        {"<a/>b", 1, 5},
        {"<a/><b/>", 1, 5},
        {"<a>\xC0\x80</a>", 1, 4},
        {"<a>b\xED\xA0\x80</a>", 1, 5},
        {"<a>b\0</a>"s, 1, 5},
        {"<!DOCTYPE a [", 1, 13},
        {"\xEF\xBB\xBF"
         "BXML\1\1",
         1, 4},
        {"\xFF\xFE<\0a\0/\0>\0"s, 1, 1},
    };
    for (const auto& c : cases) {
        const Loaded loaded = Load(c.document);
        EXPECT_FALSE(loaded.complete) << c.document;
        EXPECT_THAT((std::pair{loaded.line, loaded.column}), (std::pair{c.line, c.column}))
            << c.document;
    }
}

TEST(Xml, ReadsBothVersionsOfBinaryXml) {
    xml_tag root("a");
    // A length of 200 needs two bytes of seven bits each. Version 1 has C8 01, which is 72 + 1 *
    // 128. Version 2 stores the doubled length of values and texts, 90 03 or 16 + 3 * 128 = 400,
    // and an odd number means data, as the 3 before a single x.
    root.SetAttribute("b", String(200, u'x'));
    Add(root, "b", u"\u042F");
    const std::string version1 =
        "BXML\1\1\0\1a\1\1\1b\xC8\1"s + std::string(200, 'x') + "\2\0\1\0\1\2\xD0\xAF\0"s;
    EXPECT_EQ(Save(root, XML_SAVE_BINARY), version1);
    // The text behind the child is data, which trees do not hold.
    const std::string version2 =
        "BXML\2\0\1\1a\2\1b\x90\3"s + std::string(200, 'x') + "\0\0\2\0\4\xD0\xAF\0\3x\0"s;
    for (const std::string& document : {version1, version2}) {
        EXPECT_TRUE(AreSame(root, *Load(document).root));
        // Each beginning of the document, from no byte to all but the last, must be noticed as
        // incomplete.
        for (size_t size = 0; size < document.size(); ++size)
            EXPECT_FALSE(Load(document.substr(0, size)).complete) << size;
    }
    for (const std::string& wrong : {
             "BXML\3\1\0\1a\0\1\0"s,                   // an unknown version
             "BXML\1\1\0\1a\0\0\0"s,                   // no text
             "BXML\2\1\0"s,                            // no root
             "BXML\2\1\1\1a\2\1b\3x\0\0\0"s,           // data for a value
             "BXML\1\1\0\xFF\xFF\xFF\xFF\x0F"s,        // a name of 4 GiB
             "BXML\1\1\0\1a\0\1\x81\x80\x80\x80\x10"s  // a number beyond 32 bits
         })
        EXPECT_FALSE(Load(wrong).complete) << wrong;
}

TEST(Xml, KeepsItsLimitsWhenReadingAndWriting) {
    const auto nested = [](int depth) {
        auto root = std::make_unique<xml_tag>("a");
        // The root counts as the first level, so the loop adds depth - 1 tags.
        for (xml_tag* tag = root.get(); --depth > 0;) tag = &Add(*tag, "a");
        return root;
    };
    const auto wide = [](int attributes) {
        auto root = std::make_unique<xml_tag>("a");
        for (int i = 0; i < attributes; ++i) root->SetAttribute("b" + std::to_string(i), u"");
        return root;
    };
    for (const auto& root : {nested(1000), wide(255), wide(1000)}) {
        EXPECT_TRUE(Load(Save(*root)).complete);
        // Binary XML takes up to 255 attributes, so wide(1000) can be written as text alone. The
        // nested tree has none and passes both ways.
        EXPECT_EQ(IsRefused(*root, XML_SAVE_BINARY), root->Attributes.size() > 255);
    }
    for (const auto& root : {nested(1001), wide(1001)}) {
        EXPECT_TRUE(IsRefused(*root));
        EXPECT_TRUE(IsRefused(*root, XML_SAVE_BINARY));
    }
    // The writer refuses such trees, so the documents that go one beyond the reader's limits are
    // put together by hand.
    std::string deep, many = "<a";
    for (int i = 0; i < 1001; ++i) {
        deep = "<a>" + deep + "</a>";
        many += " b" + std::to_string(i) + "=''";
    }
    EXPECT_FALSE(Load(deep).complete);
    EXPECT_FALSE(Load(many + "/>").complete);
}

TEST(Xml, RefusesNamesThatNobodyCouldRead) {
    for (const char* name : {"", "a b", "1", "a>", "\xD0\xAF", "a\n", "!--"}) {
        // This includes "!--", which is good for a child that is a comment but not for a root or
        // an attribute.
        EXPECT_TRUE(IsRefused(xml_tag(name))) << name;
        xml_tag tag("a");
        tag.SetAttribute(name, u"");
        EXPECT_TRUE(IsRefused(tag)) << name;
    }
}

TEST(Xml, JoinsTheTextsAroundARemovedChild) {
    const struct {
        // The texts meet as if they had been read together: "a " and " b" keep one space between
        // them, and a space that now stands at an end is dropped.
        String before, after, joined;
    } cases[] = {
        {u"a ", u" b", u"a b"}, {u"", u" b", u"b"}, {u"a ", u"", u"a"}, {u"a", u" b", u"a b"}};
    for (const auto& c : cases) {
        xml_tag root("root");
        root.Text[0] = c.before;
        xml_tag& child = Add(root, "child");
        root.Text[1] = c.after;
        // The root isn't its own child, so nothing is removed and the texts stay as they are.
        EXPECT_EQ(root.RemoveChild(&root), nullptr);
        // The caller gets the ownership back. Here the pointer is a temporary, so the child is
        // deleted with this statement and may not be used below.
        EXPECT_EQ(root.RemoveChild(&child).get(), &child);
        EXPECT_THAT(root.Text, ElementsAre(c.joined));
    }
}

}  // namespace
}  // namespace Common

/*
 * Drives keys and values through their handles and looks at what lies on the disk, where a
 * first-level key such as Net is the file Net.config with XML in it. Some tests compare that file
 * or the folder's listing; others put a document, a folder or a lock in the way and check what the
 * next read or save makes of it. Separate handles, threads and forked processes work on one key to
 * show that saves merge and outlive a kill. An Error is true when something failed, so
 * EXPECT_FALSE around a call demands success.
 */
#include "core/registry/key_file.h"

#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <barrier>
#include <chrono>
#include <fstream>
#include <future>
#include <random>
#include <thread>

#include "core/registry/registry_folder.h"

namespace Common {
namespace {

using testing::HasSubstr;
using Clock = std::chrono::steady_clock;
constexpr auto kMoment = std::chrono::milliseconds(100);

class KeyFile : public RegistryFolder {
protected:
    // A missing file reads as an empty string.
    std::string ReadFile(const std::string& name) const {
        std::ifstream file(path_ + '/' + name);
        return {std::istreambuf_iterator(file), {}};
    }
    void WriteFile(const std::string& name, const std::string& text) const {
        std::ofstream(path_ + '/' + name) << text;
    }
};

// Writes in the reverse of the order that the file must have: values come before keys, and Port
// before z.
TEST_F(KeyFile, HoldsValuesThenKeysByName) {
    ASSERT_FALSE(Write(u"Net\\b\\c", u"x", u"deep"));
    ASSERT_FALSE(Write(u"Net", u"z", std::vector<String>{u"1", u"2"}));
    ASSERT_FALSE(Write(u"Net", u"Port", uint32_t{9876}));
    // A list is joined with \r\n inside one pair of quotes, so {1, 2} becomes "1\r\n2".
    EXPECT_EQ(ReadFile("Net.config"),
              "\xEF\xBB\xBF<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\r\n"
              "<registry name=\"Net\">\r\n"
              "\t<value name=\"Port\" type=\"Tdword\">\"9876\"</value>\r\n"
              "\t<value name=\"z\" type=\"TMultiString\"><![CDATA[\"1\r\n2\"]]></value>\r\n"
              "\t<key name=\"b\">\r\n"
              "\t\t<key name=\"c\">\r\n"
              "\t\t\t<value name=\"x\" type=\"TString\">\"deep\"</value>\r\n"
              "\t\t</key>\r\n"
              "\t</key>\r\n"
              "</registry>\r\n");
}

TEST_F(KeyFile, GivesBackWhateverNamesAndValuesHold) {
    const String texts[] = {
        u"",
        u" ",
        u"  two  spaces ",
        u"\t\r\n",
        u"line\r\nline\n",
        u"\"",
        u"\"\"",
        u"<a b='&amp;'/>",
        u"]]>\n]]>",
        u"&#10;&lt;",
        u"--><!--",
        u"ä\u20AC\U0001F600",
        u"..",
        u"%s\\{0}",
    };
    const auto check = [&](const String& text) {
        EXPECT_FALSE(Write(u"Net\\" + text, text, text)) << Utf8FromUtf16(text);
        EXPECT_EQ(Read(u"Net\\" + text, text), RegistryValue(text)) << Utf8FromUtf16(text);
    };
    // Left out are the empty text and those with a backslash, which separates levels in a key
    // path. The next loop still tries them as value names.
    for (const String& text : texts)
        if (text.find(u'\\') == text.npos && !text.empty()) check(text);
    for (const String& text : texts) {
        EXPECT_FALSE(Write(u"Values", text, text));
        EXPECT_EQ(Read(u"Values", text), RegistryValue(text)) << Utf8FromUtf16(text);
    }
    EXPECT_EQ(Shell("xmllint --noout *.config"), "");
    // A second parser must find the same text, although it holds the mark that ends a CDATA
    // section. The outer quotes belong to the stored form.
    EXPECT_EQ(Shell("xmllint --xpath 'string(//value[@name=\"]]>\n]]>\"])' Values.config"),
              "\"]]>\n]]>\"\n");

    // XML has no place for these, but the key files do.
    for (const String& text :
         {String(1, u'\0'), String(u"\1\x1F"), String(1, 0xD800), String(u"\uFFFE\uFFFF")})
        check(text);
}

// Names at this level become file names, so those that lead elsewhere, hold a null or have no
// UTF-8 form are refused. Deeper names are just XML text: the test above takes a lone surrogate
// below Net.
TEST_F(KeyFile, TakesNoNameThatLeavesTheFolder) {
    // Gives Policies/x a real file to hit. An unchecked path would open or delete it, and the
    // listing at the end would show that.
    Shell("mkdir -p Policies; echo '<registry name=\"x\"/>' > Policies/x.config");
    std::unique_ptr<RegKey> key;
    for (const String& name : {String(u"../x"), String(u"Policies/x"), String(u"/x"),
                               String(u"x\0y", 3), String(1, 0xDC00)}) {
        EXPECT_EQ(OpenKey()->CreateSubkey(name, key).GetCode(),
                  Messages::RegistryNotSupported.code);
        EXPECT_EQ(OpenKey()->OpenSubkey(name, key).GetCode(), Messages::SubkeyNotFound.code);
        EXPECT_EQ(OpenKey()->DeleteSubkey(name).GetCode(), Messages::SubkeyNotFound.code);
    }
    // With .config the name has 246 + 7 = 253 bytes, within the usual limit of 255. A save also
    // appends .tmp, and 257 bytes do not fit.
    EXPECT_TRUE(Write(String(246, u'x'), u"x", u"fits, but not with what a save appends"));
    EXPECT_FALSE(Write(u"..", u"x", u"harmless"));
    WriteFile("Policies.config", "<registry name='Policies'/>");
    EXPECT_FALSE(OpenKey()->DeleteSubkey(u"Policies"));
    EXPECT_EQ(Shell("find -type f | sort"), "./...config\n./Policies/x.config\n");
}

TEST_F(KeyFile, KeepsItsModeAndOwner) {
    ASSERT_FALSE(Write(u"Net", u"x", u"1"));
    // Root can hand the file to a foreign user and group. Others can't give files away, so for
    // them the owner stays and the mode is what gets tested.
    const std::string owner =
        geteuid() == 0 ? "1:2" : std::to_string(getuid()) + ":" + std::to_string(getgid());
    EXPECT_EQ(Shell("stat -c %a Net.config; chmod 640 Net.config; chown " + owner + " Net.config"),
              "644\n");
    // A save puts a new file in place of the old one, which would lose mode and owner unless they
    // are carried over.
    ASSERT_FALSE(Write(u"Net", u"x", u"2"));
    EXPECT_EQ(Shell("stat -c '%a %u:%g' Net.config"), "640 " + owner + "\n");
}

TEST_F(KeyFile, ShowsANewKeyAtOnce) {
    std::unique_ptr<RegKey> key, same;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", key));
    ASSERT_FALSE(OpenKey()->OpenSubkey(u"Net", same));
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", same));
    ASSERT_FALSE(WriteKeyValue(*same, u"x", u"1"));
    // This handle was opened before x was set; releasing it must not write an empty key over the
    // file.
    key = nullptr;
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"1"));

    // An empty file is not damage: reading finds no value, for which Read gives the text
    // "nothing", and writing fills the file.
    WriteFile("Cut.config", "");
    EXPECT_EQ(Read(u"Cut", u"x"), RegistryValue(u"nothing"));
    ASSERT_FALSE(Write(u"Cut", u"x", u"1"));
    EXPECT_EQ(Read(u"Cut", u"x"), RegistryValue(u"1"));
}

// Editors empty a file before they write it.
TEST_F(KeyFile, IsReadOnceItsEditorHasWrittenIt) {
    ASSERT_FALSE(Write(u"Net", u"x", u"1"));
    const std::string document = ReadFile("Net.config");
    WriteFile("Net.config", "");
    auto value = std::async([&] { return Read(u"Net", u"x"); });
    EXPECT_EQ(value.wait_for(kMoment), std::future_status::timeout);
    // Has to come while the reader still waits. A file that stays empty is in the end taken for
    // one without values, as Cut is above.
    WriteFile("Net.config", document);
    EXPECT_EQ(value.get(), RegistryValue(u"1"));
}

// A value handle keeps its key open too. Releasing the key therefore saves nothing yet; the file
// gets x when the value, now the last handle, goes.
TEST_F(KeyFile, IsSavedWithItsLastHandle) {
    std::unique_ptr<RegKey> key;
    std::unique_ptr<RegValue> value;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net\\Proxy", key));
    ASSERT_FALSE(key->CreateValue(u"x", value));
    ASSERT_FALSE(value->SetValue(u"1"));
    key.reset();
    EXPECT_EQ(Read(u"Net\\Proxy", u"x"), RegistryValue(u"nothing"));
    value.reset();
    EXPECT_EQ(Read(u"Net\\Proxy", u"x"), RegistryValue(u"1"));
}

// Locks that keep readers waiting would also let readers, who may be many, keep a save waiting.
TEST_F(KeyFile, HoldsUpNobodyElseWhileItWaitsToBeSaved) {
    ASSERT_FALSE(Write(u"Net", u"x", u"1"));
    // Plays another process in the middle of a save: saving Net waits until this lock is
    // destroyed.
    auto foreign_save = std::make_unique<ForeignLock>(path_ + "/Net.config");
    auto save = std::async([&] { return Write(u"Net", u"x", u"2"); });
    EXPECT_EQ(save.wait_for(kMoment), std::future_status::timeout);
    auto others = std::async([&] {
        EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"1"));
        EXPECT_FALSE(Write(u"Other", u"x", u"1"));
    });
    EXPECT_EQ(others.wait_for(100 * kMoment), std::future_status::ready);
    foreign_save.reset();
    EXPECT_FALSE(save.get());
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"2"));
}

TEST_F(KeyFile, IsSavedBeforeItIsOpenedAgain) {
    const auto product = OpenKey();
    std::unique_ptr<RegKey> key, again;
    std::unique_ptr<RegValue> value;
    ASSERT_FALSE(product->CreateSubkey(u"Net", key));
    ASSERT_FALSE(key->CreateValue(u"x", value));
    ASSERT_FALSE(value->SetValue(u"1"));
    key.reset();
    auto foreign_save = std::make_unique<ForeignLock>(path_ + "/Net.config");
    // The value is the last handle, so its release starts the save and hangs on the foreign lock.
    auto release = std::async([&] { value.reset(); });
    EXPECT_EQ(release.wait_for(kMoment), std::future_status::timeout);
    auto open = std::async([&] { return product->OpenSubkey(u"Net", again); });
    // The result does not matter, as opening may or may not wait. The pause lets it run while the
    // save is stuck; had it gone by the file alone, x would be missing below.
    open.wait_for(kMoment);
    foreign_save.reset();
    ASSERT_FALSE(open.get());
    RegistryValue content;
    EXPECT_FALSE(ReadKeyValue(*again, u"x", content));
    EXPECT_EQ(content, RegistryValue(u"1"));
}

// One writer holds the key while another one works on it.
TEST_F(KeyFile, MergesWhatOthersSaved) {
    for (const char16_t* name : {u"kept", u"set here", u"set there", u"deleted here",
                                 u"deleted there", u"deleted there, set here"})
        ASSERT_FALSE(Write(u"Net", name, u"old"));
    ASSERT_FALSE(Write(u"Net\\deleted there", u"old", u"old"));
    ASSERT_FALSE(Write(u"Net\\deleted there, set here", u"old", u"old"));
    ASSERT_FALSE(Write(u"Net\\deleted here", u"old", u"old"));

    std::unique_ptr<RegKey> here, there;
    // Both open the key before either changes it, so they start from the old content and must
    // merge into what the file holds by then.
    ASSERT_FALSE(OpenKey()->OpenSubkey(u"Net", here));
    ASSERT_FALSE(OpenKey()->OpenSubkey(u"Net", there));
    EXPECT_FALSE(WriteKeyValue(*there, u"set there", u"there"));
    EXPECT_FALSE(WriteKeyValue(*there, u"set here", u"there"));
    EXPECT_FALSE(WriteKeyValue(*there, u"new there", u"there"));
    EXPECT_FALSE(there->DeleteValue(u"deleted there"));
    EXPECT_FALSE(there->DeleteValue(u"deleted there, set here"));
    EXPECT_FALSE(there->DeleteSubkey(u"deleted there"));
    EXPECT_FALSE(there->DeleteSubkey(u"deleted there, set here"));

    // This equals what was loaded here, but the file now says "there". A save that compared with
    // the loaded content would see no change and lose it.
    EXPECT_FALSE(WriteKeyValue(*here, u"set here", u"old")) << "is a change, too";
    EXPECT_FALSE(WriteKeyValue(*here, u"deleted there, set here", u"here"));
    EXPECT_FALSE(WriteKeyValue(*here, u"new here", u"here"));
    std::unique_ptr<RegKey> key;
    ASSERT_FALSE(here->OpenSubkey(u"deleted there, set here", key));
    EXPECT_FALSE(WriteKeyValue(*key, u"new", u"here"));
    EXPECT_FALSE(here->DeleteValue(u"deleted here"));
    EXPECT_FALSE(here->DeleteSubkey(u"deleted here"));

    // For a name changed on both sides the later change counts. The subkey is back with "new"
    // alone: its value "old" was deleted there and not set again here.
    EXPECT_EQ(Shell("xmllint --xpath '//value | //key/@name' Net.config"),
              R"(<value name="deleted there, set here" type="TString">"here"</value>
<value name="kept" type="TString">"old"</value>
<value name="new here" type="TString">"here"</value>
<value name="new there" type="TString">"there"</value>
<value name="set here" type="TString">"old"</value>
<value name="set there" type="TString">"there"</value>
 name="deleted there, set here"
<value name="new" type="TString">"here"</value>
)");
}

TEST_F(KeyFile, MergesNamesInAnyCase) {
    std::unique_ptr<RegKey> here, there;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", here));
    ASSERT_FALSE(OpenKey()->OpenSubkey(u"Net", there));
    EXPECT_FALSE(WriteKeyValue(*here, u"port", u"old"));
    EXPECT_FALSE(WriteKeyValue(*there, u"PORT", u"there"));
    EXPECT_FALSE(WriteKeyValue(*here, u"port", u"here"));
    EXPECT_EQ(Read(u"Net", u"Port"), RegistryValue(u"here"));
    // Were port and PORT both in the file, the other spelling would still be read after this.
    EXPECT_FALSE(there->DeleteValue(u"Port"));
    EXPECT_EQ(Read(u"Net", u"Port"), RegistryValue(u"nothing"));
}

TEST_F(KeyFile, KeepsWhatAnotherWriterSetWhenAValueIsOnlyCreated) {
    std::unique_ptr<RegKey> key;
    std::unique_ptr<RegValue> value;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", key));
    ASSERT_FALSE(Write(u"Net", u"x", u"set"));
    EXPECT_FALSE(key->CreateValue(u"x", value));
    EXPECT_FALSE(key->CreateValue(u"new", value));
    // Creating is not setting: x keeps the text that the file has, while "new", which the file
    // lacks, is added.
    EXPECT_FALSE(key->Save());
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"set"));
    EXPECT_EQ(Read(u"Net", u"new"), RegistryValue(u""));
}

// A new value may even lie where one was that could not be saved.
TEST_F(KeyFile, ForgetsASetValueThatIsDeleted) {
    std::unique_ptr<RegKey> key;
    std::unique_ptr<RegValue> value;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", key));
    ASSERT_FALSE(key->CreateValue(u"deleted", value));
    ASSERT_FALSE(value->SetValue(u"1"));
    // Several names, because it is up to the allocator which new value gets the memory of the
    // deleted one.
    const char16_t* const names[] = {u"a", u"b", u"c", u"d", u"e", u"f", u"g", u"h"};
    // A folder with the name of the temporary file makes saving fail until it is removed.
    Shell("mkdir Net.config.tmp");
    EXPECT_TRUE(key->DeleteValue(u"deleted"));
    Shell("rmdir Net.config.tmp");
    // These are created but not set. If one inherited the mark of the deleted value, the save
    // below would write over what others set.
    for (const char16_t* name : names) EXPECT_FALSE(key->CreateValue(name, value));
    for (const char16_t* name : names) ASSERT_FALSE(Write(u"Net", name, u"set"));
    EXPECT_FALSE(key->Save());
    for (const char16_t* name : names) EXPECT_EQ(Read(u"Net", name), RegistryValue(u"set"));
}

TEST_F(KeyFile, ComesBackOnlyWithWhatIsSetInIt) {
    std::unique_ptr<RegKey> key;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", key));
    ASSERT_FALSE(WriteKeyValue(*key, u"old", u"1"));
    ASSERT_FALSE(OpenKey()->DeleteSubkey(u"Net"));
    // The old handle may still delete the value, but a deletion alone must not bring the file
    // back.
    EXPECT_FALSE(key->DeleteValue(u"old"));
    EXPECT_EQ(Shell("ls"), "");

    EXPECT_FALSE(WriteKeyValue(*key, u"x", u"1"));
    EXPECT_EQ(Shell("ls"), "Net.config\n");
    ASSERT_FALSE(OpenKey()->DeleteSubkey(u"Net"));
    ASSERT_FALSE(Write(u"NET", u"y", u"2"));
    // The handle knows the key as Net, but the file is now NET.config. The save has to find it in
    // any case and merge x into it.
    EXPECT_FALSE(WriteKeyValue(*key, u"x", u"3"));
    EXPECT_EQ(Shell("ls"), "NET.config\n") << "which another Net.config would hide";
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"3"));
    EXPECT_EQ(Read(u"Net", u"y"), RegistryValue(u"2"));
}

TEST_F(KeyFile, IsOneForAllWhoCreateItInAnyCase) {
    constexpr int kKeys = 50;
    std::barrier start(2);
    const auto create = [&](const String& name) {
        for (int i = 0; i < kKeys; ++i) {
            // Both threads meet before each key, so they race for the same one. A failed check
            // must not leave the loop, or the other thread would wait here for ever; hence EXPECT
            // and not ASSERT.
            start.arrive_and_wait();
            EXPECT_FALSE(Write(Format(u"{0} {1}", name, i), name, u"1"));
        }
    };
    std::thread other(create, u"NET");
    create(u"Net");
    other.join();
    EXPECT_EQ(Shell("ls | wc -l"), "50\n");
    for (int i = 0; i < kKeys; ++i)
        for (const char16_t* name : {u"Net", u"NET"})
            EXPECT_EQ(Read(Format(u"net {0}", i), name), RegistryValue(u"1"));
}

TEST_F(KeyFile, ReportsAFailureToAllWhoSaveOneKey) {
    std::unique_ptr<RegKey> key;
    std::unique_ptr<RegValue> value;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", key));
    ASSERT_FALSE(key->CreateValue(u"x", value));
    ASSERT_FALSE(value->SetValue(u"1"));
    Shell("mkdir Net.config.tmp");
    EXPECT_TRUE(key->Save());
    // The failed save must leave the change marked as unsaved, or this one would find nothing to
    // do and report success.
    EXPECT_TRUE(key->Save()) << "by a thread whose value is not saved either";
    Shell("rmdir Net.config.tmp");
    EXPECT_FALSE(key->Save());
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"1"));
}

TEST_F(KeyFile, SetsNothingInWhatAnotherWriterIsSaving) {
    const std::string document = "<registry name='Net'/>";
    // Readable as a key, but under the name that a save of Net gives its temporary file.
    WriteFile("Net.config.tmp", document);
    EXPECT_EQ(Write(u"Net.config.tmp", u"x", u"1").GetCode(), Messages::RegistryNotSupported.code);
    EXPECT_EQ(ReadFile("Net.config.tmp"), document);
}

TEST_F(KeyFile, TakesNoKeyDeeperThanItCanBeRead) {
    std::unique_ptr<RegKey> net, key;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", net));
    String path = u"a";
    for (int i = 0; i < 100'000; ++i) path += u"\\a";
    EXPECT_EQ(net->CreateSubkey(path, key).GetCode(), Messages::RegistryNotSupported.code);
    // The refused path had 100,001 levels. None of them may stay behind in net and spoil this
    // save.
    EXPECT_FALSE(WriteKeyValue(*net, u"x", u"1"));
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"1"));
}

TEST_F(KeyFile, LeavesAloneWhatItCannotRead) {
    // A document cut short, plain text, XML with another root and a block of null bytes. Unlike an
    // empty file, these are not to be filled.
    const std::string documents[] = {"<registry name=\"Net\"><value", "text", "<settings/>",
                                     std::string(4096, '\0')};
    for (const std::string& document : documents) {
        WriteFile("Net.config", document);
        const Error error = Write(u"Net", u"x", u"1");
        EXPECT_EQ(error.GetCode(), Messages::FileCorrupted.code) << document;
        EXPECT_EQ(String(error.GetWideParameter("Key")), u"Net");
        EXPECT_EQ(ReadFile("Net.config"), document);
    }
    // The number ends in the letter O, not a zero. The document itself is sound, so the error
    // names the value as well as the key.
    WriteFile("Net.config",
              "<registry name='Net'><value name='x' type='Tdword'>1O</value></registry>");
    RegistryValue value;
    const Error damaged = Read(u"Net", u"x", value);
    EXPECT_EQ(damaged.GetCode(), Messages::CannotReadRegistryValue.code);
    EXPECT_EQ(String(damaged.GetWideParameter("Key")), u"Net");
    EXPECT_EQ(String(damaged.GetWideParameter("Value")), u"x");

    // To open the pipe would wait for ever.
    Shell("rm Net.config; mkdir Folder.config; mkfifo Pipe.config; ln -s nowhere Link.config");
    for (const char16_t* name : {u"Folder", u"Pipe", u"Link"}) {
        // Folder and pipe are neither written nor deleted. The link leads nowhere, and deleting
        // the key removes the link itself.
        const Error error = Write(name, u"x", u"1");
        EXPECT_EQ(String(error.GetWideParameter("Key")), name);
        EXPECT_EQ(!OpenKey()->DeleteSubkey(name), name == String(u"Link"));
    }
    EXPECT_EQ(Shell("ls"), "Folder.config\nPipe.config\n");
}

TEST_F(KeyFile, TakesTheFirstOfTwoValuesWithOneName) {
    WriteFile("Net.config",
              "<registry name='Net'><value name='x' type='TString'>first</value>"
              "<value name='x' type='TString'>second</value></registry>");
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"first"));
    // Saving another value must not let the second x win when the file is read again.
    EXPECT_FALSE(Write(u"Net", u"y", u"1"));
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"first"));
    EXPECT_FALSE(Write(u"Net", u"x", u"new"));
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"new"));

    WriteFile("Net.config", "<registry name='Net'><value name='x'/><value name='X'/></registry>");
    std::unique_ptr<RegKey> key;
    ASSERT_FALSE(OpenKey()->OpenSubkey(u"Net", key));
    // Both spellings are one name. Removing just x would let X come to light as the value.
    EXPECT_FALSE(key->DeleteValue(u"x"));
    EXPECT_EQ(Shell("grep -c value Net.config"), "0\n") << "none is left to be found";
}

TEST_F(KeyFile, KeepsAllThatReadersTakeForAnEntry) {
    WriteFile("Net.config",
              "<registry name='Net'><k name='p'><q name='r'><value name='x' type='TString'>deep"
              "</value></q></k><value type='TString'>nameless</value></registry>");
    EXPECT_FALSE(Write(u"Net", u"y", u"1"));
    EXPECT_FALSE(Write(u"Net\\p", u"z", u"2"));
    // Asks for key elements alone, so p and r appear because saving turned the tags k and q into
    // key.
    EXPECT_EQ(Shell("xmllint --xpath '//value/@name | //key/@name' Net.config"),
              " name=\"\"\n name=\"y\"\n name=\"p\"\n name=\"z\"\n name=\"r\"\n name=\"x\"\n");
    EXPECT_EQ(Read(u"Net", u""), RegistryValue(u"nameless"));
    EXPECT_EQ(Read(u"Net\\p\\r", u"x"), RegistryValue(u"deep"));
}

TEST_F(KeyFile, TakesAKeyBeforeOneThatWasDisabledByItsTag) {
    WriteFile("Net.config",
              "<registry name='Net'><off name='P'><value name='x' type='TString'>off</value></off>"
              "<key name='p'><value name='x' type='TString'>on</value></key></registry>");
    // Other tags make keys as well, but an element tagged key goes first even when it comes later
    // in the document.
    EXPECT_EQ(Read(u"Net\\P", u"x"), RegistryValue(u"on"));
    const std::string before = ReadFile("Net.config");
    EXPECT_FALSE(Write(u"Net", u"y", u"1"));
    EXPECT_EQ(Read(u"Net\\P", u"x"), RegistryValue(u"on"));

    // Puts both elements back, whatever the save above made of them. Deleting must take both, or
    // the one tagged off would be found instead.
    WriteFile("Net.config", before);
    EXPECT_FALSE(OpenKey()->DeleteSubkey(u"Net\\P"));
    EXPECT_EQ(Read(u"Net\\P", u"x"), RegistryValue(u"nothing")) << "none is left to be found";
}

TEST_F(KeyFile, StaysAsItWasWhenTheDiskIsFull) {
    ASSERT_FALSE(Write(u"Net", u"x", u"old"));
    const std::string before = ReadFile("Net.config");
    WriteFile("Empty.config", "");
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const auto limit_to = [&](rlim_t size) {
        const rlimit lower{size, limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &lower);
    };
    // Stands for a full disk. A document's first line takes 44 bytes with its mark and line end,
    // and the opening registry tag goes past 50.
    limit_to(50);
    const Error errors[] = {Write(u"Net", u"x", u"new"), Write(u"New", u"x", u"new"),
                            Write(u"Empty", u"x", u"new")};
    // Before the checks, because the limit applies to the whole process, even to what the test
    // runner writes to a file.
    limit_to(limit.rlim_cur);

    EXPECT_EQ(ReadFile("Net.config"), before);
    EXPECT_EQ(Shell("ls"), "Empty.config\nNet.config\n");
    for (const Error& error : errors) {
        EXPECT_EQ(error.GetCode(), Messages::DiskFull.code);
        EXPECT_TRUE(error.GetWideParameter("Key"));
    }
}

TEST_F(KeyFile, ReportsAFolderThatCannotBeWritten) {
    ASSERT_FALSE(Write(u"Net", u"x", u"old"));
    const std::string before = ReadFile("Net.config");
    // The file may be written by everyone, the folder by no one. A save still fails, since it
    // creates and renames files in the folder.
    Shell("chmod 666 Net.config; chmod 555 .");
    const uid_t user = geteuid();
    // Permission bits do not hold root back, so root becomes another user for a while; for others
    // this changes nothing.
    ASSERT_EQ(seteuid(user == 0 ? 65534 : user), 0);
    const Error errors[] = {Write(u"Net", u"x", u"new"), Write(u"New", u"x", u"new"),
                            OpenKey()->DeleteSubkey(u"Net")};
    const RegistryValue value = Read(u"Net", u"x");
    ASSERT_EQ(seteuid(user), 0);
    Shell("chmod 755 .");

    for (const Error& error : errors) {
        EXPECT_EQ(error.GetCode(), Messages::FileAccessDenied.code);
        EXPECT_TRUE(error.GetWideParameter("Key"));
    }
    EXPECT_EQ(value, RegistryValue(u"old"));
    EXPECT_EQ(ReadFile("Net.config"), before);
}

// Its new name can't be put on the disk: a power cut may take the change back.
TEST_F(KeyFile, ReportsAFolderThatCannotBeFlushed) {
    ASSERT_FALSE(Write(u"Net", u"x", u"old"));
    // 333 lets files be created and renamed, but the folder can't be opened for reading, which
    // flushing it takes. So the new content gets in place and the write still reports an error.
    Shell("chmod 666 Net.config; chmod 333 .");
    const uid_t user = geteuid();
    ASSERT_EQ(seteuid(user == 0 ? 65534 : user), 0);
    const Error error = Write(u"Net", u"x", u"new");
    ASSERT_EQ(seteuid(user), 0);
    Shell("chmod 755 .");
    EXPECT_EQ(error.GetCode(), Messages::FileAccessDenied.code);
    EXPECT_EQ(Read(u"Net", u"x"), RegistryValue(u"new"));
}

// Memory that forked processes share.
template <class Content>
class Shared {
public:
    // The mapping must exist before fork, so that children inherit it. The content is built right
    // inside it.
    Shared()
        : content_(new (mmap(nullptr, sizeof(Content), PROT_READ | PROT_WRITE,
                             MAP_SHARED | MAP_ANONYMOUS, -1, 0)) Content()) {}
    // Gives back the pages without running the content's destructor, so Content must not need one.
    ~Shared() { munmap(content_, sizeof(Content)); }
    Content& operator*() const { return *content_; }
    Content* operator->() const { return content_; }

private:
    Content* const content_;
};

TEST_F(KeyFile, SurvivesAKillAtAnyMoment) {
    const Shared<std::atomic<uint32_t>> saved;
    const String padding(20000, u'x');
    const auto make_text = [&](uint32_t i) { return Format(u"{0} {1}", i, padding); };
    std::minstd_rand random(1);
    for (int kill_count = 0; kill_count < 100; ++kill_count) {
        const uint32_t before = *saved;
        const pid_t writer = fork();
        // The child stays in this loop until it is killed; the parent skips it. The count goes up
        // after the write has returned, so it may lag one behind the file.
        while (writer == 0) {
            if (Write(u"Net", u"x", make_text(*saved + 1))) _exit(1);
            ++*saved;
        }
        // Some die before their first save, to leave what the next one finds.
        while (kill_count % 4 && *saved == before) std::this_thread::yield();
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 3000));
        kill(writer, SIGKILL);
        int status;
        waitpid(writer, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status)) << "a write failed";

        const RegistryValue value = Read(u"Net", u"x");
        // With a count of 7 the file holds text 7, or text 8 if the kill came after the save but
        // before the count. At 0 no save is known to have finished, so nothing is demanded.
        const bool is_old = *saved == 0 || value == RegistryValue(make_text(*saved));
        ASSERT_TRUE(is_old || value == RegistryValue(make_text(*saved + 1)));
    }
    // A lock or temporary file of a killed writer must neither block this save nor remain after
    // it.
    EXPECT_FALSE(Write(u"Net", u"x", u"end"));
    EXPECT_EQ(Shell("ls"), "Net.config\n");
}

constexpr int kProcesses = 8, kThreads = 4, kSharedValues = 3;
constexpr auto kDuration = std::chrono::seconds(1);

TEST_F(KeyFile, IsDeletedWhileOthersCreateIt) {
    std::vector<pid_t> processes;
    for (int process = 0; process < kProcesses; ++process) {
        processes.push_back(fork());
        if (processes.back() != 0) continue;
        for (const auto end = Clock::now() + kDuration; Clock::now() < end;) {
            if (Write(u"Net", u"x", u"1")) _exit(1);
            // Another process may have deleted the key since the write, so not finding it is fine.
            const uint32_t code = OpenKey()->DeleteSubkey(u"Net").GetCode();
            if (code != 0 && code != Messages::SubkeyNotFound.code) _exit(2);
        }
        // Ends the child here; otherwise it would go on with the rest of the test.
        _exit(0);
    }
    for (const pid_t process : processes) {
        int status;
        waitpid(process, &status, 0);
        EXPECT_EQ(status, 0);
    }
    // Each write is followed by a delete in the same process, so nothing may remain.
    EXPECT_EQ(Shell("ls"), "");
}

// The last change of a shared value by one thread: to the text, or to nothing. Empty times: none.
struct Change {
    // An array, since a String could point to memory of one process. The longest text, from writer
    // 31 with a ten-digit number, takes 2 * 13 + 1 = 27 characters.
    char16_t text[40];
    Clock::time_point start, end;
};
struct Changes {
    // A slot has one writer, and the parent reads it after the children have ended, so no lock is
    // needed.
    Change of_writers[kProcesses * kThreads][kSharedValues];
};

// Texts that show when a part is missing.
String MakeText(int writer, uint32_t number) {
    const String id = Format(u"{0}.{1}", writer, number);
    return id + u':' + id;
}
bool IsWhole(const String& text) {
    // 3.12:3.12 has 9 characters, and the 4 before the middle equal the 4 after it. Cut to
    // 3.12:3.1 it has 8, an even size, and fails.
    return text.size() % 2 && text.substr(0, text.size() / 2) == text.substr(text.size() / 2 + 1);
}

TEST_F(KeyFile, LosesNothingBetweenProcesses) {
    const Shared<Changes> changes;
    ASSERT_FALSE(Write(u"Net", u"constant", u"there"));

    // Changes values of its own, which nobody may touch, and shared ones, until the time is up.
    const auto work = [&](int writer) -> std::string {
        const auto end = Clock::now() + kDuration;
        const String own = Format(u"own {0}", writer);
        std::minstd_rand random(writer + 1);
        for (uint32_t i = 0; Clock::now() < end; ++i) {
            const String text = MakeText(writer, i);
            if (const Error error = Write(u"Net", own, text)) return "write";
            // No other writer touches this value, so it must hold the text of this very round.
            if (Read(u"Net", own) != RegistryValue(text)) return "own value lost";
            if (Read(u"Net", u"constant") != RegistryValue(u"there")) return "constant lost";

            const int index = random() % kSharedValues;
            const String name = Format(u"shared {0}", index);
            RegistryValue value;
            // A missing value is fine, as someone may have deleted it; one that is found must be
            // whole.
            if (!Read(u"Net", name, value) && !IsWhole(std::get<String>(value)))
                return "half value";
            // The change itself happens somewhere between start, taken before the call, and end,
            // taken after it.
            Change change = {{}, Clock::now(), {}};
            std::unique_ptr<RegKey> key;
            if (random() % 2) {
                if (Write(u"Net", name, text)) return "write shared";
                text.copy(change.text, std::size(change.text) - 1);
            } else {
                if (OpenKey()->OpenSubkey(u"Net", key)) return "open";
                const Error error = key->DeleteValue(name);
                // Nothing was deleted, so there is no change to record; the slot keeps this
                // writer's earlier one.
                if (error.GetCode() == Messages::ValueNotFound.code) continue;
                if (error) return "delete";
            }
            change.end = Clock::now();
            changes->of_writers[writer][index] = change;
        }
        return {};
    };

    std::vector<pid_t> processes;
    for (int process = 0; process < kProcesses; ++process) {
        processes.push_back(fork());
        if (processes.back() != 0) continue;
        std::atomic<bool> failed = false;
        std::vector<std::thread> threads;
        for (int thread = 0; thread < kThreads; ++thread)
            threads.emplace_back([&, writer = process * kThreads + thread] {
                const std::string failure = work(writer);
                if (failure.empty()) return;
                fprintf(stderr, "writer %d: %s\n", writer, failure.c_str());
                failed = true;
            });
        for (std::thread& thread : threads) thread.join();
        _exit(failed);
    }
    for (const pid_t process : processes) {
        int status;
        waitpid(process, &status, 0);
        EXPECT_EQ(status, 0);
    }

    EXPECT_EQ(Shell("ls; xmllint --noout Net.config"), "Net.config\n");
    // A shared value is as a change left it that no later one followed.
    for (int index = 0; index < kSharedValues; ++index) {
        // Starts out empty, so that a missing value matches the text recorded for a deletion.
        RegistryValue value = u"";
        Read(u"Net", Format(u"shared {0}", index), value);
        Clock::time_point last_start, end;
        for (const auto& of_writer : changes->of_writers) {
            const Change& change = of_writer[index];
            last_start = std::max(last_start, change.start);
            if (value == RegistryValue(change.text)) end = std::max(end, change.end);
        }
        // If one change ran from 10 to 20 and another from 15 to 30, either may have won: 20 is
        // not before 15. With a third from 25 to 35, finding the first would mean a lost change,
        // as 20 is before 25.
        EXPECT_GE(end, last_start) << index;
    }
}

}  // namespace
}  // namespace Common

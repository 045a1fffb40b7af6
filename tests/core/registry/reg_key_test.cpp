/*
 * Follows key and value handles from a root down to a value: which levels are fixed, how names
 * match, which error a refused call gives and what a handle sees once its key is deleted. Keys
 * come from OpenKey or DoCreateRegistry, and calls on them put further handles into unique_ptr
 * arguments; a change through one handle shows in others that come from the same parent. The
 * folder is looked at just to learn where keys lie and whether a file is left.
 */
#include "core/registry/reg_key.h"

#include <gmock/gmock.h>

#include <thread>

#include "core/registry/registry_folder.h"

namespace Common {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class RegKeyTest : public RegistryFolder {
protected:
    // Does what callers may: the entry is opened, and says who it is.
    template <class Iterator>
    static std::vector<String> Names(std::unique_ptr<Iterator> entry) {
        // A null iterator gives an empty list, just like one without entries.
        std::vector<String> names;
        for (; entry && entry->IsValid(); entry->Next())
            names.push_back(entry->OpenCurrent()->GetName());
        return names;
    }
};

TEST_F(RegKeyTest, HasFixedLevelsAboveTheFolders) {
    const auto software = OpenKey(u"software");
    EXPECT_EQ(software->GetName(), u"Software");
    // These come in a fixed order, not sorted by name as the entries of a key file are.
    EXPECT_THAT(Names(software->GetKeyIterator()), ElementsAre(u"Quorvan", u"Policies"));
    EXPECT_THAT(Names(software->GetValueIterator()), IsEmpty());
    EXPECT_TRUE(OpenKey(u"SOFTWARE\\policies\\QUORVAN"));

    std::unique_ptr<RegKey> key;
    std::unique_ptr<RegValue> value;
    const uint32_t refused = Messages::RegistryNotSupported.code;
    EXPECT_EQ(software->CreateSubkey(u"Other", key).GetCode(), refused);
    EXPECT_EQ(software->CreateValue(u"Other", value).GetCode(), refused);
    EXPECT_EQ(OpenKey()->CreateValue(u"Other", value).GetCode(), refused);
    EXPECT_EQ(software->DeleteSubkey(u"Quorvan").GetCode(), refused);
    EXPECT_TRUE(OpenKey());

    // Zero, and the numbers just below the first root and just above the last.
    for (const uint32_t hive : {0u, HKEY_CLASSES_ROOT - 1, HKEY_USERS + 1})
        EXPECT_EQ(CreateRegistry(hive, key).GetCode(), Messages::InvalidRegistryRoot.code);
    EXPECT_FALSE(key);
}

TEST_F(RegKeyTest, MapsEachRootToItsFolder) {
    // The third root lies in home, where file names get the prefix .hkcu_. The iterator must take
    // it off again: .hkcu_Run.config is listed as Run.
    const std::pair<uint32_t, const char*> cases[] = {{HKEY_CLASSES_ROOT, "ClassesRoot/Run.config"},
                                                      {HKEY_USERS, "Users/Run.config"},
                                                      {HKEY_CURRENT_USER, "home/.hkcu_Run.config"}};
    for (const auto& [hive, file] : cases) {
        std::unique_ptr<RegKey> root, key;
        ASSERT_FALSE(DoCreateRegistry(hive, GetTree(), root));
        // Who only asks needs no right to create the folder.
        EXPECT_TRUE(IsEntryMissing(root->OpenSubkey(u"Run", key)));
        const std::filesystem::path path = path_ + '/' + file;
        EXPECT_FALSE(std::filesystem::exists(path.parent_path()));
        ASSERT_FALSE(root->CreateSubkey(u"Run", key));
        EXPECT_THAT(Names(root->GetKeyIterator()), ElementsAre(u"Run"));
        EXPECT_TRUE(std::filesystem::exists(path)) << file;
    }
}

TEST_F(RegKeyTest, FindsNamesInAnyCase) {
    const auto product = OpenKey();
    std::unique_ptr<RegKey> created, opened;
    ASSERT_FALSE(product->CreateSubkey(u"Net\\Proxy\\Rules", created));
    ASSERT_FALSE(WriteKeyValue(*created, u"Port", uint32_t{5}));
    // An existing key is opened rather than made anew, and keeps the spelling it was created with.
    ASSERT_FALSE(product->CreateSubkey(u"NET\\proxy\\rULES", opened));
    EXPECT_EQ(opened->GetName(), u"Rules");
    ASSERT_FALSE(OpenKey()->OpenSubkey(u"net\\proxy\\rules", opened));

    std::unique_ptr<RegValue> value;
    ASSERT_FALSE(opened->CreateValue(u"PORT", value));
    EXPECT_EQ(value->GetName(), u"Port");
    RegistryValue content;
    ASSERT_FALSE(value->GetValue(content));
    EXPECT_EQ(content, RegistryValue(uint32_t{5})) << "which creating it again did not change";
    EXPECT_EQ(Shell("ls"), "Net.config\n");
}

TEST_F(RegKeyTest, TellsValuesFromKeys) {
    std::unique_ptr<RegKey> net, key;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", net));
    ASSERT_FALSE(net->CreateSubkey(u"a", key));
    ASSERT_FALSE(WriteKeyValue(*key, u"b", u"in a"));
    ASSERT_FALSE(WriteKeyValue(*net, u"a", u"beside a"));
    ASSERT_FALSE(WriteKeyValue(*net, u"a\\c", u"with a separator"));
    EXPECT_THAT(Names(net->GetKeyIterator()), ElementsAre(u"a"));
    EXPECT_THAT(Names(net->GetValueIterator()), ElementsAre(u"a", u"a\\c"));

    RegistryValue value = u"as it was";
    // In a value's name the backslash is a plain character. Were it a path, this would read b from
    // the key a.
    const Error error = ReadKeyValue(*net, u"a\\b", value);
    EXPECT_EQ(error.GetCode(), Messages::ValueNotFound.code);
    EXPECT_EQ(String(error.GetWideParameter("Value")), u"a\\b");
    EXPECT_EQ(value, RegistryValue(u"as it was"));
    EXPECT_EQ(Read(u"Net", u"A\\C"), RegistryValue(u"with a separator"));
}

TEST_F(RegKeyTest, ReadsATextOnlyFromATextValue) {
    std::unique_ptr<RegKey> key;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", key));
    ASSERT_FALSE(WriteKeyValue(*key, u"Text", u"Yes"));
    ASSERT_FALSE(WriteKeyValue(*key, u"Number", uint32_t{1}));
    String text;
    EXPECT_FALSE(RegistryReadValue(*key, u"Text", text));
    EXPECT_EQ(RegistryReadValue(*key, u"Number", text).GetCode(), Messages::ValueTypeMismatch.code);
    EXPECT_EQ(RegistryReadValue(*key, u"None", text).GetCode(), Messages::ValueNotFound.code);
    // Still the text of the first read: the two failed reads left it alone.
    EXPECT_EQ(text, u"Yes");
}

TEST_F(RegKeyTest, LetsAllHandlesSeeADeletion) {
    const auto product = OpenKey();
    std::unique_ptr<RegKey> net, proxy, other;
    std::unique_ptr<RegValue> port;
    ASSERT_FALSE(product->CreateSubkey(u"Net\\Proxy", proxy));
    ASSERT_FALSE(product->OpenSubkey(u"Net", net));
    ASSERT_FALSE(proxy->CreateValue(u"Port", port));

    ASSERT_FALSE(net->DeleteSubkey(u"Proxy"));
    RegistryValue value;
    const uint32_t unreadable = Messages::CannotReadRegistryValue.code;
    // The deletion through net reaches port and proxy at once. Setting must fail too, or the
    // caller would believe in a value that is not saved.
    EXPECT_EQ(port->GetValue(value).GetCode(), unreadable);
    EXPECT_EQ(port->SetValue(u"lost").GetCode(), unreadable);
    EXPECT_EQ(proxy->CreateValue(u"Port", port).GetCode(), Messages::RegistryItemDeleted.code);
    EXPECT_EQ(proxy->OpenValue(u"Port", port).GetCode(), Messages::ValueNotFound.code);
    EXPECT_THAT(Names(proxy->GetValueIterator()), IsEmpty());

    // Created again, it is another one.
    ASSERT_FALSE(net->CreateSubkey(u"Proxy", other));
    EXPECT_FALSE(other->CreateValue(u"Port", port));
    EXPECT_FALSE(port->SetValue(u"new"));
    // It is enough that one of the two fails: the old handle must not both save without an error
    // and find the value of the new key.
    EXPECT_TRUE(proxy->Save() || proxy->OpenValue(u"Port", port));

    ASSERT_FALSE(product->DeleteSubkey(u"Net"));
    const Error error = product->DeleteSubkey(u"Net");
    EXPECT_EQ(error.GetCode(), Messages::SubkeyNotFound.code);
    EXPECT_EQ(String(error.GetWideParameter("Key")), u"Net");
    // Releasing a last handle saves its key, so these and port must go before the listing can
    // prove anything.
    for (auto* const held : {&net, &proxy, &other}) held->reset();
    port.reset();
    EXPECT_EQ(Shell("ls"), "") << "no handle brings the file back";
}

TEST_F(RegKeyTest, ServesManyThreads) {
    std::unique_ptr<RegKey> shared;
    ASSERT_FALSE(OpenKey()->CreateSubkey(u"Net", shared));
    const auto work = [&](int thread) {
        const String name = Format(u"{0}", thread);
        for (uint32_t i = 0; i < 50; ++i) {
            std::unique_ptr<RegKey> key;
            std::unique_ptr<RegValue> value;
            RegistryValue content;
            EXPECT_FALSE(shared->CreateSubkey(u"Common\\" + name, key));
            EXPECT_FALSE(key->CreateValue(u"x", value));
            EXPECT_FALSE(value->SetValue(i));
            EXPECT_FALSE(ReadKeyValue(*key, u"x", content));
            EXPECT_EQ(content, RegistryValue(i));
            // The names are not checked; the walk just has to get along with threads that add and
            // delete keys meanwhile.
            Names(shared->GetKeyIterator());
            // Happens in rounds 0, 10, 20, 30 and 40. Round 49 is the last and deletes nothing, so
            // 49 is what must be found at the end.
            if (i % 10 == 0) {
                EXPECT_FALSE(shared->DeleteSubkey(u"Common\\" + name));
            }
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(work, i);
    for (std::thread& thread : threads) thread.join();
    // The values were set without a call to Save, so they reach the file when this last handle
    // goes.
    shared.reset();
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(Read(Format(u"Net\\Common\\{0}", i), u"x"), RegistryValue(uint32_t{49}));
}

TEST_F(RegKeyTest, MayPutAResultIntoTheKeyThatIsAsked) {
    std::unique_ptr<RegKey> key = OpenKey(u"Software");
    // The result goes into the pointer that owns the called key. Storing it destroys that key, so
    // the call may not use the key afterwards.
    ASSERT_FALSE(key->OpenSubkey(u"Quorvan", key));
    ASSERT_FALSE(key->CreateSubkey(u"Net", key));
    EXPECT_EQ(key->GetName(), u"Net");
}

}  // namespace
}  // namespace Common

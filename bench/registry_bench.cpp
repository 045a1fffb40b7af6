// One setting in a key file of 50 values, as the agent reads and writes it, against libxml2 on the
// same file: parse, find, and for a write format, rename and flush both file and folder.

#include <fcntl.h>
#include <libxml/parser.h>
#include <libxml/xpath.h>
#include <unistd.h>

#include <filesystem>

#include "core/file/file_name_encoding.h"
#include "core/registry/registry.h"
#include "side_by_side.h"
#include "support/temporary_folder.h"

namespace {

using Bench::Compare;
using Bench::Time;

// Keeps no key open: each Read and Write starts again from the root, as the libxml2 side parses
// the file anew each time.
class Settings {
public:
    const std::string& GetFile() const { return file_; }

    void Write(const Common::String& name, uint32_t value) const {
        std::unique_ptr<Common::RegKey> key;
        ThrowIf(OpenRoot(key));
        // The variable that held the root now receives the subkey, so the next line writes there.
        ThrowIf(key->CreateSubkey(kPath, key));
        ThrowIf(Common::WriteKeyValue(*key, name, value));
    }

    uint32_t Read(const Common::String& name) const {
        std::unique_ptr<Common::RegKey> key;
        Common::RegistryValue value;
        ThrowIf(OpenRoot(key));
        ThrowIf(key->OpenSubkey(kPath, key));
        ThrowIf(Common::ReadKeyValue(*key, name, value));
        // std::get throws if the value is of another type than the one Write stores.
        return std::get<uint32_t>(value);
    }

private:
    static constexpr char16_t kPath[] = u"Software\\Quorvan\\Net";

    // Turns a returned error into an exception, so that a failed call ends the benchmark and is
    // not timed as a quick one.
    static void ThrowIf(const Common::Error& error) {
        if (error) throw error;
    }
    Common::Error OpenRoot(std::unique_ptr<Common::RegKey>& key) const {
        const Common::String folder = Common::FromFileSystemName(folder_.Path());
        return DoCreateRegistry(Common::HKEY_LOCAL_MACHINE,
                                Common::Registry::BuildStandardTree(folder, folder), key);
    }

    const TemporaryFolder folder_;
    // Initialized from the path of `folder_`, so it has to be declared after it.
    const std::string file_ = folder_.Path() / "Net.config";
};

// Calls the function with the document and the element of the value "Field25".
template <class Function>
void WithLibxml(const std::string& file, Function function) {
    xmlDoc* const document = xmlReadFile(file.c_str(), nullptr, 0);
    xmlXPathContext* const context = xmlXPathNewContext(document);
    xmlXPathObject* const found =
        xmlXPathEvalExpression(BAD_CAST "/registry/value[@name='Field25']", context);
    // Takes the first match, so the file must already hold Field25; main writes Field0 to Field49
    // beforehand. The node belongs to the document and is valid only until the function returns.
    function(document, found->nodesetval->nodeTab[0]);
    xmlXPathFreeObject(found);
    xmlXPathFreeContext(context);
    xmlFreeDoc(document);
}

void ReadByLibxml(const std::string& file) {
    WithLibxml(file, [](xmlDoc*, xmlNode* value) {
        // The content comes as a copy that the caller has to free with xmlFree.
        xmlChar* const text = xmlNodeGetContent(value);
        Bench::Use(text);
        xmlFree(text);
    });
}

void Flush(const std::string& path) {
    // Opening for reading is enough for fsync, and it is the only way that also works for a
    // folder.
    const int descriptor = open(path.c_str(), O_RDONLY);
    fsync(descriptor);
    close(descriptor);
}

void WriteByLibxml(const std::string& file, const std::string& text) {
    WithLibxml(file, [&](xmlDoc* document, xmlNode* value) {
        xmlNodeSetContent(value, BAD_CAST text.c_str());
        // In the same folder, so that the rename stays within one file system and replaces the old
        // file in one step.
        const std::string temporary = file + ".tmp";
        xmlSaveFormatFileEnc(temporary.c_str(), document, "UTF-8", 1);
        // Before the rename, or after a power cut the real name could stand for a file whose
        // content never reached the disk. The flush of the folder afterwards makes the rename
        // itself last.
        Flush(temporary);
        std::filesystem::rename(temporary, file);
        Flush(std::filesystem::path(file).parent_path());
    });
}

}  // namespace

int main() {
    const Settings settings;
    // Creates the file that both sides use; each value equals the number in its name.
    for (uint32_t i = 0; i < 50; ++i) settings.Write(u"Field" + Common::ToUtf16String(i), i);

    constexpr int kReads = 100, kWrites = 10;
    Bench::PrintHead("a setting among 50", "libxml2");
    Compare(
        "100 reads",
        [&] {
            return Time([&] {
                for (int i = 0; i < kReads; ++i) Bench::Use(settings.Read(u"Field25"));
            });
        },
        [&] {
            return Time([&] {
                for (int i = 0; i < kReads; ++i) ReadByLibxml(settings.GetFile());
            });
        });
    Compare(
        "10 writes, each saved",
        [&] {
            return Time([&] {
                for (int i = 0; i < kWrites; ++i) settings.Write(u"Field25", i);
            });
        },
        [&] {
            return Time([&] {
                // The text includes the quotation marks: for i = 3 the element gets "3", not a
                // bare 3.
                for (int i = 0; i < kWrites; ++i)
                    WriteByLibxml(settings.GetFile(), '"' + std::to_string(i) + '"');
            });
        });
}

// The XML library against libxml2: reading a document of 10 MB into a tree and writing it again.

#include <libxml/parser.h>
#include <libxml/tree.h>
#include <libxml/xmlsave.h>
#include <malloc.h>

#include <cstdlib>
#include <string>

#include "core/file/memory_file.h"
#include "core/xml/xml_reader.h"
#include "core/xml/xml_writer.h"
#include "side_by_side.h"

namespace {

using Bench::Compare;
using TheirTree = std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)>;

// Tidies the heap first: otherwise a run also pays for what the one before it has freed.
template <class Function>
Bench::Seconds Time(Function function) {
    malloc_trim(0);
    return Bench::Time(function);
}

// Settings as the registry keeps them, keys with some values each, but without line breaks: the two
// libraries keep those in different ways.
std::string BuildDocument(const std::string& text) {
    std::string document = "<?xml version=\"1.0\" encoding=\"UTF-8\" ?><registry>";
    for (int key = 0; document.size() < 10'000'000; ++key) {
        const std::string number = std::to_string(key);
        document += "<key name=\"Archive" + number + "\">";
        for (const std::string name : {"Comment", "Path", "Owner", "Schedule"})
            document +=
                "<value name=\"" + name + "\" type=\"string\">" + text + number + "</value>";
        document += "</key>";
    }
    return document + "</registry>";
}

std::unique_ptr<Common::xml_tag> Load(Common::MemoryFile& file) {
    std::unique_ptr<Common::xml_tag> root;
    uint32_t line, column;
    file.Rewind();
    if (!LoadXml(root, file, line, column)) std::abort();
    return root;
}

TheirTree LoadTheirs(const std::string& document) {
    TheirTree tree(
        xmlReadMemory(document.data(), document.size(), nullptr, nullptr, XML_PARSE_COMPACT),
        xmlFreeDoc);
    if (!tree) std::abort();
    return tree;
}

// Writing ends here for both, so that only the work of the libraries counts.
struct Nowhere : Common::o_file {
    void Write(const void*, size_t size, size_t& count) override { count = size; }
};

void WriteTheirs(xmlDoc* tree) {
    const auto write = [](void*, const char*, int size) { return size; };
    xmlSaveCtxt* context = xmlSaveToIO(write, nullptr, nullptr, nullptr, 0);
    if (xmlSaveDoc(context, tree) < 0) std::abort();
    xmlSaveClose(context);
}

void CompareDocument(const char* subject, const std::string& text) {
    const std::string document = BuildDocument(text);
    Common::MemoryFile file;
    Write(file, document.data(), document.size());

    Bench::PrintHead(subject, "libxml2");
    Compare(
        "reading",
        [&] {
            std::unique_ptr<Common::xml_tag> root;
            return Time([&] { root = Load(file); });
        },
        [&] {
            TheirTree tree(nullptr, xmlFreeDoc);
            return Time([&] { tree = LoadTheirs(document); });
        });

    const auto root = Load(file);
    const TheirTree tree = LoadTheirs(document);
    Compare(
        "writing",
        [&] {
            Nowhere out;
            return Time([&] { SaveXml(root.get(), out, 0); });
        },
        [&] { return Time([&] { WriteTheirs(tree.get()); }); });
}

}  // namespace

int main() {
    CompareDocument("10 MB of XML, plain ASCII", "The nightly copy of all mailboxes, number ");
    CompareDocument("10 MB of XML, Cyrillic texts", "Ночная копия всех почтовых ящиков, номер ");
}

#include "core/resources/xml_resource.h"

#include "core/common/safe_assert.h"
#include "core/resources/module_resources.h"
#include "core/xml/xml_reader.h"

namespace Common {
namespace {

std::unique_ptr<xml_tag> LoadXmlResource() {
    const auto file = OpenResource(GetResourceLoader().get(), "resource.xml");
    std::unique_ptr<xml_tag> root;
    uint32_t line, column;
    if (!file || !LoadXml(root, *file, line, column)) return nullptr;
    return root;
}

}  // namespace

const String* FindXmlResource(const std::string& name) {
    static const auto& ResourceLoader = *new std::unique_ptr<xml_tag>(LoadXmlResource());
    SAFE_ASSERT(ResourceLoader);
    if (!ResourceLoader) return nullptr;

    const String wanted = Utf16FromUtf8(name);
    for (const auto& element : ResourceLoader->Children) {
        if (element->Name != "string") continue;
        SAFE_ASSERT(element->Text.size() == 1);
        if (element->GetAttribute("name") == wanted) return &element->Text.front();
    }
    SAFE_ASSERT(false);
    return nullptr;
}

}  // namespace Common

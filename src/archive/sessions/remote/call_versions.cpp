/*
 * Looks up, in a fixed table, what a remotely callable component tells of itself. The version
 * found here is also the newest that MethodDispatcher accepts in a call.
 */
#include "archive/sessions/remote/call_versions.h"

#include <algorithm>

#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

class ComponentInfoImpl final : public Core::ComponentInfo {
public:
    ComponentInfoImpl(uint32_t id, uint32_t content_version, uint32_t methods)
        : id_(id), content_version_(content_version), methods_(methods) {}

    uint32_t GetComponentId() const override { return id_; }
    uint32_t Reserved2() const override { return 1; }
    Common::Error GetMethodInfo(uint32_t method, Core::MethodInfo& info) const override {
        // Methods run from 1 to methods_: with 23 of them, 23 is found, while 0 and 24 give the
        // error before info is touched.
        if (method == 0 || method > methods_) return Common::Error(Core::kUnknownMethod);
        info = {};
        return {};
    }
    uint32_t GetContentVersion() const override { return content_version_; }
    uint32_t Reserved5() const override { return 1; }
    uint32_t Reserved6() const override { return 0; }

private:
    const uint32_t id_, content_version_, methods_;
};

}  // namespace

const Core::ComponentInfo& GetComponentInfo(uint32_t component) {
    // The version of its calls, and its last method. An agent refuses all calls of a version that
    // is newer than its own.
    static const ComponentInfoImpl components[] = {
        {ServerServices, 1, 2},
        {ClientServices, 1, 1},
        {ArchiveBridge, 17, 23},
    };
    // Compares the ids one after another. The table is static, so the returned reference stays
    // valid after the call.
    const auto found =
        std::ranges::find(components, component, &Core::ComponentInfo::GetComponentId);
    // Has to come before the dereference: an unknown id leaves found at the end.
    Common::CheckExpression(found != std::end(components), "it != container.end()");
    return *found;
}

}  // namespace VizOdiziv

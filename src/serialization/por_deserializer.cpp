#include "serialization/por_deserializer.h"

#include <algorithm>

#include "por/access/unit_value.h"
#include "por/array_utils.h"
#include "por/copy_unit.h"
#include "por/for_each.h"
#include "por/unit_printer.h"
#include "serialization/messages.h"
#include "serialization/node_names.h"

namespace Por::Serialization {
namespace {

using ::Serialization::Deserializer;
using ::Serialization::FieldDescriptor;
using namespace ::Serialization::TraitNames;
using ::Serialization::NodeName;

// An open node.
struct Node {
    const View::Unit* unit;
    FieldDescriptor field;
    bool extends_path = false;  // a property, not the same unit seen in another way
    uint64_t size = 0;          // of a container
    uint64_t next = 0;          // the element that is handed out next
    bool told_class_id = false;
};

const View::Unit* FindTrait(const View::Unit& unit, const Title& name) {
    const View::Unit* found = nullptr;
    AnyOf(unit.Traits(), name, [&](const View::Trait& trait) { return found = &trait.Unit(); });
    return found;
}

class PORDeserializer final : public PorAwareDeserializer {
public:
    PORDeserializer(const View::Unit* source, uint64_t default_version,
                    Construction::UnitFactory& factory)
        : source_(source), default_version_(default_version), factory_(factory) {
        RegisterInterface<PorAwareDeserializer>(*this);
    }

    using Field = FieldDescriptor;
    Deserializer& Read(const Field& f, bool& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, uint8_t& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, Common::Guid& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, Common::Error& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, Common::String& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, uint32_t& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, double& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, uint64_t& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, int32_t& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, int64_t& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, int16_t& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, uint16_t& v) override { return ReadValue(f, v); }
    Deserializer& Read(const Field& f, Blob& v) override { return ReadValue(f, v); }

    Deserializer& Read(const Field& field, std::string& value) override {
        value = Common::Utf8FromUtf16(Util::GetValue<Common::String>(FindUnit(field)));
        return *this;
    }
    Deserializer& Read(const Field& field, Common::SharedBlob& value) override {
        value = Common::SharedBlob(Util::GetValue<Blob>(FindUnit(field)));
        return *this;
    }

    Deserializer& Read(const Field& f, std::unique_ptr<Construction::Unit>& v) override {
        return ReadUnit(f, v);
    }
    Deserializer& Read(const Field& f, std::unique_ptr<Modification::Unit>& v) override {
        return ReadUnit(f, v);
    }
    Deserializer& Read(const Field& f, std::unique_ptr<View::Unit>& v) override {
        return ReadUnit(f, v);
    }
    Construction::UnitFactory& GetUnitFactory() const override { return factory_; }

    FieldDescriptor GetCurrentField() override {
        Node& node = GetInnermostNode();
        if (node.next < node.size) return {::Serialization::kItem};
        if (!node.told_class_id && Util::HasTrait(*node.unit, kIsPolymorph)) {
            node.told_class_id = true;
            return {::Serialization::kClassId};
        }
        return node.field;
    }

    Deserializer& BeginNode(const Field& field) override {
        nodes_.push_back(FindNode(field));
        return *this;
    }

    Deserializer& EndNode(const Field&) override {
        GetInnermostNode();
        nodes_.pop_back();
        return *this;
    }

    uint64_t GetSubjectVersion() override {
        if (nodes_.empty()) return default_version_;
        const View::Unit* version = FindTrait(*nodes_.back().unit, kVersion);
        return version ? Util::GetValueOr<uint64_t>(*version, default_version_) : default_version_;
    }

private:
    template <class T>
    Deserializer& ReadValue(const Field& field, T& value) {
        value = Util::GetValue<T>(FindUnit(field));
        return *this;
    }

    template <class Unit>
    Deserializer& ReadUnit(const Field& field, std::unique_ptr<Unit>& result) {
        const View::Unit& unit = FindUnit(field);
        result = Util::HasTrait(unit, kIsEmpty) ? nullptr : Util::CopyUnit(unit, factory_);
        return *this;
    }

    Node& GetInnermostNode() {
        if (nodes_.empty()) throw Common::Error(Messages::NoSourceObject);
        return nodes_.back();
    }

    const View::Unit& FindUnit(const Field& field) { return *FindNode(field).unit; }

    // One step from the innermost node. The names of the parts of containers, pointers and optional
    // values lead to an element, to a trait, or to the same unit seen in another way.
    Node FindNode(const Field& field) {
        if (!source_) throw Common::Error(Messages::NoSourceObject);
        if (nodes_.empty()) return {source_, field, true};
        Node& node = nodes_.back();
        if (field.Name.empty()) {
            Node same = node;
            same.extends_path = false;
            return same;
        }

        const View::Unit& unit = *node.unit;
        switch (::Serialization::GetNodeName(field.Name)) {
            case NodeName::Container:
                return {&unit, field, false, GetArray(node).Size()};
            case NodeName::Item:
                return {&GetNextElement(node), field};
            case NodeName::RawPointer:
            case NodeName::SmartPointer:
                CheckKind(unit, kIsReference, field, Messages::NotAPointer);
                return {&unit, field};
            case NodeName::Optional:
                CheckKind(unit, kIsOptional, field, Messages::NotAnOptional);
                return {&unit, field};
            case NodeName::ClassId:
                return {&GetTrait(unit, kIsPolymorph), field};
            case NodeName::PointerMark:
            case NodeName::State:
                return {&GetTrait(unit, field.Name), field};
            case NodeName::PointerValue:
                return {&unit, field};
            case NodeName::Object:
                if (Util::HasTrait(unit, kIsPolymorph)) return {&unit, field};
                return {&GetProperty(unit, field.Name), field, true};
            case NodeName::Value:
                if (!Util::HasTrait(unit, kIsRecursive)) return {&unit, field};
                return {&Util::GetProperty(unit, field.Name).Unit(), field};
            case NodeName::Other:
                return {&GetProperty(unit, field.Name), field, true};
        }
        return node;
    }

    const View::ArrayValue& GetArray(const Node& node) const {
        if (auto* array = Util::FindValue<const View::ArrayValue>(*node.unit)) return *array;
        Throw(Messages::NotAContainer, GetPath());
    }

    const View::Unit& GetNextElement(Node& node) const {
        GetArray(node);
        return *GetArrayElement(*node.unit, node.next++);
    }

    const View::Unit& GetProperty(const View::Unit& unit, const std::string& name) const {
        if (!Util::IsComposite(unit)) Throw(Messages::NotAComposite, GetPath());
        if (auto* property = Util::FindProperty(unit, name)) return property->Unit();
        Throw(Messages::PropertyMissing, name, GetPath());
    }

    const View::Unit& GetTrait(const View::Unit& unit, const std::string& name) const {
        const View::Unit* trait = FindTrait(unit, name);
        if (!trait) Throw(Messages::TraitMissing, name, GetPath());
        return *trait;
    }

    // The trait tells the name of the node that the value was written in.
    void CheckKind(const View::Unit& unit, const char* trait, const Field& field,
                   Common::ErrorText text) const {
        const Common::String name = Common::Utf16FromUtf8(field.Name);
        if (!AnyOf(unit.Traits(), trait, [&](const View::Trait& kind) {
                return Util::GetValueOr<Common::String>(kind.Unit(), {}) == name;
            }))
            Throw(text, GetPath());
    }

    // Every failure names the unit in which something was looked for, unless it lies in a secret.
    template <class... Arguments>
    [[noreturn]] void Throw(const Common::RaisedText& text, const Arguments&... arguments) const {
        const bool is_secret = std::ranges::any_of(
            nodes_, [](const Node& node) { return Util::IsSecret(node.field.Name, *node.unit); });
        throw Common::Error(text, arguments...)
            .With("Unit", is_secret ? u"<hidden>" : Util::UnitToString(*nodes_.back().unit));
    }

    std::string GetPath() const {
        std::string path;
        for (const Node& node : nodes_)
            if (node.extends_path) path += (path.empty() ? "" : ".") + node.field.Name;
        return path;
    }

    const View::Unit* const source_;
    const uint64_t default_version_;
    Construction::UnitFactory& factory_;
    std::vector<Node> nodes_;  // the open ones, the innermost last
};

}  // namespace

std::shared_ptr<Deserializer> CreatePORDeserializer(const View::Unit* source,
                                                    uint64_t default_version,
                                                    Construction::UnitFactory& factory) {
    return std::make_shared<PORDeserializer>(source, default_version, factory);
}

}  // namespace Por::Serialization

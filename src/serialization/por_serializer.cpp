#include "serialization/por_serializer.h"

#include <optional>
#include <string_view>

#include "core/common/safe_assert.h"
#include "por/array_utils.h"
#include "por/copy_unit.h"
#include "por/traits_and_properties.h"
#include "por/write_binary_image.h"
#include "serialization/messages.h"
#include "serialization/node_names.h"
#include "serialization/typed_writes.h"

namespace Por::Serialization {
namespace {

using ::Serialization::FieldDescriptor;
using ::Serialization::MetaInfo;
using ::Serialization::MetaInfoTrait;
using ::Serialization::Serializer;
using namespace ::Serialization::TraitNames;
using ::Serialization::GetNodeName;
using ::Serialization::kClassId;
using ::Serialization::kObject;
using ::Serialization::kPointerMark;
using ::Serialization::kValue;
using ::Serialization::NodeName;
using namespace std::string_view_literals;
using UnitPtr = std::unique_ptr<Construction::Unit>;

// What an open node makes of its parts.
enum class NodeKind { SingleValue, Record, Container, RawPointer, SmartPointer, Optional };

// For most names it shows only with the first part.
std::optional<NodeKind> FindNodeKind(const std::string& name) {
    switch (GetNodeName(name)) {
        case NodeName::Container:
            return NodeKind::Container;
        case NodeName::RawPointer:
            return NodeKind::RawPointer;
        case NodeName::SmartPointer:
            return NodeKind::SmartPointer;
        case NodeName::Optional:
            return NodeKind::Optional;
        default:
            return std::nullopt;
    }
}

// A finished value, and the name it was written under.
struct Part {
    std::string name;
    UnitPtr unit;
};

struct Node {
    NodeKind kind;
    FieldDescriptor field;
    std::vector<Part> parts;
};

class PORSerializer final : public ::Serialization::TypedWrites<PORSerializer, PorAwareSerializer> {
public:
    PORSerializer(Construction::UnitFactory& factory, UnitPtr& result)
        : factory_(factory), result_(result) {
        result_.reset();
        RegisterInterface<PorAwareSerializer>(*this);
    }

    using TypedWrites::Write;

    Serializer& Write(const FieldDescriptor& field, const View::Unit* unit) override {
        UnitPtr copy = unit ? Util::CopyUnit(*unit, factory_) : factory_.CreateNil();
        if (!unit) Util::AddNilTrait(*copy, kIsEmpty, factory_);
        return AddValue(field, std::move(copy));
    }

    template <class T>
    Serializer& WriteValue(const FieldDescriptor& field, const T& value) {
        if constexpr (std::is_same_v<T, std::string>)
            return AddValue(field, factory_.CreateString(Common::Utf16FromUtf8(value)));
        else if constexpr (std::is_same_v<T, Common::SharedBlob>)
            return AddValue(
                field, factory_.CreateBlob({value.GetBytes().begin(), value.GetBytes().end()}));
        else
            return AddValue(field, factory_.Create(value));
    }

    void TakeResult(std::vector<uint8_t>& result) override { result.clear(); }
    Common::SharedBlob TakeResult() override { return {}; }

    FieldDescriptor GetCurrentField() override {
        if (new_node_) return *new_node_;
        return GetInnermostNode().field;
    }

    Serializer& BeginNode(const FieldDescriptor& field) override {
        if (const auto kind = FindNodeKind(field.Name)) {
            OpenNewNode(NodeKind::SingleValue);
            nodes_.push_back({*kind, field, {}});
        } else {
            OpenNewNode(NodeKind::Record);
            new_node_ = field;
        }
        return *this;
    }

    Serializer& EndNode(const FieldDescriptor&) override {
        OpenNewNode(NodeKind::Record);
        Node node = std::move(GetInnermostNode());
        nodes_.pop_back();  // also if it makes no unit: an exception closes those around it
        return AddValue(node.field, MakeUnit(node));
    }

    Serializer& SetCategory(uint64_t category) override {
        category_ = category;
        return *this;
    }
    uint64_t GetCategory() const override { return category_; }

private:
    // What a node is shows with its first part: a record has named ones. Does nothing when that is
    // known already.
    void OpenNewNode(NodeKind kind) {
        if (new_node_) nodes_.push_back({kind, *std::exchange(new_node_, std::nullopt), {}});
    }

    Node& GetInnermostNode() {
        if (nodes_.empty()) throw Common::Error(Messages::NoValueSet, "");
        return nodes_.back();
    }

    Serializer& AddValue(const FieldDescriptor& field, UnitPtr unit) {
        AddTraits(*unit, field);
        OpenNewNode(field.Name.empty() ? NodeKind::SingleValue : NodeKind::Record);
        if (nodes_.empty()) {
            result_ = std::move(unit);
            return *this;
        }
        Node& node = nodes_.back();
        CheckPartName(node, field.Name);
        node.parts.push_back({field.Name, std::move(unit)});
        return *this;
    }

    static void CheckPartName(const Node& node, const std::string& name) {
        const NodeName part = GetNodeName(name);
        if (node.kind == NodeKind::RawPointer && part != NodeName::PointerMark &&
            part != NodeName::PointerValue)
            throw Common::Error(Messages::UnknownPointerPart, node.field.Name, name);
        if (node.kind == NodeKind::Optional && part != NodeName::State && part != NodeName::Value)
            throw Common::Error(Messages::UnknownOptionalPart, node.field.Name, name);
    }

    void AddTraits(Construction::Unit& unit, const FieldDescriptor& field) {
        if (field.Category)
            Util::AddTrait(unit, kVersion, factory_.CreateUInt64(field.Category), factory_);
        for (const MetaInfo& info : {field.TypeMetaInfo, field.FieldMetaInfo}) {
            if (!info) continue;
            for (const MetaInfoTrait& trait : *info) AddMetaInfo(unit, trait);
        }
    }

    void AddMetaInfo(Construction::Unit& unit, const MetaInfoTrait& trait) {
        UnitPtr value;
        if (trait.kind == "StringValue"sv)
            value = factory_.CreateString(Common::Utf16FromUtf8(trait.value));
        else if (trait.kind == "NilValue"sv)
            value = factory_.CreateNil();
        else
            Common::SafeAssertFailed("Unknown trait value type!", __FILE__, __LINE__);
        Util::AddTrait(unit, trait.name, std::move(value), factory_);
    }

    UnitPtr MakeUnit(Node& node) {
        switch (node.kind) {
            case NodeKind::SingleValue:
                if (node.parts.empty()) throw Common::Error(Messages::NoValueSet, node.field.Name);
                return std::move(node.parts.back().unit);
            case NodeKind::Record:
                return MakeRecord(node.parts);
            case NodeKind::Container:
                return MakeContainer(node);
            case NodeKind::RawPointer:
                return MakePointer(node, kPointerMark, kPointerMark);
            case NodeKind::SmartPointer:
                return MakePointer(node, kClassId, kIsPolymorph);
            case NodeKind::Optional:
                return MakeOptional(node);
        }
        return nullptr;
    }

    UnitPtr MakeRecord(std::vector<Part>& parts) {
        // A class id beside an object is a trait of the object.
        if (parts.size() == 2) {
            const bool is_first = parts[0].name == kClassId;
            Part& class_id = parts[is_first ? 0 : 1];
            Part& object = parts[is_first ? 1 : 0];
            if (class_id.name == kClassId && object.name == kObject &&
                Util::IsComposite(*object.unit)) {
                Util::AddTrait(*object.unit, kIsPolymorph, std::move(class_id.unit), factory_);
                return std::move(object.unit);
            }
        }
        UnitPtr record = factory_.CreateCompositeOfSize(parts.size());
        for (Part& part : parts)
            Util::AddProperty(*record, part.name, std::move(part.unit), factory_);
        return record;
    }

    UnitPtr MakeContainer(Node& node) {
        UnitPtr array = factory_.CreateArray();
        Util::AddStringTrait(*array, kIsContainer, Common::Utf16FromUtf8(node.field.Name),
                             factory_);
        for (Part& part : node.parts) AddArrayElement(*array, std::move(part.unit));
        return array;
    }

    // What is beside the value, the mark of a raw pointer or a class id, becomes a trait of it.
    UnitPtr MakePointer(Node& node, const char* beside, const char* trait) {
        UnitPtr value, other;
        for (auto& [name, unit] : node.parts) (name == beside ? other : value) = std::move(unit);
        value = AddKind(std::move(value), kIsReference, node);
        // Only a class id may be missing: a raw pointer without its mark is an error.
        if (other || node.kind == NodeKind::RawPointer)
            Util::AddTrait(*value, trait, std::move(other), factory_);
        return value;
    }

    UnitPtr MakeOptional(Node& node) {
        UnitPtr value;
        Part state;
        for (Part& part : node.parts) {
            if (part.name != kValue)
                state = std::move(part);
            else if (Util::HasTrait(*part.unit, kIsOptional))
                value = WrapOptional(std::move(part.unit));
            else
                value = std::move(part.unit);
        }
        value = AddKind(std::move(value), kIsOptional, node);
        Util::AddTrait(*value, state.name, std::move(state.unit), factory_);
        return value;
    }

    // An optional value in another one would have the same traits twice.
    UnitPtr WrapOptional(UnitPtr inner) {
        UnitPtr wrapper = factory_.CreateComposite();
        Util::AddProperty(*wrapper, kValue, std::move(inner), factory_);
        Util::AddNilTrait(*wrapper, kIsRecursive, factory_);
        return wrapper;
    }

    // Notes what holds the value; without one, nil stands for it.
    UnitPtr AddKind(UnitPtr value, const char* trait, const Node& node) {
        if (!value) value = factory_.CreateNil();
        Util::AddStringTrait(*value, trait, Common::Utf16FromUtf8(node.field.Name), factory_);
        return value;
    }

    Construction::UnitFactory& factory_;
    UnitPtr& result_;
    std::vector<Node> nodes_;                  // the open ones, the innermost last
    std::optional<FieldDescriptor> new_node_;  // opened inside them, and still empty
    uint64_t category_ = 0;
};

}  // namespace

std::unique_ptr<Serializer> CreatePORSerializer(Construction::UnitFactory& factory,
                                                UnitPtr& result) {
    return std::make_unique<PORSerializer>(factory, result);
}

void WriteUnit(Serializer& serializer, const View::Unit* unit) {
    if (auto* por_aware = Common::FindInterface<PorAwareSerializer>(serializer)) {
        por_aware->Write({}, unit);
        return;
    }
    serializer.Write({"is_empty"}, unit == nullptr);
    if (!unit) return;
    std::vector<uint8_t> image;
    Util::WriteBinaryImage(*unit, image);
    serializer.Write({kValue}, image);
}

}  // namespace Por::Serialization

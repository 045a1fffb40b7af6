#include "por/unit_printer.h"

#include <algorithm>
#include <sstream>

#include "core/uri/hide_secrets.h"
#include "por/for_each.h"
#include "por/traits_and_properties.h"

namespace Por::Util {
namespace {

// By kind; the scalars have one-letter codes.
const char* const kTypeNames[] = {"NIL",
                                  "b",
                                  "h",
                                  "a",
                                  "t",
                                  "s",
                                  "j",
                                  "i",
                                  "y",
                                  "x",
                                  "d",
                                  "Blob",
                                  "Common::Guid",
                                  "Common::String",
                                  "Common::Error",
                                  "Array",
                                  "Composite"};

class Printer {
public:
    Printer(std::ostream& out, bool newline) : out_(out), end_of_line_(newline ? "\n" : "") {}

    void Print(const View::Unit& unit, const std::string& name, const std::string& indent) {
        const ValueType type = GetValueTypeIndex(unit);
        const bool is_secret = IsSecret(name, unit);
        out_ << indent << name << " (" << kTypeNames[static_cast<size_t>(type)] << ")";
        if (!is_secret)
            PrintValue(unit, indent);
        else if (type != ValueType::Nil)
            out_ << " = <hidden>";
        out_ << end_of_line_;

        ForEach(unit.Traits(), [&](const View::Trait& trait) { PrintTrait(trait, indent + "  "); });
        if (!is_secret) PrintParts(unit, indent + "  ");
    }

private:
    void PrintValue(const View::Unit& unit, const std::string& indent) {
        VisitUnit(unit,
                  Overloaded{
                      [](const View::NilValue&) {},
                      [](const View::ArrayValue&) {},
                      [](const View::CompositeValue&) {},
                      [&](const View::ComplexValue<Blob>& blob) {
                          out_ << " Size = " << blob.Get().size();
                      },
                      [&](const View::ComplexValue<Common::String>& text) {
                          out_ << " = "
                               << Common::HideSecretsInUris(Common::Utf8FromUtf16(text.Get()));
                      },
                      [&](const View::ComplexValue<Common::Error>& error) {
                          PrintError(error.Get(), indent);
                      },
                      [&](const auto& plain) { out_ << " = " << Common::ToString(plain.Get()); },
                  });
    }

    // Each reason stands on a line of its own, two spaces deeper. Errors of peers can have any
    // number of reasons: far down the indentation stays the same, or the text would outgrow the
    // memory.
    void PrintError(Common::Error error, std::string indent) {
        for (;;) {
            out_ << " Code = " << error.GetCode() << " LineTag = " << std::hex
                 << error.GetLocation().id << std::dec;
            const std::string message = Common::HideSecretsInUris(
                Common::Utf8FromUtf16(error.GetMessage()), std::string::npos);
            if (!message.empty()) out_ << " Message = " << message;
            error = error.GetReason();
            if (error.GetCode() == 0) return;
            if (indent.size() < 200) indent += "  ";
            out_ << end_of_line_ << indent << "(SubError)";
        }
    }

    // A trait stands on one line, whatever it holds.
    void PrintTrait(const View::Trait& trait, const std::string& indent) {
        Printer(out_, false).Print(trait.Unit(), "[" + ToString(trait.Name()), indent);
        if (IsArray(trait.Unit()) || IsComposite(trait.Unit())) out_ << indent;
        out_ << "]" << end_of_line_;
    }

    void PrintParts(const View::Unit& unit, const std::string& indent) {
        if (auto* array = FindValue<const View::ArrayValue>(unit)) {
            uint32_t index = 0;
            ForEach(*array, [&](const View::Unit& element) {
                Print(element, std::to_string(index++), indent);
            });
        } else if (auto* composite = FindValue<const View::CompositeValue>(unit)) {
            ForEach(*composite, [&](const View::Property& property) {
                Print(property.Unit(), ToString(property.Name()), indent);
            });
        }
    }

    std::ostream& out_;
    const char* const end_of_line_;
};

}  // namespace

bool IsSecret(const Title& name, const View::Unit& unit) {
    const Title secrets[] = {"Password", "AgentSecret", "ZmqPrivateKey", "Token"};
    return std::ranges::find(secrets, name) != std::end(secrets) || HasTrait(unit, "Obscured");
}

Common::String UnitToString(const View::Unit& unit) {
    std::ostringstream text;
    text.imbue(std::locale::classic());  // no grouped digits
    PrintUnit(unit, " ", text, true);
    return Common::Utf16FromUtf8(text.str());
}

void PrintUnit(const View::Unit& unit, const std::string& indent, std::ostream& out, bool newline) {
    Printer(out, newline).Print(unit, "Root", indent);
}

}  // namespace Por::Util

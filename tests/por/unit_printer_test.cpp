#include "por/unit_printer.h"

#include <gtest/gtest.h>

#include <sstream>

#include "make_unit.h"
#include "por/module_error.h"

namespace Por::Util {
namespace {

std::string Print(const UnitPtr& unit) { return Common::Utf8FromUtf16(UnitToString(*unit)); }

TEST(UnitPrinter, ShowsTreesAndTraits) {
    const UnitPtr unit =
        With(With(Composite("Count", Make(uint32_t{7}), "Flag", Make(true), "Items",
                            Array(Make(int64_t{-1}), Make(int64_t{2})), "Blob", Make(Blob(3)),
                            "Opt", With(Make(), "Nil", Make())),
                  "Is", Make(u"Demo")),
             "Cfg", Composite("A", Make(uint32_t{1})));
    EXPECT_EQ(Print(unit),
              " Root (Composite)\n"
              "   [Cfg (Composite)     A (j) = 1   ]\n"
              "   [Is (Common::String) = Demo]\n"
              "   Blob (Blob) Size = 3\n"
              "   Count (j) = 7\n"
              "   Flag (b) = 1\n"
              "   Items (Array)\n"
              "     0 (x) = -1\n"
              "     1 (x) = 2\n"
              "   Opt (NIL)\n"
              "     [Nil (NIL)]\n");
    std::ostringstream line;
    PrintUnit(*Array(Make(uint8_t{200}), Make(int8_t{-56}), Make(1e20)), "", line, false);
    EXPECT_EQ(line.str(), "Root (Array)  0 (h) = 200  1 (a) = -56  2 (d) = 1e+20");
}

TEST(UnitPrinter, ShowsErrorsWithTheirReasons) {
    const Common::Error reason(Messages::OutOfRange);
    Common::Error error(5);
    error.AddReason(reason);
    const auto tag = [](const Common::Error& tagged) {
        std::ostringstream text;
        text << std::hex << tagged.GetLocation().id;
        return text.str();
    };
    EXPECT_EQ(Print(Make(error)), " Root (Common::Error) Code = 5 LineTag = " + tag(error) +
                                      "\n   (SubError) Code = 16384015 LineTag = " + tag(reason) +
                                      " Message = POR: Out of range.\n");
    EXPECT_EQ(Print(Make(Common::Error())), " Root (Common::Error) Code = 0 LineTag = 0\n");
}

TEST(UnitPrinter, HidesSecrets) {
    const auto obscured = [](UnitPtr unit) { return With(std::move(unit), "Obscured", Make()); };
    EXPECT_EQ(
        Print(Composite("Key", obscured(Make(u"secret")), "Keys", obscured(Array(Make(u"secret"))),
                        "Password", Make(u"secret"), "Uri", Make(u"smb://anna:secret@nas/a"))),
        " Root (Composite)\n"
        "   Key (Common::String) = <hidden>\n"
        "     [Obscured (NIL)]\n"
        "   Keys (Array) = <hidden>\n"
        "     [Obscured (NIL)]\n"
        "   Password (Common::String) = <hidden>\n"
        "   Uri (Common::String) = smb://<hidden>@nas/a\n");

    const std::string folder(2000, 'a');  // the texts of errors are shown whole
    const Common::Error reason(Messages::PropertyNotFound, "smb://anna:secret@nas/" + folder);
    const std::string text = Print(Make(Common::Error(5).AddReason(reason)));
    EXPECT_TRUE(text.ends_with("'smb://<hidden>@nas/" + folder + "' cannot be found.\n")) << text;
}

}  // namespace
}  // namespace Por::Util

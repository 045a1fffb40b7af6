#include "backup/volume_names.h"

#include <gtest/gtest.h>

namespace Backup::Utils {
namespace {

using Common::String;

TEST(VolumeNames, FollowTheFormat) {
    const struct {
        String given;
        uint32_t volume;
        String expected;
    } cases[] = {
        {u"backup.qxf", 0, u"backup.qxf"},
        {u"backup3.qxf", 0, u"backup.qxf"},
        {u"backup3.qxf", 13, u"backup13.qxf"},
        {u"backup.qxfx", 0, u"backup.qxfx"},
        {u"backup-0007.qxfx", 0, u"backup.qxfx"},
        {u"backup.qxfx", 1, u"backup-0000.qxfx"},
        {u"backup-0007.qxfx", 2, u"backup-0001.qxfx"},
        {u"backup-0007.qxfx", 20000, u"backup-19999.qxfx"},
        {u"web7.qxfx", 0, u"web7.qxfx"},  // no volume of the archive "web"
        {u"2021.qxf", 0, u"2021.qxf"},
        {u"dir/2021.qxf", 2, u"dir/20212.qxf"},
        {u"dir2.old/backup", 5, u"dir2.old/backup5"},
        {u"A.QXFX", 2, u"A-0001.QXFX"},
        {u"backup3.qxf", 0xFFFFFFFF, u"backup$1.qxf"},
        {u"backup3.qxf", 0xFFFFFFFE, u"backup$2.qxf"},
        {u"backup3.qxf", 0xFFFFFFFD, u"backup"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(VolumeNameGenerator(c.given).GetVolumeName(c.volume), c.expected);
}

TEST(VolumeNames, AreParsed) {
    const struct {
        String name, base_name;
        uint32_t number;
    } cases[] = {
        {u"backup12.qxf", u"backup", 12},
        {u"backup.qxf", u"backup", 0},
        {u"2021.qxf", u"", 2021},
        {u"backup-0001.qxfx", u"backup", 2},
        {u"backup-0000.qxfx", u"backup", 0},
        {u"backup-12.qxfx", u"backup-12", 0},
        {u"backup2021.QXFX", u"backup2021", 0},
        // Cut to 32 bits these would be the volumes 2 and 0 (the whole archive).
        {u"backup4294967298.qxf", u"backup", 4294967291},
        {u"backup-4294967295.qxfx", u"backup", 4294967292},
    };
    for (const auto& c : cases) {
        const VolumeFileName parsed = ParseVolumeFileName(c.name);
        EXPECT_EQ(parsed.BaseName, c.base_name);
        EXPECT_EQ(parsed.VolumeNumber, c.number) << Common::Utf8FromUtf16(c.name);
    }
}

TEST(VolumeNames, AreReadBack) {
    for (const String extension : {u".qxf", u".qxfx"}) {
        const VolumeNameGenerator names(u"My backup" + extension);
        for (const uint32_t volume : {0u, 2u, 3u, 10u, 9999u, 10001u, 4000000000u}) {
            const String name = names.GetVolumeName(volume);
            EXPECT_EQ(ParseVolumeFileName(name).BaseName, u"My backup");
            EXPECT_EQ(ParseVolumeFileName(name).VolumeNumber, volume);
            EXPECT_EQ(VolumeNameGenerator(name).GetVolumeName(7), names.GetVolumeName(7));
        }
    }
}

TEST(VolumeNames, HaveAnExtensionInEitherCase) {
    EXPECT_TRUE(IsQxfFile(u"A.QXF"));
    EXPECT_TRUE(IsQxfFile(u"a.QxFx"));
    EXPECT_FALSE(IsQxfFile(u"qxf"));
    EXPECT_FALSE(HasQxfxExtension(u"a.qxf"));
    EXPECT_FALSE(HasExtension(u"a.qxf", u""));
    EXPECT_EQ(GetFileStem(u"dir.d/a.b.qxf"), u"dir.d/a.b");
}

}  // namespace
}  // namespace Backup::Utils

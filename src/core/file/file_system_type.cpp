/*
 * Maps a file system's magic number to a name by searching a constant table from the start.
 * Several numbers may share a name, but a number should stand only once, since the first match
 * wins.
 */
#include "core/file/file_system_type.h"

#include <algorithm>
#include <iterator>

namespace Common {
namespace {

struct FileSystem {
    // Unsigned, as values such as 0x9123683E don't fit a signed 32-bit integer.
    uint32_t magic;
    const char* name;
};

// Ascending for the reader's sake; the linear search doesn't depend on the order.
constexpr FileSystem kFileSystems[] = {
    {0x0000002F, "qnx4fs"}, {0x00001373, "devfs"},     {0x0000137D, "ext2"},
    {0x0000137F, "minix"},  {0x0000138F, "minix"},     {0x00002468, "minix"},
    {0x00002478, "minix"},  {0x00004244, "hfs"},       {0x00004D44, "vfat"},
    {0x0000517B, "smbfs"},  {0x0000564C, "ncpfs"},     {0x00006969, "nfs"},
    {0x00007275, "romfs"},  {0x000072B6, "jffs2"},     {0x00009660, "isofs"},
    {0x00009FA0, "procfs"}, {0x00009FA1, "openprom"},  {0x00009FA2, "usbfs"},
    {0x0000ADF5, "adfs"},   {0x0000ADFF, "affs"},      {0x0000EF51, "ext2"},
    {0x0000EF53, "ext2"},   {0x00011954, "ufs"},       {0x00414A53, "efs"},
    {0x01021994, "tmpfs"},  {0x012FD16D, "xiafs"},     {0x012FF7B4, "xenix"},
    {0x012FF7B5, "sysvfs"}, {0x012FF7B6, "sysvfs"},    {0x012FF7B7, "coh"},
    {0x15013346, "udf"},    {0x1BADFACE, "bfs"},       {0x28CD3D45, "cramfs"},
    {0x3153464A, "jfs"},    {0x42465331, "befs"},      {0x52654973, "reiserfs"},
    {0x5346544E, "ntfs"},   {0x58465342, "xfs"},       {0x73757245, "coda"},
    {0x9123683E, "btrfs"},  {0x958458F6, "hugetlbfs"}, {0xA501FCF5, "vxfs"},
    {0xF995E849, "hpfs"},   {0xFF534D42, "cifs"},
};

}  // namespace

// The result is never null and points to a string literal, so nobody frees it: 0xEF53 gives
// "ext2", 0 gives "".
const char* GetFileSystemName(uint32_t magic) {
    const auto* found = std::ranges::find(kFileSystems, magic, &FileSystem::magic);
    return found == std::end(kFileSystems) ? "" : found->name;
}

}  // namespace Common

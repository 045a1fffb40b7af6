#pragma once

#include <compare>
#include <cstdint>
#include <set>
#include <tuple>

#include "core/text/utf16.h"

namespace VizOdiziv {

// Names one item of an archive. `FullPath` is the escaped path of a path builder, except where a
// single reader or writer speaks of itself or of its child: there it is that item's own name,
// unescaped.
struct ItemUid {
    Common::String FullPath;
    uint32_t ItemType = 0;
    int64_t BackupTime = 0;  // names the backup that the item belongs to

    bool operator==(const ItemUid&) const = default;
    auto operator<=>(const ItemUid& other) const {
        return std::tie(BackupTime, ItemType, FullPath) <=>
               std::tie(other.BackupTime, other.ItemType, other.FullPath);
    }

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.FullPath);
        field(2, record.ItemType);
        field(3, record.BackupTime);
    }
};

// The item that stands for a backup, a child of the storage's root.
constexpr uint32_t kSessionItemType = 0x80000001;
constexpr char16_t kSessionItemName[] = u"Session";

inline bool IsSessionItemUid(const ItemUid& uid) {
    return uid.ItemType == kSessionItemType && uid.FullPath == kSessionItemName;
}

// Backups of an archive, each named by its time.
using BackupTimes = std::set<int64_t>;

}  // namespace VizOdiziv

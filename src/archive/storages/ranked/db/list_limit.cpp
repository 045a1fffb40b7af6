/*
 * Raises the limit to the database's present size and throws if size_ is beyond it: 10 pages of
 * 4096 bytes allow 40960. The limit doesn't shrink.
 */
#include "archive/storages/ranked/db/list_limit.h"

#include "archive/storages/ranked/db/command.h"
#include "core/file/messages.h"

namespace Data {

void ListLimit::AskDatabase() {
    const auto ask = [&](const char* sql) {
        return static_cast<uint64_t>(database_.CreateCommand(sql)->ExecuteQuery().GetInt64(0));
    };
    max_size_ = std::max(max_size_, ask("PRAGMA {0}.page_count") * ask("PRAGMA {0}.page_size"));
    if (size_ > max_size_) throw Common::Error(Messages::FileCorrupted);
}

}  // namespace Data

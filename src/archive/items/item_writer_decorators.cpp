/*
 * Holds the refusal shared by limited writers, and the change of an item's backup time on its way
 * to the wrapped writer.
 */
#include "archive/items/item_writer_decorators.h"

#include "archive/items/messages.h"
#include "core/common/error.h"

namespace VizOdiziv {

void InvalidItemWriter::Refuse(Common::Here here) {
    throw Common::Error(Common::RaisedText(Messages::OperationNotSupported, here));
}

void BackupTimeOverridingItemWriter::WriteProperties(uint32_t rank,
                                                     const PropertyTree& properties) {
    // A tree without the name passes unchanged, so the time is never added.
    if (rank != rank_ || !properties.contains("BackupTime"))
        return writer_->WriteProperties(rank, properties);
    PropertyTree changed = properties;
    changed["BackupTime"] = static_cast<uint64_t>(backup_time_);
    writer_->WriteProperties(rank, changed);
}

}  // namespace VizOdiziv

#pragma once

#include "archive/storages/chains.h"
#include "support/item_tree.h"

namespace VizOdiziv {

// Shows an item tree as a storage whose backups lie in these chains.
class ChainedStorageReader final : public ItemStorageReaderDelegate {
public:
    ChainedStorageReader(std::shared_ptr<ItemTree> tree, DeletionPlan chains)
        : ItemStorageReaderDelegate(std::move(tree)), chains_(std::move(chains)) {}

    DeletionPlan GroupByChain(const BackupTimes& backups) override {
        return VizOdiziv::GroupByChain(chains_, backups);
    }
    DeletionPlan KeepFullyCoveredChains(const DeletionPlan& plan) override {
        return VizOdiziv::KeepFullyCoveredChains(chains_, plan);
    }

private:
    const DeletionPlan chains_;
};

// Only takes note of what it is to delete.
class DeletionRecorder : public ItemStorageWriter {
public:
    std::vector<DeletionPlan> Deleted;

    std::shared_ptr<ItemWriter> OpenRoot(const PropertyTree&,
                                         const std::shared_ptr<LinkResolver>&) override {
        return nullptr;
    }
    void DeleteBackups(const DeletionPlan& plan,
                       const std::shared_ptr<PropertyNameEncoder>&) override {
        Deleted.push_back(plan);
    }
    void Save() override {}
    bool Close(bool) override { return false; }
};

}  // namespace VizOdiziv

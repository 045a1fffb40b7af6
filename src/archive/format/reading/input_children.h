#pragma once

#include <map>
#include <optional>
#include <vector>

#include "archive/format/units/input_streams.h"
#include "core/common/exception.h"

// Where the records of an item's children lie.
namespace ArchiveApi {

// Stands on a child, or before the first and behind the last one.
struct ChildCursor {
    bool IsValid() const { return id.has_value(); }
    void Reset() { id.reset(); }

    std::optional<uint64_t> id;
    size_t source = 0;  // of those that MulitiInputChildren joins
};

// The children of an item, by id. Without a child under the cursor or of this id, functions throw
// InvalidApiUsage. Where the list of them is damaged, those before are there, and MetadataReadError
// is thrown in place of saying that there are no others. One thread at a time.
class InputChildren {
public:
    virtual ~InputChildren() = default;

    // From a cursor without a child to the first or last one. False, and no child, at the end.
    virtual bool Next(ChildCursor& cursor) = 0;
    virtual bool Prev(ChildCursor& cursor) = 0;
    virtual bool HasChild(uint64_t id) = 0;

    // The child's record, null for an empty one.
    virtual std::unique_ptr<InputStream> GetChild(const ChildCursor& cursor) = 0;
    virtual std::unique_ptr<InputStream> GetChildById(uint64_t id) = 0;
    virtual void CheckEnd() const {}  // throws if there may be more than was found
};

uint64_t GetChildId(const ChildCursor& cursor);

// Children of whom something is known, by id. The first that comes with an id counts.
template <class T>
class ChildContainer : public InputChildren {
public:
    bool Next(ChildCursor& cursor) override;
    bool Prev(ChildCursor& cursor) override;
    bool HasChild(uint64_t id) override;
    std::unique_ptr<InputStream> GetChild(const ChildCursor& cursor) override {
        return GetChildById(GetChildId(cursor));
    }

protected:
    virtual void Load() {}  // called before the children are looked at
    const T& GetItem(uint64_t id);

    std::map<uint64_t, T> children_;
};

// Children that are added one by one, with a copy of their record or without one. Damage says that
// others are lost.
class ContainerInputChildren final : public ChildContainer<std::optional<InputStream>> {
public:
    explicit ContainerInputChildren(Common::Error damage = {}) : damage_(std::move(damage)) {}

    void Add(uint64_t id, const InputStream* record);
    std::unique_ptr<InputStream> GetChildById(uint64_t id) override;
    void CheckEnd() const override { Common::ThrowIfError(damage_); }

private:
    const Common::Error damage_;
};

// The children that one session wrote, read on first use:
//
//     u32 length | u64 ids ... | u32 length | record | u32 length | record ...
class SingleInputChildren final : public ChildContainer<uint32_t> {
public:
    // From where the stream stands to its end.
    explicit SingleInputChildren(const InputStream& list) : list_(list) {}
    std::unique_ptr<InputStream> GetChildById(uint64_t id) override;
    void CheckEnd() const override { Common::ThrowIfError(damage_); }

private:
    void Load() override;

    InputStream list_;  // once it is loaded, what follows the ids
    bool is_loaded_ = false;
    Common::Error damage_;
};

// Joins several. A cursor walks through one after the other, and meets a child again that two of
// them have. By its id, that of the last one counts. Damage to one hides none of the others: it is
// told when no child is left.
class MulitiInputChildren final : public InputChildren {
public:
    void Add(std::unique_ptr<InputChildren> source) { sources_.push_back(std::move(source)); }

    bool Next(ChildCursor& cursor) override;
    bool Prev(ChildCursor& cursor) override;
    bool HasChild(uint64_t id) override { return FindSource(id); }
    std::unique_ptr<InputStream> GetChild(const ChildCursor& cursor) override;
    std::unique_ptr<InputStream> GetChildById(uint64_t id) override;
    void CheckEnd() const override;

private:
    InputChildren* FindSource(uint64_t id);

    std::vector<std::unique_ptr<InputChildren>> sources_;
};

}  // namespace ArchiveApi

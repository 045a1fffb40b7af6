/*
 * Finds the records of an item's children by id or by walking, in sorted maps and in a sequence of
 * such lists. A cursor holds no iterator, only an id and the index of a list, so each step
 * searches the map again. What a session wrote is read when it is first looked at. Damage met then
 * is stored, and CheckEnd throws it once the children that were found no longer suffice for an
 * answer.
 */
#include "archive/format/reading/input_children.h"

#include <algorithm>

namespace ArchiveApi {

using Common::Error;

uint64_t GetChildId(const ChildCursor& cursor) {
    if (!cursor.id) throw Error(Messages::InvalidApiUsage);
    return *cursor.id;
}

// ---- One list

template <class T>
bool ChildContainer<T>::Next(ChildCursor& cursor) {
    Load();
    // The cursor's id need not be in the list: with children 3, 5 and 9, a cursor on 5 or on 6
    // goes to 9.
    const auto child = cursor.id ? children_.upper_bound(*cursor.id) : children_.begin();
    if (child == children_.end()) {
        cursor.Reset();
        CheckEnd();
        return false;
    }
    cursor.id = child->first;
    return true;
}

template <class T>
bool ChildContainer<T>::Prev(ChildCursor& cursor) {
    Load();
    // From behind the end, a damaged list cannot tell which child is the last, so this throws.
    // From a known child, those before it are known too.
    if (!cursor.id) CheckEnd();
    const auto behind = cursor.id ? children_.lower_bound(*cursor.id) : children_.end();
    if (behind == children_.begin()) {
        cursor.Reset();
        return false;
    }
    cursor.id = std::prev(behind)->first;
    return true;
}

template <class T>
bool ChildContainer<T>::HasChild(uint64_t id) {
    Load();
    if (children_.contains(id)) return true;
    CheckEnd();
    return false;
}

template <class T>
const T& ChildContainer<T>::GetItem(uint64_t id) {
    if (!HasChild(id)) throw Error(Messages::InvalidApiUsage);
    return children_.at(id);
}

template class ChildContainer<uint32_t>;
template class ChildContainer<std::optional<InputStream>>;

void ContainerInputChildren::Add(uint64_t id, const InputStream* record) {
    children_.emplace(id, record ? std::optional(*record) : std::nullopt);
}

std::unique_ptr<InputStream> ContainerInputChildren::GetChildById(uint64_t id) {
    const auto& record = GetItem(id);
    return record ? std::make_unique<InputStream>(*record) : nullptr;
}

void SingleInputChildren::Load() {
    if (is_loaded_) return;
    InputStream list = list_;
    try {
        if (const auto id_list = list.SliceFromCurrent()) {
            std::vector<uint64_t> ids(id_list->GetSize() / sizeof(uint64_t));
            id_list->Read(ids.data(), ids.size() * sizeof(uint64_t));
            uint32_t offset = 0;
            for (InputStream records = list; const uint64_t id : ids) {
                const uint32_t size = ReadExact<uint32_t>(records);
                // An id enters only once the length of its record could be read. The offset leads
                // to that length: behind a first record of 10 bytes, the second has offset 14.
                children_.emplace_hint(children_.end(), id, offset);
                offset += sizeof size + records.Skip(size);
            }
        }
    } catch (const Error& error) {
        damage_ = MakeMetadataReadError(list.GetPosition()).AddReason(error);
    }
    // Offsets count from here, behind the ids. After damage the list counts as loaded as well, so
    // it is not read again.
    list_ = list;
    is_loaded_ = true;
}

std::unique_ptr<InputStream> SingleInputChildren::GetChildById(uint64_t id) {
    // Has to come first: it loads the list, and before that list_ still stands at the ids.
    const uint32_t offset = GetItem(id);
    InputStream records = list_;
    records.Skip(offset);
    return records.SliceFromCurrent();
}

// ---- Several lists

namespace {

// False also for damage, which CheckEnd tells later.
template <class Call>
bool IsTrue(const Call& call) {
    try {
        return call();
    } catch (const Error&) {
        return false;
    }
}

}  // namespace

bool MulitiInputChildren::Next(ChildCursor& cursor) {
    if (!cursor.IsValid()) cursor.source = 0;
    // A source that ends or throws has reset the cursor, so the next one starts at its first
    // child.
    for (; cursor.source < sources_.size(); ++cursor.source)
        if (IsTrue([&] { return sources_[cursor.source]->Next(cursor); })) return true;
    CheckEnd();
    return false;
}

bool MulitiInputChildren::Prev(ChildCursor& cursor) {
    // Without sources this wraps to the largest index, and the loop ends at once.
    if (!cursor.IsValid()) cursor.source = sources_.size() - 1;
    for (; cursor.source < sources_.size(); --cursor.source)  // 0 wraps round
        if (sources_[cursor.source]->Prev(cursor)) return true;
    return false;
}

InputChildren* MulitiInputChildren::FindSource(uint64_t id) {
    const auto found = std::find_if(sources_.rbegin(), sources_.rend(), [id](const auto& source) {
        return IsTrue([&] { return source->HasChild(id); });
    });
    if (found != sources_.rend()) return found->get();
    CheckEnd();
    return nullptr;
}

void MulitiInputChildren::CheckEnd() const {
    for (const auto& source : sources_) source->CheckEnd();
}

std::unique_ptr<InputStream> MulitiInputChildren::GetChild(const ChildCursor& cursor) {
    GetChildId(cursor);
    return sources_.at(cursor.source)->GetChild(cursor);
}

std::unique_ptr<InputStream> MulitiInputChildren::GetChildById(uint64_t id) {
    InputChildren* const source = FindSource(id);
    if (!source) throw Error(Messages::InvalidApiUsage);
    return source->GetChildById(id);
}

}  // namespace ArchiveApi

/*
 * Shows the members of a ZIP archive as one flat directory for reading. OpenZipDirectory finds the
 * end record, reads the central directory into a list and puts it with the archive into a state.
 * The directory, its iterators and its open members share that state, so each may outlive the
 * others. The list stays as it is from then on, while the archive has one position for everybody
 * and is used under the mutex. An open member checks its local header first, then copies or
 * inflates its data, with a position and a running checksum of its own.
 */
#include "core/file/zipfile.h"

#include <elf.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <string_view>
#include <vector>

namespace Common {
namespace {

// ---- The archive: members, each behind a local header; the central directory, which describes
// them again; the end record. All numbers are little-endian.

#pragma pack(push, 1)
struct MemberFields {
    // Both the local header and the central record contain this block, which lets the two be
    // compared field by field. Records are read into these structs byte for byte, so the structs
    // must stay packed and the host little-endian.
    uint16_t version;
    uint16_t flags;
    uint16_t method;
    uint16_t time;
    uint16_t date;
    uint32_t crc;
    uint32_t compressed_size;
    uint32_t size;
    uint16_t name_length;
    uint16_t extra_length;
};

struct LocalHeader {  // then the name, the extra field and the data
    uint32_t signature;
    MemberFields fields;
};

struct CentralRecord {  // then the name, the extra field and the comment
    uint32_t signature;
    uint16_t made_by;
    MemberFields fields;
    uint16_t comment_length;
    uint16_t disk;
    uint16_t internal_attributes;
    uint32_t external_attributes;
    // Counts from the start of the archive, which need not be the start of the file.
    uint32_t header_offset;
};

struct EndRecord {  // then the archive's comment
    uint32_t signature;
    uint16_t disk;
    uint16_t directory_disk;
    uint16_t entries_on_disk;
    uint16_t entries;
    uint32_t directory_size;
    uint32_t directory_offset;
    uint16_t comment_length;
};
#pragma pack(pop)

constexpr uint32_t kLocalSignature = 0x04034B50;
constexpr uint32_t kCentralSignature = 0x02014B50;
constexpr std::string_view kEndSignature = "PK\5\6";
constexpr uint64_t kLongestEnd = 65535;  // where the end record is looked for
// With this flag the checksum and sizes were not known when the local header was written, so they
// need not match there.
constexpr uint16_t kSizesFollowData = 8;
constexpr uint16_t kStored = 0;
constexpr uint16_t kDeflated = 8;

struct Member {
    String name;
    MemberFields fields;
    uint64_t header;  // the position of its local header in the file
};

// What the directories and open members of one archive share.
struct zip_file_state {
    // Must not change once members are open: each file_in_zip refers to its element in here.
    std::vector<Member> members;
    std::mutex mutex;  // held while the archive is positioned and read
    std::unique_ptr<ri_file> archive;
};

using State = std::shared_ptr<zip_file_state>;

template <class Record>
bool ReadRecord(ri_file& file, uint64_t position, Record& record) {
    file.Seek(static_cast<int64_t>(position));
    Read(file, &record, sizeof record);
    return file.IsOk();
}

// ---- One open member

class file_in_zip final : public si_file {
public:
    file_in_zip(State state, const Member& member)
        : state_(std::move(state)),
          member_(member),
          compressed_left_(member.fields.compressed_size),
          left_(member.fields.size) {
        ReadLocalHeader();
        // A stored member is copied straight to the caller and needs neither the buffer nor zlib.
        if (HasError() || member.fields.method == kStored) return;
        input_.resize(32768);
        // Negative window bits stand for raw deflate data, since a ZIP member has no zlib header
        // or trailer.
        if (inflateInit2(&stream_, -MAX_WBITS) != Z_OK) SetError(Error(Messages::OutOfMemory));
    }
    // For a stored member the stream is still all zero, and inflateEnd then only returns an error
    // code.
    ~file_in_zip() override { inflateEnd(&stream_); }

    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        if (size == 0 || HasError()) return;
        if (left_ != 0) {
            size = std::min<size_t>(size, left_);
            count = member_.fields.method == kStored ? ReadArchive(buffer, size)
                                                     : Inflate(buffer, size);
            left_ -= count;
            crc_ = crc32_z(crc_, static_cast<const Bytef*>(buffer), count);
        }
        // No progress before the end means that data is missing. The checksum is compared as soon
        // as the last byte is out, so the same read can give bytes and an error. An error that
        // came from the archive is not replaced.
        const bool is_cut = count == 0 && left_ != 0;
        const bool is_damaged = left_ == 0 && crc_ != member_.fields.crc;
        if (IsOk() && (is_cut || is_damaged)) SetError(Error(Messages::FileCorrupted));
    }

    uint64_t GetSize() override { return member_.fields.size; }
    void Rewind() override { SetNotSupported(); }

private:
    // Finds the data behind the local header, which must say the same as the central directory.
    void ReadLocalHeader() {
        const MemberFields& expected = member_.fields;
        if (expected.method != kStored && expected.method != kDeflated)
            return SetError(Error(Messages::NotSupported));

        LocalHeader header;
        // Held until the error is taken too, or another member could take or see an error that is
        // not its own.
        const std::lock_guard lock(state_->mutex);
        if (!ReadRecord(*state_->archive, member_.header, header)) return TakeArchiveError();

        const MemberFields& fields = header.fields;
        const bool has_same_sizes = fields.crc == expected.crc &&
                                    fields.compressed_size == expected.compressed_size &&
                                    fields.size == expected.size;
        if (header.signature != kLocalSignature || fields.method != expected.method ||
            !(has_same_sizes || fields.flags & kSizesFollowData))
            return SetError(Error(Messages::FileCorrupted));
        // Uses the lengths of the local header, as its extra field may differ from the one in the
        // central directory. A header at 1000 with a name of 5 bytes and no extra field puts the
        // data at 1035.
        data_ = member_.header + sizeof header + fields.name_length + fields.extra_length;
    }

    // The caller holds the mutex. Taking the error away lets other members go on reading the
    // archive.
    void TakeArchiveError() {
        SetError(Error(Messages::CannotReadFile).AddReason(state_->archive->TakeError()));
    }

    // Reads on in the member's data as it is stored; gives the number of bytes.
    size_t ReadArchive(void* buffer, size_t size) {
        size_t count = 0;
        const std::lock_guard lock(state_->mutex);
        // Other members move the position between two calls, so each call seeks to its own place
        // first.
        state_->archive->Seek(static_cast<int64_t>(data_));
        // The limit keeps a read from running on into the next member's header.
        state_->archive->Read(buffer, std::min<size_t>(size, compressed_left_), count);
        if (state_->archive->HasError()) TakeArchiveError();
        data_ += count;
        compressed_left_ -= count;
        return count;
    }

    // Gives fewer bytes than asked for only where the data ends or is damaged.
    size_t Inflate(void* buffer, size_t size) {
        stream_.next_out = static_cast<Bytef*>(buffer);
        // Read has cut the size down to `left_`, a 32-bit number, so it fits into zlib's counter.
        stream_.avail_out = size;
        int result = Z_OK;
        while (result == Z_OK && stream_.avail_out != 0) {
            // Filled again only when all input is used up, because zlib still points into the
            // buffer. At the end of the data this gives 0 bytes; inflate then reports that it
            // cannot go on, which ends the loop.
            if (stream_.avail_in == 0) {
                stream_.next_in = input_.data();
                stream_.avail_in = ReadArchive(input_.data(), input_.size());
            }
            result = inflate(&stream_, Z_SYNC_FLUSH);
        }
        return size - stream_.avail_out;
    }

    // Also keeps the list alive into which `member_` refers.
    const State state_;
    const Member& member_;
    uint64_t data_ = 0;         // where the stored data goes on
    uint32_t compressed_left_;  // of it
    uint32_t left_;             // of the member itself
    uint32_t crc_ = 0;
    z_stream stream_ = {};
    std::vector<Bytef> input_;
};

// ---- The directory

struct zip_identifier final : file_identifier {
    explicit zip_identifier(size_t member) : index(member) {}
    std::unique_ptr<file_identifier> Clone() const override {
        return std::make_unique<zip_identifier>(index);
    }

    const size_t index;
};

// There is no check of the type: the identifier must come from a directory of this kind, and its
// index means something only for the same archive.
size_t IndexOf(const file_identifier& entry) {
    return static_cast<const zip_identifier&>(entry).index;
}

class zip_iterator final : public i_dir::iterator {
public:
    zip_iterator(State state, size_t index) : state_(std::move(state)), index_(index) {}

    void Next() override {
        if (HasError()) return;
        // At the end the index stays on the last member, so the getters still have a valid
        // element. The start at 0 is valid too, since an archive without entries is not opened.
        if (index_ + 1 < state_->members.size())
            ++index_;
        else
            SetError(Error(Messages::EndOfFile));
    }
    std::unique_ptr<file_identifier> GetIdentifier() override {
        return std::make_unique<zip_identifier>(index_);
    }
    const String& GetName() override { return GetMember().name; }
    uint64_t GetEntrySize() override { return GetMember().fields.size; }
    uint64_t GetAllocatedSize() override { return GetMember().fields.compressed_size; }
    EntryType GetType() override { return EntryType::File; }

private:
    const Member& GetMember() const { return state_->members[index_]; }

    const State state_;
    size_t index_;
};

// Ignores case for ASCII letters only and takes both slashes as equal: "Lib\a.js" matches
// "lib/A.JS".
bool NameEquals(const String& a, const String& b) {
    const auto fold = [](char16_t c) {
        if (c == u'\\') return u'/';
        return c >= u'a' && c <= u'z' ? static_cast<char16_t>(c - u'a' + u'A') : c;
    };
    return std::ranges::equal(a, b, {}, fold, fold);
}

class zip_file_impl final : public i_dir {
public:
    explicit zip_file_impl(State state) : state_(std::move(state)) {}

    std::unique_ptr<i_file> OpenI(const String& name, uint8_t share_mode) override {
        const auto entry = GetIterator(name);
        return entry ? OpenI(*entry, share_mode) : nullptr;
    }
    std::unique_ptr<i_file> OpenI(iterator& entry, uint8_t share_mode) override {
        // An iterator at its end still has the index of the last member, which would be opened
        // once more without this.
        if (entry.HasError()) return Fail(Messages::CannotOpenFile);
        return OpenI(*entry.GetIdentifier(), share_mode);
    }
    std::unique_ptr<i_file> OpenI(const file_identifier& entry, uint8_t) override {
        return Succeed<file_in_zip>(state_, state_->members[IndexOf(entry)]);
    }

    std::unique_ptr<i_dir> OpenDir(const String& name) override {
        // Member names are whole paths in one flat list, so there is nothing below to open. The
        // name "." gives another object on the same state, which a FilesIterator needs when
        // OpenSelf gives none.
        if (name != u".") return Fail(Messages::NotSupported);
        return Succeed<zip_file_impl>(state_);
    }
    std::unique_ptr<i_dir> OpenDir(iterator&) override { return Fail(Messages::NotSupported); }
    std::unique_ptr<i_dir> OpenDir(const file_identifier&) override {
        return Fail(Messages::NotSupported);
    }
    std::unique_ptr<i_dir> OpenDirOfFile(String&) override { return OpenDir(u"."); }

    std::unique_ptr<iterator> GetIterator() override { return Succeed<zip_iterator>(state_, 0); }
    std::unique_ptr<iterator> GetIterator(const String& name) override {
        const auto& members = state_->members;
        // Where several members have equal names, the first in the central directory wins.
        const auto found = std::ranges::find_if(
            members, [&](const Member& member) { return NameEquals(member.name, name); });
        if (found == members.end()) return Fail(Messages::EndOfFile);
        return Succeed<zip_iterator>(state_, found - members.begin());
    }
    std::unique_ptr<iterator> GetIterator(const file_identifier& entry) override {
        return Succeed<zip_iterator>(state_, IndexOf(entry));
    }
    std::unique_ptr<iterator> GetSelfIterator() override { return Fail(Messages::NotSupported); }

    Relation CompareDir(i_dir& other) override {
        return &other == this ? Relation::Same : Relation::Unrelated;
    }
    int CompareIdentifiers(const file_identifier& a, const file_identifier& b) override {
        // Gives 0 for the same member and 1 for any other, which is no order to sort by.
        return IndexOf(a) != IndexOf(b);
    }

private:
    // The null pointer type converts to each of the pointers that the callers return.
    std::nullptr_t Fail(const RaisedText& text) {
        SetError(Error(text));
        return nullptr;
    }
    template <class Object, class... Arguments>
    std::unique_ptr<Object> Succeed(const Arguments&... arguments) {
        // Clears what an earlier failed call left. The arguments go on by reference, so a
        // file_in_zip refers to the element of the list and not to a copy.
        SetError(Error());
        return std::make_unique<Object>(arguments...);
    }

    const State state_;
};

// ---- Finding the archive

// The end of the section ".zip" of an ELF file, or 0.
template <class Header, class Section>
uint64_t FindZipSection(ri_file& file) {
    Header header;
    if (!ReadRecord(file, 0, header) || header.e_version != EV_CURRENT) return 0;

    const auto read_section = [&](uint64_t index, Section& section) {
        return ReadRecord(file, header.e_shoff + index * header.e_shentsize, section);
    };
    Section names;
    if (!read_section(header.e_shstrndx, names)) return 0;
    for (uint64_t i = 0; i < header.e_shnum; ++i) {
        Section section;
        // Five bytes, with the final zero, so that a longer name such as ".zipx" does not match.
        char name[sizeof ".zip"];
        if (!read_section(i, section) || !ReadRecord(file, names.sh_offset + section.sh_name, name))
            return 0;
        if (std::memcmp(name, ".zip", sizeof name) == 0)
            return uint64_t{section.sh_offset} + section.sh_size;
    }
    return 0;
}

// The position of the end record when the file is an ELF file whose section ".zip" ends with one.
uint64_t SearchCentralDirInElf(ri_file& file) {
    unsigned char ident[EI_NIDENT];
    if (!ReadRecord(file, 0, ident) || std::memcmp(ident, ELFMAG, SELFMAG) != 0) return 0;

    const uint64_t end = ident[EI_CLASS] == ELFCLASS64
                             ? FindZipSection<Elf64_Ehdr, Elf64_Shdr>(file)
                             : FindZipSection<Elf32_Ehdr, Elf32_Shdr>(file);
    char signature[4];
    // Wraps around when the end is less than 22, as when no section was found; the check in the
    // next line comes before any use.
    const uint64_t position = end - sizeof(EndRecord);
    if (end < sizeof(EndRecord) || !ReadRecord(file, position, signature)) return 0;
    return std::string_view(signature, 4) == kEndSignature ? position : 0;
}

// The position of the end record, or 0.
uint64_t SearchCentralDir(ri_file& file) {
    if (const uint64_t position = SearchCentralDirInElf(file)) return position;
    // A file that is too short for an ELF header has left an error, which would fail the search
    // below.
    file.TakeError();

    const uint64_t size = file.GetSize();
    std::string tail(std::min(size, kLongestEnd), 0);
    file.Seek(static_cast<int64_t>(size - tail.size()));
    Read(file, tail.data(), tail.size());
    if (file.HasError() || tail.size() < sizeof(EndRecord)) return 0;
    // Searches backwards from the last place where a whole record fits: in a file of 100 bytes,
    // from 78.
    const size_t found = tail.rfind(kEndSignature, tail.size() - sizeof(EndRecord));
    // 0 can stand for not found, because an archive with members never has its end record there.
    return found == tail.npos ? 0 : size - tail.size() + found;
}

}  // namespace

std::unique_ptr<i_dir> OpenZipDirectory(std::unique_ptr<ri_file> archive) {
    const uint64_t end_position = SearchCentralDir(*archive);
    EndRecord end;
    if (end_position == 0 || !ReadRecord(*archive, end_position, end)) return nullptr;
    // Archives in several parts are refused. The sum is checked so that the two subtractions below
    // cannot wrap around.
    if (end.disk != 0 || end.directory_disk != 0 || end.entries == 0 ||
        end.entries != end.entries_on_disk ||
        uint64_t{end.directory_size} + end.directory_offset > end_position)
        return nullptr;

    // The archive may begin anywhere in the file: the directory lies right before the end record,
    // and everything else as far from it as the archive says.
    uint64_t position = end_position - end.directory_size;
    // With the end record at 5000, a directory of 200 bytes and an offset of 3800, the directory
    // lies at 4800 and the archive starts at 1000. A header offset of 0 then means 1000 in the
    // file.
    const uint64_t start = position - end.directory_offset;

    const auto state = std::make_shared<zip_file_state>();
    for (unsigned i = 0; i < end.entries; ++i) {
        CentralRecord record;
        if (!ReadRecord(*archive, position, record) || record.signature != kCentralSignature)
            return nullptr;
        const MemberFields& fields = record.fields;
        std::string name(fields.name_length, 0);
        // Reads on right behind the record, where ReadRecord has left the position.
        Read(*archive, name.data(), name.size());
        position +=
            sizeof record + fields.name_length + fields.extra_length + record.comment_length;
        // Wrong lengths could lead past the directory; after the last record the position may at
        // most equal that of the end record.
        if (archive->HasError() || position > end_position) return nullptr;

        Member member{{}, fields, start + record.header_offset};
        // Each byte becomes one UTF-16 unit of the same value. It has to be unsigned: 0xE9 gives
        // U+00E9, where a signed char would give 0xFFE9.
        for (const unsigned char byte : name) member.name += byte;
        state->members.push_back(std::move(member));
    }
    // Until here nobody else has the archive, so it was read without the mutex.
    state->archive = std::move(archive);
    return std::make_unique<zip_file_impl>(state);
}

}  // namespace Common

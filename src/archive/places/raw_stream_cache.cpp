/*
 * Turns a location's URI into a folder name below the folder for temporary files, and keeps copies
 * there under the names of the streams. The name is worked out once, at construction; the folder
 * itself is made when Open needs it. A failed removal or renaming of a copy is traced and not
 * thrown, while opening and dumping hand their errors to the caller.
 */
#include "archive/places/raw_stream_cache.h"

#include <cstdio>

#include "core/common/tracing.h"
#include "core/file/checked_operations.h"
#include "core/file/file.h"
#include "core/file/file_checks.h"
#include "core/file/posix_dir.h"
#include "core/file/posix_file.h"
#include "core/uri/uri_escaping.h"
#include "core/xml/xml_reader.h"
#include "io/files/create_directory.h"
#include "io/files/does_file_exist.h"
#include "io/files/file_open.h"
#include "io/files/temp_directory.h"
#include "io/paths/location_uri.h"

namespace VizOdiziv {
namespace {

using Common::rio_dir;
using Common::rio_file;
using Common::String;

// The path, and behind it all else that tells locations apart.
String MakeFolderName(const String& location_uri) {
    if (location_uri.empty()) return {};
    String folder = u"archives/" + ConvertUriToRelativePath(location_uri);
    if (const size_t start = location_uri.find(u"://"); start != location_uri.npos) {
        const String authority =
            location_uri.substr(start + 3, location_uri.find(u'/', start + 3) - (start + 3));
        const size_t host = authority.rfind(u'@') + 1;  // 0 without a user
        // Sought from the host on, or the colon before a password would pass for that of a port.
        const size_t port = authority.find(u':', host);
        if (host) folder += u"," + authority.substr(0, authority.find_first_of(u":@"));
        if (port != authority.npos) folder += u"," + authority.substr(port + 1);
    }
    const Common::Uri uri(location_uri);
    const std::pair<String, String> others[] = {
        {u"server", uri.GetScheme() == u"file" ? uri.GetHost() : String()},
        {u"provider", GetUriQueryParameter(uri, u"provider")},
        {u"storage", GetUriQueryParameter(uri, u"storage")}};
    for (const auto& [key, value] : others)
        if (!value.empty()) folder += u"," + key + u"=" + Common::EscapeUri(value);
    return folder;
}

// Opens, creates if that fails, and opens again, so whoever loses a race to create the file still
// gets the one the other made. What the creation reports isn't looked at; the second opening
// decides.
std::unique_ptr<rio_file> OpenOrCreate(rio_dir& folder, const String& name) {
    std::unique_ptr<rio_file> file = folder.OpenIO(name, Common::kShared);
    if (!file) {
        // Create would empty what others have made meanwhile.
        dynamic_cast<Common::posix_dir&>(folder).CreatePrivate(name);
        file = folder.OpenIO(name, Common::kShared);
    }
    return Common::EnsureOpenedFileObject(std::move(file), folder);
}

void RemoveIfThere(rio_dir& folder, const String& name) {
    if (!DoesFileExist(folder, name)) return;
    folder.Remove(name);
    if (folder.HasError()) Common::TraceErrorAtLevel1(folder.TakeError());
}

// Where copies lay in earlier versions.
void RemoveOldCopy(const String& name) { RemoveIfThere(*OpenTempDirectory(), name); }

}  // namespace

RawStreamCache::RawStreamCache(const String& location_uri)
    : folder_(MakeFolderName(location_uri)) {}

bool RawStreamCache::Caches(const String& name) const {
    // An empty folder_ would put the copies straight into the folder for temporary files, where
    // locations would mix.
    return !folder_.empty() && name.find_first_of(u"/\\") == name.npos && name != u"." &&
           name != u"..";
}

std::unique_ptr<rio_dir> RawStreamCache::OpenFolder() const {
    return OpenDir(*OpenTempDirectory(), folder_);
}

// Doesn't ask Caches itself: the caller has to, or the name may lead out of the folder.
std::unique_ptr<rio_file> RawStreamCache::Open(const String& name) {
    RemoveOldCopy(name);
    return OpenOrCreate(*CreateDirectoryRecursively(*OpenTempDirectory(), folder_), name);
}

void RawStreamCache::Remove(const String& name) {
    if (!Caches(name)) return;
    RemoveOldCopy(name);
    RemoveIfThere(*OpenFolder(), name);
}

void RawStreamCache::Rename(const String& from, const String& to) {
    if (!Caches(from) || !Caches(to)) {
        // One of the two names can't have a copy, so neither keeps one; Remove passes over the
        // name that isn't cached.
        Remove(from);
        return Remove(to);
    }
    RemoveOldCopy(from);
    const auto folder = OpenFolder();
    // The target's copy goes even if the source has none, as it shows the stream that was just
    // replaced.
    RemoveIfThere(*folder, to);
    if (!DoesFileExist(*folder, from)) return;
    folder->Rename(from, to);
    if (folder->HasError()) Common::TraceErrorAtLevel1(folder->TakeError());
}

bool RawStreamCache::IsDumpEnabled() {
    const std::lock_guard lock(mutex_);
    // Read once for each object: a later change of the config file is noticed by the next cache. A
    // missing or unreadable file counts as no.
    if (is_dump_enabled_) return *is_dump_enabled_;
    const auto folder = OpenFolder();
    Common::ri_dir& readable = *folder;
    const auto settings = readable.OpenI(u"archive_cache.config", Common::kShared);
    std::unique_ptr<Common::xml_tag> root;
    uint32_t line, column;
    is_dump_enabled_ = settings && LoadXml(root, *settings, line, column) && root &&
                       root->FindChild("enable-dump");
    return *is_dump_enabled_;
}

void RawStreamCache::Dump(const String& name, const String& prefix) {
    if (!Caches(name) || !IsDumpEnabled()) return;
    // Shared by all caches of the process, since two of them may use the same folder and counter.
    static std::mutex one_at_a_time;
    const std::lock_guard lock(one_at_a_time);

    const auto folder = OpenFolder();
    const auto counter_file = OpenOrCreate(*folder, name + u"_counter.dat");
    uint32_t counter = 0;
    size_t size = 0;
    counter_file->Read(&counter, sizeof(counter), size);
    // A new counter file is empty; the counter then stays 0, and what the short read left as an
    // error must not spoil the write below.
    counter_file->SetError({});

    // Ten digits for the largest u32 and the final zero. A counter of 12 gives "012", and 13 is
    // saved.
    char number[11];
    std::snprintf(number, sizeof(number), "%03u", counter++);
    const auto source = OpenOrCreate(*folder, name);
    const auto copy =
        OpenOrCreate(*folder, Common::Utf16FromUtf8(number) + u"_" + prefix + u"_" + name);
    copy->Truncate(0);
    // An error waits until the counter is saved, so a failed copy uses up its number too.
    const Common::Error error = Common::SimpleCopyFile(source.get(), copy.get(), 64 << 10);
    Common::CheckedSeek(*counter_file, 0);
    Common::CheckedWrite(*counter_file, &counter, sizeof(counter));
    Common::CheckedFlush(*counter_file);
    Common::ThrowIfError(error);
}

}  // namespace VizOdiziv

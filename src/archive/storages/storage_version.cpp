/*
 * Keeps a layout version as decimal text in a property of the place and parses it back; Read
 * doesn't compare it with Current, so telling whether it is supported stays with the caller.
 */
#include "archive/storages/storage_version.h"

#include "archive/storages/messages.h"
#include "core/common/exception.h"
#include "core/text/number_text.h"

namespace VizOdiziv {

using Common::String;

uint8_t StorageVersion::Read(ArchivePlace& place) const {
    const auto text = place.FindStorageProperty(Storage + u".version");
    if (!text) return Current;
    uint64_t version = 0;
    // Checked before the cast, which would turn 256 into version 0.
    Common::CheckExpression(Common::ParseNumberText(version, *text, 10) && version <= 0xFF,
                            "TextToNumber(value.Get(), versionValue)");
    return static_cast<uint8_t>(version);
}

void StorageVersion::Write(ArchivePlace& place) const {
    place.SetStorageProperty(Storage + u".version", Common::ToUtf16String(Current));
}

Common::Error StorageVersion::MakeUnsupportedError(uint8_t version, Common::Here here) const {
    return Common::Error(Common::RaisedText(Messages::StorageVersionNotSupported, here), Storage,
                         version);
}

}  // namespace VizOdiziv

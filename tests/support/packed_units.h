/*
 * Builds archive units in memory and opens them for reading, with no file on disk. UnitFile packs
 * each piece of data, finishes it as a unit and appends it to one string, where its offset is its
 * address. MetadataUnit puts a single unit there and lays a file and a stream manager over the
 * string.
 */
#pragma once

#include <cstring>

#include "archive/format/units/compress.h"
#include "archive/format/units/input_streams.h"
#include "core/file/memory_file.h"

// A file of an archive whose units are made one by one.
struct UnitFile {
    explicit UnitFile(uint32_t unit_padding) : padding(unit_padding) {}

    // Gives the unit's offset.
    uint64_t Add(ArchiveApi::BlockType type, const std::string& data,
                 ArchiveApi::CompressionType compression = ArchiveApi::COMPRESSION_ZLIB,
                 uint16_t version = 0x205) {
        // The unit's content is a 4-byte length followed by the data: "abc" makes 7 bytes, the
        // first four holding 3.
        const uint32_t length = data.size();
        std::vector<uint8_t> content(sizeof length + data.size()), buffer;
        std::memcpy(content.data(), &length, sizeof length);
        std::copy(data.begin(), data.end(), content.begin() + sizeof length);
        size_t size = content.size();
        if (compression == ArchiveApi::COMPRESSION_ZLIB) {
            size = ArchiveApi::UnitCompressor().Pack(3, content, buffer);
        } else {
            // The content goes behind kHeaderRoom spare bytes, while size still counts the content
            // alone.
            buffer.resize(ArchiveApi::kHeaderRoom);
            buffer.insert(buffer.end(), content.begin(), content.end());
        }
        const auto unit = ArchiveApi::FinishUnit(buffer, size, type, compression, padding, version);
        // Taken before the append, so the first unit is at 0 and the second where the first one
        // ends.
        const uint64_t offset = bytes.size();
        bytes.append(unit.begin(), unit.end());
        return offset;
    }

    uint32_t padding;
    std::string bytes;
};

// A word of a stream's piece and the piece.
inline std::string MakePiece(const std::string& data) {
    const uint32_t word =
        ArchiveApi::PackSizeAndType(ArchiveApi::BLOCK_TYPE_MIDDLE, 0, data.size());
    return std::string(reinterpret_cast<const char*>(&word), sizeof word) + data;
}

// One unit of metadata, to be read.
struct MetadataUnit {
    explicit MetadataUnit(const std::string& data)
        : units(128), offset(units.Add(ArchiveApi::BLOCK_TYPE_METADATA, data)) {}
    ArchiveApi::InputStream GetStream() {
        return {manager, {offset, 0}, manager.GetUnpackedSize(offset)};
    }

    // The order of these members matters. The offset comes from adding the unit, and the file
    // takes the address and size of the bytes, so units must be filled before either. Don't add
    // units afterwards: the string may move, and the file was given the old size.
    UnitFile units;
    uint64_t offset;
    Common::buf_ifile file{units.bytes.data(), units.bytes.size()};
    ArchiveApi::InputStreamManager manager{file, true, 1 << 20};
};

#include "archive/format/units/output_stream_manager.h"

#include "archive/format/messages.h"

namespace ArchiveApi {

using Common::Error;

OutputStreamManager::OutputStreamManager(Common::o_file& file, uint64_t offset,
                                         uint32_t compression_level, uint16_t version,
                                         uint32_t usual_padding)
    : file_(file),
      compression_level_(compression_level),
      writer_(file, offset, GetPaddingSize(file, usual_padding), version) {}

std::unique_ptr<OutputStream> OutputStreamManager::CreateStream(uint32_t data_type,
                                                                bool gather_small) {
    return std::make_unique<OutputStream>(*this, data_type, gather_small);
}

std::unique_ptr<RandomOutputStream> OutputStreamManager::CreateRandomStream(BlockType type,
                                                                            bool uncompressed) {
    if (!IsMetadataBlock(type)) throw Error(Messages::LibraryInternalError);
    return std::make_unique<RandomOutputStream>(*this, type, uncompressed ? 0 : compression_level_);
}

Error OutputStreamManager::Flush(bool flush_file) {
    const Error error = FinishGatherUnit();
    return error ? error : writer_.Flush(flush_file);
}

UnitInfoIterator OutputStreamManager::TakeUnitInfo() {
    created_units_ = 0;
    return UnitInfoIterator(writer_.TakeUnitInfo());
}

// ---- For the streams

std::shared_ptr<OutputCompressionUnit> OutputStreamManager::CreateUnit(BlockType type,
                                                                       uint32_t compression_level,
                                                                       uint32_t data_type) {
    if (type != BLOCK_TYPE_METADATA) ++created_units_;
    return std::make_shared<OutputCompressionUnit>(type, compression_level, data_type,
                                                   writer_.GetPool().TakeBuffer());
}

Error OutputStreamManager::InsertUnitToQueue(std::shared_ptr<OutputCompressionUnit> unit) {
    const BlockType type = unit->GetType();
    const bool must_continue = last_type_ == BLOCK_TYPE_FIRST || last_type_ == BLOCK_TYPE_MIDDLE;
    const bool continues = type == BLOCK_TYPE_MIDDLE || type == BLOCK_TYPE_LAST;
    if (must_continue != continues) throw Error(Messages::LibraryInternalError);
    const Error error = writer_.Write(std::move(unit));
    if (!error) {
        ++unit_count_;
        last_type_ = type;
    }
    return error;
}

Error OutputStreamManager::GatherSmallUnit(OutputCompressionUnit& unit) {
    constexpr uint32_t kGatherLimit = 1'818'437;  // one more small stream still fits
    if (!gather_unit_)
        gather_unit_ = CreateUnit(BLOCK_TYPE_GATHERED, compression_level_, TYPE_DATA_NON_RESIDENT);
    unit.MoveTo(gather_unit_);
    writer_.GetPool().ReturnBuffer(unit.TakeBuffer());
    return gather_unit_->GetSize() < kGatherLimit ? Error() : FinishGatherUnit();
}

Error OutputStreamManager::FinishGatherUnit() {
    if (!gather_unit_) return {};
    const Error error = InsertUnitToQueue(gather_unit_);
    if (!error) gather_unit_.reset();
    return error;
}

// ---- Unit records

void WriteUnitInfoRecords(OutputStreamManager& metadata, uint16_t tag, UnitsIterator& units) {
    constexpr size_t kMostUnits = 0x1FFFF;  // of one record
    while (units.IsValid()) {
        std::vector<CommonUnitInfo> records;
        for (; units.IsValid() && records.size() < kMostUnits; units.Next())
            records.push_back(units.GetCurrent());

        const auto stream = metadata.CreateRandomStream(BLOCK_TYPE_METADATA, false);
        const uint32_t size = records.size() * sizeof(CommonUnitInfo);
        stream->WriteValue(tag);
        stream->WriteValue<uint32_t>(2 * sizeof(uint64_t) + sizeof size + size);
        stream->WriteValue(records.front().unit_offset);
        stream->WriteValue(records.back().unit_offset);
        stream->WriteValue(size);
        stream->Write(records.data(), size);
        stream->Flush();
        const Error error = metadata.Flush(true);
        if (error) throw Error(Messages::ArchiveWriteError).AddReason(error);
    }
}

}  // namespace ArchiveApi

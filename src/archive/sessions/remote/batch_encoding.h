#pragma once

#include "archive/sessions/write_batch.h"
#include "serialization/flat_record.h"

namespace VizOdiziv {

// What remote calls carry of writing. Throws BufferMissing for a blob without data.
void WriteFields(Serialization::FlatSerializer& to, const WriteOperationsBatch& batch);

// Checks nothing: whoever carries out a batch does.
void ReadFields(Serialization::FlatDeserializer& from, WriteOperationsBatch& batch);

}  // namespace VizOdiziv

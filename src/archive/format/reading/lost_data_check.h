#pragma once

#include "archive/format/reading/input_item.h"
#include "archive/format/reading/input_session.h"

namespace ArchiveApi {

// A backup that was killed may leave items whose data did not reach the file. This invalidates them
// and cuts their attributes, in the archive's bookkeeping; the files stay as they are.
class CheckLastSessionOperation {
public:
    // With `use_data`, the data is read to find out where it ends.
    CheckLastSessionOperation(InputArchive& archive, const InputSession& last, InputSession& total,
                              bool use_data);
    void Execute();

private:
    template <class Function>
    void ForEachItem(Function function);
    bool IsDataInside(InputItem& item) const;
    void TrimItem(InputItem& item);

    InputArchive& archive_;
    const InputSession& last_;
    InputSession& total_;
    InputStreamManager* const data_;
    const bool use_data_;
    uint64_t data_size_;  // up to here the data can be used
};

}  // namespace ArchiveApi

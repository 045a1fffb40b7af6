/*
 * Checks that a whole file is gathered from reads of whatever length, decoded from UTF-8 and put
 * in place of the old text. An error is returned together with the text that came before it.
 */
#include "core/file/read_all_text.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace Common {
namespace {

// Gives at most `step` bytes a read; at its end it may fail.
class ShortReads : public i_file {
public:
    ShortReads(std::string data, size_t step, Error end = {})
        : data_(std::move(data)), step_(step), end_(std::move(end)) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        // Each read removes what it gave, so a count of 0 means the end. The default error is
        // empty and leaves the file ok.
        count = data_.copy(static_cast<char*>(buffer), std::min(size, step_));
        data_.erase(0, count);
        if (count == 0) SetError(end_);
    }

private:
    std::string data_;
    const size_t step_;
    const Error end_;
};

TEST(ReadAllText, ReadsToTheEndHoweverLittleARead) {
    const std::string accented = "\xC3\xA9";
    // 4095 letters put the two bytes of the accented one on both sides of a border: a read of 4096
    // bytes ends between them.
    for (const size_t size : {0, 1, 4095, 4096, 10000}) {
        for (const size_t step : {1000, 4096}) {
            ShortReads file(std::string(size, 'x') + accented, step);
            String text = u"old";
            EXPECT_FALSE(ReadAllText(file, text));
            EXPECT_EQ(text, String(size, u'x') + u"\u00E9") << size << " by " << step;
        }
    }
}

TEST(ReadAllText, GivesTheErrorAndWhatCameBeforeIt) {
    ShortReads file("abc", 2, Error(Messages::CannotReadFile));
    String text;
    EXPECT_EQ(ReadAllText(file, text).GetCode(), 0x40001u);
    EXPECT_EQ(text, u"abc");

    // An error that the file already has is returned at once and the text stays as it was. The
    // file is ok afterwards, so the call has taken the error out.
    file.SetError(Error(Messages::FileCorrupted));
    EXPECT_EQ(ReadAllText(file, text).GetCode(), 0x4000Du);
    EXPECT_EQ(text, u"abc");
    EXPECT_TRUE(file.IsOk());
}

}  // namespace
}  // namespace Common

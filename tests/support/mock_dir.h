#pragma once

#include <gmock/gmock.h>

#include "core/file/dir.h"

// A directory that does what a test says. By itself it has nothing, and no error either.
class MockDir : public Common::i_dir {
public:
    using String = Common::String;
    using file_identifier = Common::file_identifier;

    MOCK_METHOD(std::unique_ptr<Common::i_file>, OpenI, (const String&, uint8_t), (override));
    MOCK_METHOD(std::unique_ptr<Common::i_file>, OpenI, (iterator&, uint8_t), (override));
    MOCK_METHOD(std::unique_ptr<Common::i_file>, OpenI, (const file_identifier&, uint8_t),
                (override));
    MOCK_METHOD(std::unique_ptr<i_dir>, OpenDir, (const String&), (override));
    MOCK_METHOD(std::unique_ptr<i_dir>, OpenDir, (iterator&), (override));
    MOCK_METHOD(std::unique_ptr<i_dir>, OpenDir, (const file_identifier&), (override));
    MOCK_METHOD(std::unique_ptr<i_dir>, OpenDirOfFile, (String&), (override));
    // Without an action set by the test, gmock answers with a default value: a null pointer here,
    // 0 from CompareIdentifiers for whatever pair it gets.
    MOCK_METHOD(std::unique_ptr<iterator>, GetIterator, (), (override));
    MOCK_METHOD(std::unique_ptr<iterator>, GetIterator, (const String&), (override));
    MOCK_METHOD(std::unique_ptr<iterator>, GetIterator, (const file_identifier&), (override));
    MOCK_METHOD(std::unique_ptr<iterator>, GetSelfIterator, (), (override));
    MOCK_METHOD(Relation, CompareDir, (i_dir&), (override));
    MOCK_METHOD(int, CompareIdentifiers, (const file_identifier&, const file_identifier&),
                (override));
};

// One that can't look for its entries: a file beneath ends too early.
class CutDir : public MockDir {
public:
    // Only the overload with a path fails by itself. The other two remain mock methods and give
    // null without setting an error.
    std::unique_ptr<iterator> GetIterator(const String&) override {
        // The end of file is attached as a reason beneath 0x40001, so the outer code alone doesn't
        // tell of it.
        SetError(Common::Error(0x40001).AddReason(Common::Error(kEndOfFile)));
        return nullptr;
    }
    String GetDirPath() override { return u"/"; }

private:
    static constexpr uint32_t kEndOfFile = 0x40002;
};

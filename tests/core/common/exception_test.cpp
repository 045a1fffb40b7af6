#include "core/common/exception.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <stdexcept>
#include <thread>
#include <vector>

namespace Common {
namespace {

Error MakeChain(const std::vector<uint32_t>& codes) {
    Error chain;
    for (auto code = codes.rbegin(); code != codes.rend(); ++code)
        chain = Error(*code).AddReason(chain);
    return chain;
}

std::vector<uint32_t> GetCodes(Error error) {
    std::vector<uint32_t> codes;
    for (; error; error = error.GetReason()) codes.push_back(error.GetCode());
    return codes;
}

template <class Exception>
Error Convert(Error (*convert)(const Error&), const Exception& exception, const Error& outer = {}) {
    try {
        throw exception;
    } catch (...) {
        return convert(outer);
    }
}

TEST(Exception, AppendsOneChainToAnother) {
    const Error first = MakeChain({1, 2}), second = MakeChain({3, 4});
    EXPECT_EQ(GetCodes(AppendErrorChain(first, second)), (std::vector<uint32_t>{1, 2, 3, 4}));
    EXPECT_EQ(GetCodes(AppendErrorChain(first, {})), GetCodes(first));
    EXPECT_EQ(GetCodes(AppendErrorChain({}, second)), GetCodes(second));
    EXPECT_EQ(GetCodes(first), (std::vector<uint32_t>{1, 2})) << "unchanged";
}

TEST(Exception, BecomesTheInnermostReason) {
    const Error outer = MakeChain({1, 2});
    for (const auto convert : {ConvertCurrentExceptionToError, ConvertAnyExceptionToError}) {
        EXPECT_EQ(GetCodes(Convert(convert, Error(3), outer)), (std::vector<uint32_t>{1, 2, 3}));
        EXPECT_EQ(GetCodes(Convert(convert, std::bad_alloc())), (std::vector<uint32_t>{0xFFF2}));
    }
    const std::runtime_error foreign("\xC3\xA9");
    EXPECT_THROW(Convert(ConvertCurrentExceptionToError, foreign), std::runtime_error);
    EXPECT_EQ(Convert(ConvertAnyExceptionToError, foreign).GetMessage(), u"\u00E9");
    EXPECT_EQ(GetCodes(Convert(ConvertAnyExceptionToError, 5, outer)).size(), 3u);
}

TEST(Exception, LetsTheCancellationOfAThreadContinue) {
    std::thread thread([] {
        try {
            pthread_cancel(pthread_self());
            pthread_testcancel();
        } catch (...) {
            ConvertAnyExceptionToError();
        }
    });
    thread.join();
}

TEST(Exception, NamesAFailedExpressionAndItsPlace) {
    CheckExpression(true, "size");
    const uint32_t line = __LINE__ + 2;
    try {
        CheckExpression(false, "size");
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.GetCode(), 0x15D001Fu);
        EXPECT_STREQ(error.GetAnsiParameter("Expression"), "size");
        EXPECT_EQ(error.GetLocation().line, line);
    }
    EXPECT_THROW(ThrowIfError(Error(1)), Error);
    EXPECT_NO_THROW(ThrowIfError({}));
}

}  // namespace
}  // namespace Common

/*
 * Tests a base class that lets an operation end once, by commit or by rollback. Writer exposes the
 * protected steps and logs each call of Finalize, so the log shows how often and in which way it
 * ended. Whatever comes first decides: later commits and writes throw, and later rollbacks do
 * nothing.
 */
#include "io/transactable.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

constexpr uint32_t kObjectInvalid = 0x15D0015;

class Writer : Transactable {
public:
    explicit Writer(
        std::string& log, std::function<void()> finalize = [] {})
        : log_(log), finalize_(std::move(finalize)) {}
    // Has to be called here, since in the destructor of the base the override of Finalize below
    // could no longer be reached.
    ~Writer() override { Rollback(); }

    void Write() { EnsureActive(); }
    void Close() { Commit(); }
    void Abandon() { Rollback(); }

private:
    void Finalize(bool commit) override {
        // Logged before `finalize_` runs, so an attempt that throws is in the log too.
        log_ += commit ? "commit " : "rollback ";
        finalize_();
    }

    std::string& log_;
    const std::function<void()> finalize_;
};

TEST(Transactable, EndsOnceByWhatComesFirst) {
    std::string log;
    {
        Writer writer(log);
        writer.Write();
        writer.Close();
        EXPECT_EQ(ThrownError([&] { writer.Close(); }).GetCode(), kObjectInvalid);
        const auto error = ThrownError([&] { writer.Write(); });
        EXPECT_EQ(error.GetCode(), kObjectInvalid);
        // The error names the method that called EnsureActive, not EnsureActive itself.
        EXPECT_STREQ(error.GetLocation().function, "Write");
    }
    EXPECT_EQ(log, "commit ");

    log.clear();
    {
        Writer writer(log);
        writer.Abandon();
        writer.Abandon();
        EXPECT_EQ(ThrownError([&] { writer.Close(); }).GetCode(), kObjectInvalid);
    }
    EXPECT_EQ(log, "rollback ");

    log.clear();
    { Writer writer(log); }
    EXPECT_EQ(log, "rollback ");
}

TEST(Transactable, IsNotRolledBackAfterAFailedCommit) {
    std::string log;
    {
        Writer writer(log, [] { throw Common::Error(7); });
        EXPECT_EQ(ThrownError([&] { writer.Close(); }).GetCode(), 7u);
        // The commit that threw has still ended the writer, so its destructor adds no "rollback".
        EXPECT_EQ(ThrownError([&] { writer.Write(); }).GetCode(), kObjectInvalid);
    }
    EXPECT_EQ(log, "commit ");
}

TEST(Transactable, LetsNothingOutOfADestructor) {
    std::string log;
    {
        // A destructor is noexcept by default, so an exception that left it would end the whole
        // test program. Rollback has to swallow this one.
        Writer writer(log, [] { throw std::runtime_error("cannot roll back"); });
    }
    EXPECT_EQ(log, "rollback ");
}

}  // namespace
}  // namespace VizOdiziv

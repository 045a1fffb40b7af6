#include "hostdeck/server/rest.h"

#include <gtest/gtest.h>

#include "agent/tracer.h"

namespace VizOdiziv::Hostdeck {
namespace {

class ErrorLog final : public Logging::Tracer {
public:
    ErrorLog() { Logging_SetTracer(this); }
    ~ErrorLog() override { Logging_SetTracer(nullptr); }

    void WriteError(void*, int32_t, const Common::Error& error) override {
        last = error.GetMessage();
    }

    Common::String last;
};

TEST(RestResponse, HidesSecretsInWhatTheServerSays) {
    const std::string long_text(2000, 'x');
    const std::string said = "\"No room at smb://me:s3cret@nas/a " + long_text + '"';
    const Common::String shown =
        u"No room at smb://<hidden>@nas/a " + Common::Utf16FromUtf8(long_text);
    ErrorLog log;
    for (const std::string& body : {
             R"({"reason": "spaceQuotaReached", "cause": )" + said + '}',
             R"({"error": )" + said + '}',
             R"({"error": {"code": 1002, "message": )" + said + "}}",
         }) {
        const RestResponse response(1, "path", {.headers = {}, .body = body, .status = 403});
        EXPECT_EQ(response.GetResult().Message, shown) << body;
        EXPECT_EQ(log.last, shown) << body;
    }
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck

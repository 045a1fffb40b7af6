#include "network/tls/ssl_utils.h"

#include <openssl/err.h>

#include "core/common/tracing.h"

namespace Network {
namespace {

constexpr uint32_t kOpenSslError = 0x30411;

}  // namespace

Common::Error RaiseSslError(Common::Error base, Common::Here here) {
    const char *file, *data;
    int line, flags;
    while (const unsigned long code = ERR_get_error_all(&file, &line, nullptr, &data, &flags)) {
        char text[256];
        ERR_error_string_n(code, text, sizeof(text));
        const char* reason = ERR_reason_error_string(code);
        Common::Error error({kOpenSslError, here}, reason ? reason : text);
        error.With("SSLErrorCode", code)
            .With("ErrorString", std::string(text))
            .With("File", std::string(file))
            .With("Line", line)
            .With("Data", std::string(flags & ERR_TXT_STRING ? data : ""));
        base = error.AddReason(std::move(base));
    }
    if (base) Common::TraceCommonError(1, base);
    return base;
}

}  // namespace Network

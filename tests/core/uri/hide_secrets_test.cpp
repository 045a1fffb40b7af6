#include "core/uri/hide_secrets.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(HideSecretsInUris, HidesWhoLogsOn) {
    const struct {
        std::string text, shown;
    } cases[] = {
        {"sftp://anna:secret@nas/a", "sftp://<hidden>@nas/a"},
        {"sftp://anna@nas", "sftp://<hidden>@nas"},
        {"sftp://anna:se@cret@nas", "sftp://<hidden>@nas"},
        {"smb://anna:my #1 \"secret\"@nas/a b", "smb://<hidden>@nas/a b"},
        {"sftp:\\\\anna:secret@nas\\a@b", "sftp:\\\\<hidden>@nas\\a@b"},
        {"smb://CORP\\anna:secret@nas/b", "smb://<hidden>@nas/b"},
        {"from ftp://a:b@c to \"smb://d:e@f\"", "from ftp://<hidden>@c to \"smb://<hidden>@f\""},
        {"smb://nas/mail:a@b", "smb://nas/mail:a@b"},
        {"/backups/a@b", "/backups/a@b"},
        {"https://nas is full. Ask a@b", "https://nas is full. Ask a@b"},
        {"https://nas: full\na@b", "https://nas: full\na@b"},
        {std::string(2000, 'x'), std::string(1024, 'x')},
    };
    for (const auto& [text, shown] : cases) EXPECT_EQ(HideSecretsInUris(text), shown);
}

}  // namespace
}  // namespace Common

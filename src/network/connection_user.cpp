#include "network/connection_user.h"

#include "core/common/exception.h"

namespace Connectivity {
namespace {

class UserInfoExt final : public Core::UserInfo {
public:
    UserInfoExt(Security::Token user, bool is_elevated, bool is_administrator)
        : user_(std::move(user)), is_elevated_(is_elevated), is_administrator_(is_administrator) {}

    Common::Error GetTokenString1(Common::String& text) const override {
        return text = user_.GetFirstText(), Common::Error();
    }
    Common::Error GetTokenString2(Common::String& text) const override {
        return text = user_.GetSecondText(), Common::Error();
    }
    Common::Error GetTokenFlag1(bool& flag) const override {
        return flag = user_.TestFlagBit1(), Common::Error();
    }
    Common::Error IsAdministrator(bool& answer) const override {
        return answer = is_elevated_ || user_.TestFlagBit3(), Common::Error();
    }
    Common::Error GetAdministratorFlag(bool& flag) const override {
        return flag = is_administrator_, Common::Error();
    }
    Common::Error GetTokenFlag5(bool& flag) const override {
        return flag = is_elevated_ || user_.TestFlagBit5(), Common::Error();
    }
    Common::Error CheckGroupMembership(const Common::String& group, bool& answer) const override {
        return Common::CatchError([&] { answer = user_.IsMemberOf(group); });
    }
    Common::Error CopyToken(void*& token) const override {
        return token = user_.GetHandle().detach(), Common::Error();
    }
    std::shared_ptr<UserInfo> Clone() const override {
        return std::make_shared<UserInfoExt>(*this);
    }

private:
    const Security::Token user_;
    const bool is_elevated_;
    const bool is_administrator_;
};

}  // namespace

std::shared_ptr<Core::UserInfo> CreateUserInfo(Security::Token user, bool is_elevated,
                                               bool is_administrator) {
    return std::make_shared<UserInfoExt>(std::move(user), is_elevated, is_administrator);
}

}  // namespace Connectivity

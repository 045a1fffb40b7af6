#include "network/browsing/computer_browser.h"

#include <algorithm>

#include "network/browsing/computer_discovery.h"
#include "network/browsing/resolve_host.h"

namespace Network {
namespace {

using Common::EntryType;
using Common::Error;
using Common::file_identifier;
using Common::i_dir;
using Common::String;

constexpr EntryType kBrowserType{139}, kComputerType{141};

std::nullptr_t Refuse(Common::file_object& object, const Common::RaisedText& text) {
    object.SetError(Error(text));
    return nullptr;
}

// An entry without data.
class BrowserIterator : public i_dir::iterator {
public:
    BrowserIterator(EntryType type, uint32_t state) : type_(type), state_(state) {}

    const String& GetName() override { return name_; }
    uint64_t GetEntrySize() override { return 0; }
    EntryType GetType() override { return type_; }
    uint32_t GetAuxState() override { return state_; }

protected:
    String name_;

private:
    const EntryType type_;
    const uint32_t state_;
};

// The root as an entry: of no directory, so it has no identity.
class RootSelfIterator final : public BrowserIterator {
public:
    RootSelfIterator() : BrowserIterator(kBrowserType, 2) {}

    void Next() override { SetNotSupported(); }
    std::unique_ptr<file_identifier> GetIdentifier() override {
        SetNotSupported();
        return nullptr;
    }
};

// The entries of a computer: there are none.
class NullIterator final : public BrowserIterator {
public:
    NullIterator() : BrowserIterator(EntryType::File, 1) { NullIterator::Next(); }

    void Next() override { SetError(Error(Messages::EndOfFile)); }
    std::unique_ptr<file_identifier> GetIdentifier() override { return nullptr; }
};

class ComputerSelfIterator : public BrowserIterator {
public:
    explicit ComputerSelfIterator(std::unique_ptr<ComputerIdentifier> computer)
        : BrowserIterator(kComputerType, 0) {
        StandOn(std::move(computer));
    }

    void Next() override { SetNotSupported(); }
    std::unique_ptr<file_identifier> GetIdentifier() override {
        if (computer_) return computer_->Clone();
        SetError(Error(Messages::EndOfFile));
        return nullptr;
    }

protected:
    void StandOn(std::unique_ptr<ComputerIdentifier> computer) {
        computer_ = std::move(computer);
        name_ = computer_ ? computer_->GetEntry()->Name : String();
        if (!computer_) SetError(Error(Messages::EndOfFile));
    }

    std::unique_ptr<ComputerIdentifier> computer_;
};

// All computers that have an address.
class ComputerIterator final : public ComputerSelfIterator {
public:
    explicit ComputerIterator(std::shared_ptr<ComputerDiscovery> discovery)
        : ComputerSelfIterator(FindNext(*discovery, nullptr)), discovery_(std::move(discovery)) {}

    void Next() override {
        if (HasError()) return;
        StandOn(computer_ ? FindNext(*discovery_, computer_->GetEntry().get()) : nullptr);
    }

private:
    static std::unique_ptr<ComputerIdentifier> FindNext(const ComputerDiscovery& discovery,
                                                        const ComputerEntry* previous) {
        auto next = discovery.FindAvailable(previous);
        return next ? std::make_unique<ComputerIdentifier>(std::move(next)) : nullptr;
    }

    const std::shared_ptr<ComputerDiscovery> discovery_;
};

// The directory of one computer.
class ComputerSubdir final : public ComputerBrowser {
public:
    ComputerSubdir(std::shared_ptr<ComputerDiscovery> discovery, const ComputerIdentifier& computer)
        : ComputerBrowser(std::move(discovery)), computer_(computer) {}

    std::unique_ptr<i_dir> OpenDir(const String& name) override {
        if (name == u"..") return ComputerBrowser::OpenDir(u".");
        if (name != u".") return ComputerBrowser::OpenDir(name);
        SetError({});
        return std::make_unique<ComputerSubdir>(discovery_, computer_);
    }
    using ComputerBrowser::OpenDir;
    std::unique_ptr<i_dir> OpenDirOfFile(String&) override { return OpenDir(u"."); }

    std::unique_ptr<iterator> GetIterator() override {
        SetError({});
        return std::make_unique<NullIterator>();
    }
    using ComputerBrowser::GetIterator;
    std::unique_ptr<iterator> GetSelfIterator() override { return GetIterator(computer_); }

    String GetDirPath() override { return computer_.GetEntry()->Name; }

    Relation CompareDir(i_dir& other) override {
        const auto* const subdir = dynamic_cast<const ComputerSubdir*>(&other);
        const bool is_same = subdir && subdir->computer_.GetEntry() == computer_.GetEntry();
        return is_same ? Relation::Same : Relation::Unrelated;
    }

    void IOCTL(Common::IoctlRequest& request) override {
        if (request.tag != Common::IoctlRequest("SPWD").tag) return ComputerBrowser::IOCTL(request);
        const auto& logon = static_cast<const LogonIoctlRequest&>(request);
        ComputerEntry& computer = *computer_.GetEntry();
        const std::lock_guard lock(computer.Mutex);
        computer.UserName = logon.UserName ? *logon.UserName : String();
        computer.Password = logon.Password ? *logon.Password : String();
        SetError({});
    }

private:
    const ComputerIdentifier computer_;
};

// What a listener gets: asks for his next notice, but can't change who he is.
class ComputerBrowserForNotification final : public ComputerBrowser {
public:
    ComputerBrowserForNotification(std::shared_ptr<ComputerDiscovery> discovery,
                                   std::shared_ptr<ChangeListener> listener)
        : ComputerBrowser(std::move(discovery), std::move(listener)) {}

    void EnableNotification(std::shared_ptr<Common::NotificationSink>) override {}
};

}  // namespace

ComputerBrowser::ComputerBrowser(const ComputerBrowserConfig& config)
    : ComputerBrowser(std::make_shared<ComputerDiscovery>(config)) {}

ComputerBrowser::ComputerBrowser(std::shared_ptr<ComputerDiscovery> discovery,
                                 std::shared_ptr<ChangeListener> listener)
    : discovery_(std::move(discovery)),
      listener_(listener ? std::move(listener) : std::make_shared<ChangeListener>()) {}

ComputerBrowser::~ComputerBrowser() = default;

std::unique_ptr<ComputerIdentifier> ComputerBrowser::FindComputer(const SocketAddress& address) {
    return discovery_->QueryComputer(address);
}

// ---- Opening: there are no files, and only computers are directories ----

std::unique_ptr<Common::i_file> ComputerBrowser::OpenI(const String&, uint8_t) {
    return Refuse(*this, Messages::NotSupported);
}

std::unique_ptr<Common::i_file> ComputerBrowser::OpenI(iterator&, uint8_t) {
    return Refuse(*this, Messages::NotSupported);
}

std::unique_ptr<Common::i_file> ComputerBrowser::OpenI(const file_identifier&, uint8_t) {
    return Refuse(*this, Messages::NotSupported);
}

std::unique_ptr<i_dir> ComputerBrowser::OpenDir(const String& name) {
    if (name != u".") return Refuse(*this, Messages::NotSupported);
    SetError({});
    return std::unique_ptr<i_dir>(new ComputerBrowser(discovery_));
}

std::unique_ptr<i_dir> ComputerBrowser::OpenDir(iterator& entry) {
    const auto identifier = entry.HasError() ? nullptr : entry.GetIdentifier();
    return identifier ? OpenDir(*identifier) : Refuse(*this, Messages::CannotOpenFile);
}

std::unique_ptr<i_dir> ComputerBrowser::OpenDir(const file_identifier& entry) {
    const auto* const computer = dynamic_cast<const ComputerIdentifier*>(&entry);
    if (!computer) return Refuse(*this, Messages::CannotOpenFile);
    SetError({});
    return std::make_unique<ComputerSubdir>(discovery_, *computer);
}

std::unique_ptr<i_dir> ComputerBrowser::OpenDirOfFile(String&) {
    return ComputerBrowser::OpenDir(u".");
}

// ---- Entries ----

std::unique_ptr<i_dir::iterator> ComputerBrowser::GetIterator() {
    SetError({});
    return std::make_unique<ComputerIterator>(discovery_);
}

// By address, too. Asks no computer.
std::unique_ptr<i_dir::iterator> ComputerBrowser::GetIterator(const String& name) {
    const bool is_ascii = std::ranges::all_of(name, [](char16_t unit) { return unit < 0x80; });
    if (is_ascii) {
        for (const SocketAddress& address : ResolveHost(Common::WideToAscii(name.c_str())))
            if (const auto computer = discovery_->FindComputerByAddress(address))
                return GetIterator(*computer);
    }
    return Refuse(*this, Messages::FileNotFound);
}

std::unique_ptr<i_dir::iterator> ComputerBrowser::GetIterator(const file_identifier& entry) {
    const auto* const computer = dynamic_cast<const ComputerIdentifier*>(&entry);
    if (!computer) return Refuse(*this, Messages::FileNotFound);
    SetError({});
    return std::make_unique<ComputerSelfIterator>(std::make_unique<ComputerIdentifier>(*computer));
}

std::unique_ptr<i_dir::iterator> ComputerBrowser::GetSelfIterator() {
    SetError({});
    return std::make_unique<RootSelfIterator>();
}

i_dir::Relation ComputerBrowser::CompareDir(i_dir& other) {
    const auto* const browser = dynamic_cast<const ComputerBrowser*>(&other);
    if (!browser || browser->discovery_ != discovery_) return Relation::Unrelated;
    return dynamic_cast<const ComputerSubdir*>(&other) ? Relation::Inside : Relation::Same;
}

int ComputerBrowser::CompareIdentifiers(const file_identifier& a, const file_identifier& b) {
    return CompareComputers(dynamic_cast<const ComputerIdentifier*>(&a),
                            dynamic_cast<const ComputerIdentifier*>(&b));
}

// ---- Notifications ----

void ComputerBrowser::EnableNotification(std::shared_ptr<Common::NotificationSink> sink) {
    ChangeListener::Callback callback;
    if (sink) {
        // The listener's thread must not keep the discovery while nothing happens.
        callback = [sink, weak_discovery = std::weak_ptr(discovery_)](const auto& listener) {
            auto discovery = weak_discovery.lock();
            if (!discovery) return;
            ComputerBrowserForNotification view(std::move(discovery), listener);
            sink->OnChange(view);
        };
    }
    SetError({});
    try {
        discovery_->GetNotifier().Enable(listener_, std::move(callback));
    } catch (const Error& error) {
        SetError(error);
    }
}

void ComputerBrowser::RearmNotification() { discovery_->GetNotifier().Rearm(listener_); }

}  // namespace Network

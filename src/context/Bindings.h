// How a context reaches the machine that its programs run on.
#pragma once
#include <memory>
#include <string>

#include "mgcore/MgTypes.h"

class ConfigManager;

// Holds one of its references.
using SettingsPtr = std::shared_ptr<ConfigManager>;
SettingsPtr HoldSettings(ConfigManager* settings);  // null for null

// The state of each binding; a context tells its observers of changes.
enum BindingState : uint32_t {
    kCntxtOffline = 0,
    kCntxtLocal = 1,     // on this machine
    kCntxtHostSide = 2,  // on line: programs run on the other machine
    kCntxtTargetSide = 3,
    kCntxtConnecting = 4,
    kCntxtBadState = 5,
};

class QXContextBinding {
public:
    virtual ~QXContextBinding() = default;
    QXContextBinding(const QXContextBinding&) = delete;
    QXContextBinding& operator=(const QXContextBinding&) = delete;

    void SetContext(uint64_t context) { m_context = context; }
    uint64_t GetContext() const { return m_context; }
    uint32_t GetState() const { return m_state; }
    uint32_t SetState(uint32_t state);                              // the old one
    const SettingsPtr& GetTargetCfg() const { return m_settings; }  // of the machine's class; may be null

    static constexpr uint32_t kNoPort = UINT32_MAX;
    virtual uint32_t GetPort() const { return kNoPort; }
    virtual void SetAddress(const std::string&) {}
    virtual std::shared_ptr<QXContextBinding> Clone() const = 0;

    // What projects ask: the machine takes its settings, tells them, and how many differ. 0, or 1 without a connection.
    virtual MgErr ApplySettings() { return kErrNone; }
    virtual MgErr UpdateTargetSettings() { return kErrNone; }
    virtual MgErr DiffTargetSettings(int32_t* count) {
        *count = 0;
        return kErrNone;
    }

protected:
    explicit QXContextBinding(SettingsPtr settings) : m_settings(std::move(settings)) {}

private:
    uint64_t m_context = 0;
    const SettingsPtr m_settings;
    uint32_t m_state = kCntxtOffline;
};

class TargetBinding : public QXContextBinding {
public:
    explicit TargetBinding(SettingsPtr settings) : QXContextBinding(std::move(settings)) {}
    std::shared_ptr<QXContextBinding> Clone() const override { return std::make_shared<TargetBinding>(GetTargetCfg()); }
};

class LocalHostBinding final : public TargetBinding {
public:
    explicit LocalHostBinding(SettingsPtr settings) : TargetBinding(std::move(settings)) { SetState(kCntxtLocal); }
    std::shared_ptr<QXContextBinding> Clone() const override {
        return std::make_shared<LocalHostBinding>(GetTargetCfg());
    }
};

// To a real-time machine on the network.
constexpr uint16_t kRealTimePort = 3079;
class RTPxBinding final : public TargetBinding {
public:
    // Empty texts: those of the application.
    RTPxBinding(uint32_t port, const std::string& serviceName, const std::string& targetName, SettingsPtr settings);
    uint32_t GetPort() const override;
    void SetAddress(const std::string& address) override;
    std::shared_ptr<QXContextBinding> Clone() const override;
    const std::string& GetServiceName() const { return m_serviceName; }
    // The machine has its own settings.
    MgErr ApplySettings() override { return IsOnline(); }
    MgErr UpdateTargetSettings() override { return IsOnline(); }
    MgErr DiffTargetSettings(int32_t* count) override {
        *count = 0;
        return IsOnline();
    }

private:
    MgErr IsOnline() const { return GetState() == kCntxtHostSide ? kErrNone : kErrBadArg; }
    uint32_t m_port;
    std::string m_serviceName, m_targetName;
};

// "host:port", with blanks in front of a port that has two digits at least. Other texts are a host as a whole.
struct HostAndPort {
    std::string host;
    uint16_t port;
};
HostAndPort ParseHostAndPort(const std::string& text);

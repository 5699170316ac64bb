// Bindings: the connections of contexts to the machines on which their programs run.
#pragma once
#include <memory>
#include <string>

#include "mgcore/MgTypes.h"

class ConfigManager;

// Holds one counted reference.
using SettingsPtr = std::shared_ptr<ConfigManager>;
SettingsPtr HoldSettings(ConfigManager* settings);  // null for null

// The states of a binding. A context notifies its observers of changes.
enum BindingState : uint32_t {
    kCntxtOffline = 0,
    kCntxtLocal = 1,     // programs run on this machine
    kCntxtHostSide = 2,  // connected: programs run on the other machine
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
    uint32_t SetState(uint32_t state);                              // answers the previous state
    const SettingsPtr& GetTargetCfg() const { return m_settings; }  // the settings of the machine's class; may be null

    static constexpr uint32_t kNoPort = UINT32_MAX;
    virtual uint32_t GetPort() const { return kNoPort; }
    virtual void SetAddress(const std::string&) {}
    virtual std::shared_ptr<QXContextBinding> Clone() const = 0;

    // Requests of projects: apply the settings to the machine, read them from it, count the differences. 0, or
    // kErrBadArg without a connection.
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

// The port of real-time machines on the network.
constexpr uint16_t kRealTimePort = 3079;
class RTPxBinding final : public TargetBinding {
public:
    // Empty texts: those of the application.
    RTPxBinding(uint32_t port, const std::string& serviceName, const std::string& targetName, SettingsPtr settings);
    uint32_t GetPort() const override;
    void SetAddress(const std::string& address) override;
    std::shared_ptr<QXContextBinding> Clone() const override;
    const std::string& GetServiceName() const { return m_serviceName; }
    // Nothing to send, since the machine has its own settings.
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

// A text of the form "host:port", where blanks may precede a port of two or more digits. Other texts are the host
// alone.
struct HostAndPort {
    std::string host;
    uint16_t port;
};
HostAndPort ParseHostAndPort(const std::string& text);

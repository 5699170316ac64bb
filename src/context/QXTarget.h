// Targets: the machines on which the programs of contexts run, which are this one or others. Each belongs to a class of
// machines, which has libraries and settings for them. For the UI thread.
#pragma once
#include "context/ExecutionTarget.h"
#include "context/Symbols.h"
#include "context/TargetClass.h"
#include "context/TargetPlatform.h"
#include "mgcore/QXGuid.h"

class TargetExecBehavior;
class VirtualInstrument;

// The kinds of targets that can be made; others are refused.
enum TargetCreationKind : uint32_t {
    kMakeLocalDesktop = 0,
    kMakeRealTime = 1,
    kMakeRemotePanels = 6,
    kMakeRealTimeHostSide = 10,
};
const char* GetTargetKindName(uint32_t creationKind);

struct TargetOrigin {
    std::string name;      // for machines on the network, also the address
    SettingsPtr settings;  // may be null
    QXGuidType id{};
};

class QXTarget : public ExecutionTarget {
public:
    virtual ~QXTarget();
    QXTarget(const QXTarget&) = delete;
    QXTarget& operator=(const QXTarget&) = delete;

    // Makes a target, and the binding for its contexts. Registers the class of machines first, with its folder if that
    // is given. Throws: kErrNoTargetClass without a class, kErrNotSupported for an unsupported kind, kErrBadArg for
    // remote panels without an address.
    static std::shared_ptr<QXTarget> CreateQXTarget(const std::string& className, uint32_t creationKind,
                                                    const TargetOrigin& origin, const PathRef& folder,
                                                    std::shared_ptr<QXContextBinding>* binding);

    const std::string& GetName() const { return m_name; }
    virtual void SetName(const std::string& name) {
        if (!name.empty()) m_name = name;
    }
    const std::string& GetClassName() const { return m_className; }
    const QXGuidType& GetID() const { return m_id; }
    TargetClassPtr GetClassConfiguration() const { return GetTargetClassConfiguration(m_className); }  // may be null
    PathRef GetTargetDirPath() const;
    const SettingsPtr& GetSettings() const { return m_settings; }
    // kErrNoSetting: there is no such setting.
    MgErr GetConfigString(const std::string& name, std::string* value) const;
    MgErr SetConfigString(const std::string& name, const std::string& value, bool memoryOnly) const;
    bool HasSameClass(const QXTarget& other) const { return !m_className.empty() && m_className == other.m_className; }
    bool Equals(const QXTarget& other) const;  // compares names without regard to case
    bool IndicatorConstantsEnabled() const { return m_indicatorConstants; }
    bool VIsDisabled() const { return m_disablesVIs; }
    PPSymbolService& GetSymbolService() { return m_symbols; }

    // Called for each context on the machine.
    void RegisterContext(uint64_t context);
    void UnregisterContext(uint64_t context);
    // The behavior for running programs in its contexts; null: that for this machine.
    virtual std::unique_ptr<TargetExecBehavior> CreateExecBehavior() const;
    // Connects a context. hostSide: its programs then run on the target. kErrInProgress: it is connected already;
    // kErrNotInThisState: the connection is in a bad state.
    virtual MgErr GoOnline(uint64_t, bool) { return kErrNone; }
    virtual MgErr GoOffline(uint64_t) { return kErrNone; }

    virtual uint32_t GetTargetKind() const = 0;
    virtual uint32_t GetIPAddress() const { return 0; }
    virtual bool IsCompatibleWithAliases() const { return true; }
    virtual bool IsRealTime() const { return false; }
    virtual bool AllowsOperations() const { return true; }
    virtual TargetPlatform GetPlatform() const;
    // context: one of those on the target, or 0.
    virtual std::string GetDescription(uint64_t) const { return m_className + " " + m_name; }

    // The same for all machines.
    FloatLevel MostPreciseFloat() const override { return kFloatExtended; }
    bool PreallocatesData() const override { return false; }

protected:
    QXTarget(const std::string& className, const TargetOrigin& origin);

private:
    bool ReadSwitch(const char* name) const;

    const std::string m_className;
    std::string m_name;
    const SettingsPtr m_settings;
    const QXGuidType m_id;
    bool m_indicatorConstants, m_disablesVIs;
    PPSymbolService m_symbols;
};

class LocalDesktop final : public QXTarget {
public:
    using QXTarget::QXTarget;
    LocalDesktop(const std::string& className, const TargetOrigin& origin) : QXTarget(className, origin) {}
    uint32_t GetTargetKind() const override { return 0; }
    TargetPlatform GetPlatform() const override { return GetOwnPlatform(); }
};

// The next two targets are found by their names whenever their address is needed.
class QXRTTarget final : public QXTarget {
public:
    QXRTTarget(const std::string& className, const TargetOrigin& origin) : QXTarget(className, origin) {}
    uint32_t GetTargetKind() const override { return 2; }
    uint32_t GetIPAddress() const override;
    MgErr GoOnline(uint64_t context, bool hostSide) override;
    MgErr GoOffline(uint64_t context) override { return GoOnline(context, false); }
    bool IsRealTime() const override { return true; }
    bool AllowsOperations() const override { return false; }
    std::unique_ptr<TargetExecBehavior> CreateExecBehavior() const override;
    TargetPlatform GetPlatform() const override;
    std::string GetDescription(uint64_t context) const override;
};
class QXFPTarget final : public QXTarget {
public:
    QXFPTarget(const std::string& className, const TargetOrigin& origin);
    uint32_t GetTargetKind() const override { return 2; }
    uint32_t GetIPAddress() const override;
    bool IsCompatibleWithAliases() const override { return false; }
    std::unique_ptr<TargetExecBehavior> CreateExecBehavior() const override;
};

// "Desktop", "RT": the kind of machine, for symbols and programs.
std::string GetDefaultTargetIDName(const QXTarget& target);
// Reads the VI's file, with the compiled code, for sending it to a machine. kErrBadArg: the platform is unknown. *bytes
// is a new handle.
MgErr FlattenVIForTarget(const VirtualInstrument& vi, uint32_t platform, UHandle* bytes);
QXTarget* FindTargetOf(uint64_t context);  // null when the context is gone, or has no target
// The platform on which the context's programs run. A project may know the system and the processor of another machine
// better than the settings of the machine's class.
TargetPlatform GetPlatformOf(uint64_t context);

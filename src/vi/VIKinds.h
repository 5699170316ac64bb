// The classes of VIs, one for each kind. Those that need more get it from the component that they belong to.
#pragma once
#include <memory>

#include "vi/MethodSignature.h"
#include "vi/VI.h"

class QxVariant;
class UDClassInterface;

class StandardVI : public VirtualInstrument {
public:
    explicit StandardVI(const LinkIdentity& identity, VITypes kind = kStandardVI) : VirtualInstrument(kind, identity) {}
    VirtualInstrument* Clone(uint32_t cloneNumber) override;  // null when memory runs out
    bool IsStandardVI() const override { return true; }
};

class SubSystemVI final : public StandardVI {  // of a simulation
public:
    explicit SubSystemVI(const LinkIdentity& identity) : StandardVI(identity, kSubSystemVI) {}
    ~SubSystemVI() override;
    uint32_t GetClassCode() const override { return 253; }

    // How it is simulated, saved as 'SBSP'; null when that isn't said.
    const QxVariant* GetSettings() const { return m_settings; }
    MgErr SetSettings(const QxVariant* settings);  // a copy of them
    void LoadSettings(QXDataReader& reader);       // none when they can't be read

private:
    QxVariant* m_settings = nullptr;
};

class FacadeVI final : public StandardVI {
public:
    explicit FacadeVI(const LinkIdentity& identity) : StandardVI(identity, kFacadeVI) { flags = viCallsRunInClones; }
    bool IsFacadeVI() const override { return true; }
};

class MethodVI final : public StandardVI {  // of an interface
public:
    explicit MethodVI(const LinkIdentity& identity) : StandardVI(identity, kMethodVI) {}
    VirtualInstrument* Clone(uint32_t cloneNumber) override;
    bool IsMethodVI() const override { return true; }
    std::unique_ptr<MethodSignature> signature;  // null: it has none
};
bool IsSignatureValid(const MethodVI& vi);  // there is one, and it fits the VI's terminals

class StatechartVI final : public StandardVI {
public:
    explicit StatechartVI(const LinkIdentity& identity) : StandardVI(identity, kStatechartVI) {}
    uint32_t GetClassCode() const override { return 322; }
    bool IsStatechartVI() const override { return true; }
};

class ControlVI final : public VirtualInstrument {  // a custom control or a type definition
public:
    explicit ControlVI(const LinkIdentity& identity) : VirtualInstrument(kControlVI, identity) {}
    bool IsControlVI() const override { return true; }
    UDClassInterface* owningClass = nullptr;  // whose private data it describes; borrowed
};

class DialogVI final : public VirtualInstrument {
public:
    explicit DialogVI(const LinkIdentity& identity) : VirtualInstrument(kDialogVI, identity) {}
    ~DialogVI() override;
    int32_t resourceID = 0;     // that it was loaded from
    void* extraInfo = nullptr;  // of who shows the dialog, and takes it away before the VI goes
};

template <VITypes kind>
class PlainVI final : public VirtualInstrument {
public:
    explicit PlainVI(const LinkIdentity& identity) : VirtualInstrument(kind, identity) {}
};
using ProbeVI = PlainVI<kProbeVI>;
using ClipboardVI = PlainVI<kClipboardVI>;
using GlobalVI = PlainVI<kGlobalVI>;
using HierarchyVI = PlainVI<kHierarchyVI>;
using PxCallerVI = PlainVI<kPxCallerVI>;
using PxCalleeVI = PlainVI<kPxCalleeVI>;

// Makes a copy of the probe with settings of its own in the place of what the slot has, which goes. On an error the
// slot is null; 1, and nothing changes, when it is the probe itself.
MgErr CopyProbeVI(const ProbeVI& probe, const LinkIdentity& identity, ProbeVI** slot);

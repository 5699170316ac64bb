// The classes of VIs, one for each kind. Kinds with more to them get that from the components they belong to.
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

class SubSystemVI final : public StandardVI {  // a part of a simulation
public:
    explicit SubSystemVI(const LinkIdentity& identity) : StandardVI(identity, kSubSystemVI) {}
    ~SubSystemVI() override;
    uint32_t GetClassCode() const override { return 253; }

    // The simulation settings, saved as 'SBSP'; null when there are none.
    const QxVariant* GetSettings() const { return m_settings; }
    MgErr SetSettings(const QxVariant* settings);  // copies the settings
    void LoadSettings(QXDataReader& reader);       // there are no settings when they can't be read

private:
    QxVariant* m_settings = nullptr;
};

class FacadeVI final : public StandardVI {
public:
    explicit FacadeVI(const LinkIdentity& identity) : StandardVI(identity, kFacadeVI) { flags = viCallsRunInClones; }
    bool IsFacadeVI() const override { return true; }
};

class MethodVI final : public StandardVI {  // a method of an interface
public:
    explicit MethodVI(const LinkIdentity& identity) : StandardVI(identity, kMethodVI) {}
    VirtualInstrument* Clone(uint32_t cloneNumber) override;
    bool IsMethodVI() const override { return true; }
    std::unique_ptr<MethodSignature> signature;  // null when the method has none
};
bool IsSignatureValid(const MethodVI& vi);  // the signature exists, and fits the VI's terminals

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
    UDClassInterface* owningClass = nullptr;  // the class whose private data this control describes; borrowed
};

class DialogVI final : public VirtualInstrument {
public:
    explicit DialogVI(const LinkIdentity& identity) : VirtualInstrument(kDialogVI, identity) {}
    ~DialogVI() override;
    int32_t resourceID = 0;     // the resource that the VI was loaded from
    void* extraInfo = nullptr;  // belongs to whoever shows the dialog, and frees it before the VI goes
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

// Copies a probe with its own settings into a slot, and disposes of the slot's old probe. After an error the slot is
// null. kErrBadArg: the slot has the same probe already, and nothing changes.
MgErr CopyProbeVI(const ProbeVI& probe, const LinkIdentity& identity, ProbeVI** slot);

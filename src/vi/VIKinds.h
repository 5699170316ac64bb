// The classes of VIs, one for each kind. Those that need more get it from the component that they belong to.
#pragma once
#include "vi/VI.h"

class StandardVI : public VirtualInstrument {
public:
    explicit StandardVI(const LinkIdentity& identity, VITypes kind = kStandardVI) : VirtualInstrument(kind, identity) {}
    VirtualInstrument* Clone(uint32_t cloneNumber) override;  // null when memory runs out
    bool IsStandardVI() const override { return true; }
};

class SubSystemVI final : public StandardVI {  // of a simulation
public:
    explicit SubSystemVI(const LinkIdentity& identity) : StandardVI(identity, kSubSystemVI) {}
    uint32_t GetClassCode() const override { return 253; }
};

class FacadeVI final : public StandardVI {
public:
    explicit FacadeVI(const LinkIdentity& identity) : StandardVI(identity, kFacadeVI) { flags = viCallsRunInClones; }
    bool IsFacadeVI() const override { return true; }
};

class MethodVI final : public StandardVI {  // of a class
public:
    explicit MethodVI(const LinkIdentity& identity) : StandardVI(identity, kMethodVI) {}
    bool IsMethodVI() const override { return true; }
};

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
};

template <VITypes kind>
class PlainVI final : public VirtualInstrument {
public:
    explicit PlainVI(const LinkIdentity& identity) : VirtualInstrument(kind, identity) {}
};
using DialogVI = PlainVI<kDialogVI>;
using ProbeVI = PlainVI<kProbeVI>;
using ClipboardVI = PlainVI<kClipboardVI>;
using GlobalVI = PlainVI<kGlobalVI>;
using HierarchyVI = PlainVI<kHierarchyVI>;
using PxCallerVI = PlainVI<kPxCallerVI>;
using PxCalleeVI = PlainVI<kPxCalleeVI>;

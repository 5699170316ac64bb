/*
 * Makes VIs through a table of factories, indexed by the number of the kind. The constant factory
 * objects enter themselves in the table while static objects are initialised, and leave it in
 * their destructors; until a kind's factory has been entered, CreateVI yields null for it. Cloning
 * goes through the same table with the original's kind, so that a clone gets the class registered
 * for that kind.
 */
#include "vi/VIFactory.h"

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "vi/Clones.h"
#include "vi/VIKinds.h"

namespace {

// Filled with nulls at compile time, so the factories can register during dynamic initialisation,
// whichever of them comes first.
constinit const VIFactoryInterface* gFactories[kVITypes] = {};

template <class Class>
class VIFactoryWithStandardErrors final : public VIFactoryInterface {
public:
    using VIFactoryInterface::VIFactoryInterface;
    VirtualInstrument* Create(const LinkIdentity& identity, MgErr* err) const override {
        VirtualInstrument* vi = nullptr;
        // If the constructor throws, the assignment doesn't happen and vi is still null. On
        // success *err isn't written.
        const MgErr failed = TryMgErr([&] { vi = new Class(identity); });
        if (failed && err) *err = failed;
        return vi;
    }
};

class VIFactoryWithStubbedOutError final : public VIFactoryInterface {
public:
    using VIFactoryInterface::VIFactoryInterface;
    VirtualInstrument* Create(const LinkIdentity&, MgErr* err) const override {
        if (err) *err = kErrVIKindNotSupported;
        return nullptr;
    }
};

const VIFactoryWithStandardErrors<DialogVI> gDialog(kDialogVI);
const VIFactoryWithStandardErrors<ProbeVI> gProbe(kProbeVI);
const VIFactoryWithStandardErrors<StandardVI> gStandard(kStandardVI);
const VIFactoryWithStandardErrors<ClipboardVI> gClipboard(kClipboardVI);
const VIFactoryWithStandardErrors<GlobalVI> gGlobal(kGlobalVI);
const VIFactoryWithStandardErrors<HierarchyVI> gHierarchy(kHierarchyVI);
const VIFactoryWithStandardErrors<ControlVI> gControl(kControlVI);
const VIFactoryWithStandardErrors<PxCallerVI> gPxCaller(kPxCallerVI);
const VIFactoryWithStandardErrors<PxCalleeVI> gPxCallee(kPxCalleeVI);
const VIFactoryWithStandardErrors<SubSystemVI> gSubSystem(kSubSystemVI);
const VIFactoryWithStubbedOutError gUnsupported(kUnsupportedVI);
const VIFactoryWithStandardErrors<FacadeVI> gFacade(kFacadeVI);
const VIFactoryWithStandardErrors<MethodVI> gMethod(kMethodVI);
const VIFactoryWithStandardErrors<StatechartVI> gStatechart(kStatechartVI);

}  // namespace

VIFactoryInterface::VIFactoryInterface(uint16_t kind) : m_kind(kind) {
    if (kind >= kVITypes) {
        DbgMsg(kDAbort) << "Attempting to register " << kind << " with VIFactory, however it is not a valid VIType";
        return;
    }
    if (gFactories[kind]) DbgMsg(kDWarn) << "Overwritting previously registered VIFactory interface" << kind;
    gFactories[kind] = this;
}

VIFactoryInterface::~VIFactoryInterface() {
    // A factory that has been replaced must not remove its successor, so it clears the entry only
    // while that is its own.
    if (m_kind < kVITypes && gFactories[m_kind] == this) gFactories[m_kind] = nullptr;
}

const VIFactoryInterface* GetFactory(uint16_t kind) {
    if (kind < kVITypes) return gFactories[kind];
    DbgMsg(kDWarn) << "Attempting to GetFactory of " << kind << " with VIFactory, however it is not a valid VIType";
    return nullptr;
}

VirtualInstrument* CreateVI(int16_t kind, const LinkIdentity& identity, MgErr* err) {
    // A negative kind becomes a large number, -1 for example 65535, and is left to the range check
    // in GetFactory.
    const VIFactoryInterface* const factory = GetFactory(static_cast<uint16_t>(kind));
    return factory ? factory->Create(identity, err) : nullptr;
}

VirtualInstrument* StandardVI::Clone(uint32_t cloneNumber) {
    // The name derives from the master even if this VI is itself a clone, but the contents are
    // taken from this VI.
    const LinkIdentity name = MakeCloneName(cloneNumber, GetMasterVI()->Identity());
    VirtualInstrument* const clone = name.IsNull() ? nullptr : CreateVI(static_cast<int16_t>(GetKind()), name, nullptr);
    if (!clone || !clone->InitCloneFrom(*this, cloneNumber)) return clone;
    delete clone;
    return nullptr;
}

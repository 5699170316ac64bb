/*
 * Holds the parts of the VI classes that manage memory: settings and signatures that a VI owns,
 * and the copying of clones and probes, where a failure leaves no half-made VI behind.
 */
#include "vi/VIKinds.h"

#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "vi/VISettings.h"

SubSystemVI::~SubSystemVI() {
    SetSettings(nullptr);
}
MgErr SubSystemVI::SetSettings(const QxVariant* settings) {
    if (settings) return QxVariant::CopyInto(settings, &m_settings);
    // The member is emptied first, so it is null even if destroying the old settings reports an
    // error.
    QxVariant* const old = std::exchange(m_settings, nullptr);
    return old ? QxVariantDestroy(old) : MgErr{kErrNone};
}
void SubSystemVI::LoadSettings(QXDataReader& reader) {
    SetSettings(nullptr);
    if (QxVariantReadFlattened(reader, &m_settings)) SetSettings(nullptr);
}

VirtualInstrument* MethodVI::Clone(uint32_t cloneNumber) {
    VirtualInstrument* const clone = StandardVI::Clone(cloneNumber);
    const auto copy = [&] {
        // The cast relies on the factory table, which makes a MethodVI for this kind. Each clone
        // owns a signature of its own.
        if (signature) static_cast<MethodVI*>(clone)->signature = std::make_unique<MethodSignature>(*signature);
    };
    if (!clone || !TryMgErr(copy)) return clone;
    delete clone;
    return nullptr;
}
bool IsSignatureValid(const MethodVI& vi) {
    return vi.signature && vi.signature->Fits(vi.Settings().conPaneType);
}

DialogVI::~DialogVI() {
    if (extraInfo) DbgMsg(kDWarnInternal) << "Extra dialog info may not have been deleted";
}

MgErr CopyProbeVI(const ProbeVI& probe, const LinkIdentity& identity, ProbeVI** slot) {
    if (*slot == &probe) return kErrBadArg;
    // The slot is null from here until the copy is complete. The identity must not lie in the old
    // probe, which is gone before it is read.
    delete std::exchange(*slot, nullptr);
    std::unique_ptr<ProbeVI> copy;
    if (const MgErr err = TryMgErr([&] { copy = std::make_unique<ProbeVI>(identity); })) return err;
    if (const MgErr err = copy->InitCopyOf(probe)) return err;
    *slot = copy.release();
    return kErrNone;
}

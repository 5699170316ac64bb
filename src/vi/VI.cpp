/*
 * Implements the life of a VI: its creation, its identity, its program, the ties between a master
 * and its clones, and the order in which all of it is taken apart. A clone shares the settings
 * record of its source, counted by users, and hangs in a doubly linked list that starts and ends
 * at the master. Former identities are kept in a table of their own until the VI is destroyed. The
 * counters of panel use and calls are atomic and stop at zero.
 */
#include "vi/VI.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "debugger/VIDebugger.h"
#include "execsys/Above.h"
#include "execsys/VIProgram.h"
#include "linker/CloseOperation.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/MemoryManager.h"
#include "saveload/LoadScope.h"
#include "vi/Above.h"
#include "vi/AutoFlag.h"
#include "vi/Clones.h"
#include "vi/FPDCODataInterface.h"
#include "vi/Notifications.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "windows/UITasks.h"

void ReportAutoFlagMisuse() {
    DbgMsg(kDWarn) << "misuse of AutoFlag";
}

VIFlagWords& GetFlagWords(VirtualInstrument* vi) {
    return *vi;
}

// Every VI starts without a master and with its own settings record; InitCloneFrom later exchanges
// that record for the shared one.
VirtualInstrument::VirtualInstrument(VITypes kind, const LinkIdentity& identity)
    : m_identity(identity),
      m_settings(new VISettingsRecord(identity)),
      m_kind(kind),
      m_fpData(new FPDCODataInterface) {}

// Keeps the former identities of renamed VIs until the VIs go: running programs ask for their VI's identity, or still
// hold the old one, while the UI thread renames the VI.
namespace {

struct FormerIdentities {
    std::mutex mutex;
    std::unordered_map<const VirtualInstrument*, std::vector<LinkIdentity>> byVI;
    std::atomic<size_t> count{0};  // how many VIs have former identities

    void Keep(const VirtualInstrument* vi, LinkIdentity identity) {
        const std::lock_guard lock(mutex);
        std::vector<LinkIdentity>& its = byVI[vi];
        // A record that is already kept isn't added again, so renaming a VI back and forth doesn't
        // make the list grow.
        const auto isSame = [&identity](const LinkIdentity& one) { return one.SameRecord(identity); };
        if (std::none_of(its.begin(), its.end(), isSame)) its.push_back(std::move(identity));
        count = byVI.size();
    }
    void Forget(const VirtualInstrument* vi) {
        // Spares VIs the lock as long as no former identities are kept at all.
        if (!count) return;
        const std::lock_guard lock(mutex);
        byVI.erase(vi);
        count = byVI.size();
    }
};
FormerIdentities& Formers() {
    static Lasting<FormerIdentities> all;  // never destroyed: VIs in static objects may go late
    return *all;
}

}  // namespace

VirtualInstrument::~VirtualInstrument() {
    if (!m_master) {  // bindings use the VI, which its clones may outlive
        m_settings->bindings1 = {};
        m_settings->bindings2 = {};
    }
    // From here to RemoveLinkObjsOf, the VI is withdrawn from everything that could still lead to
    // it. Only then are its panel, data and program freed.
    StopNewsOf(*this);
    RemoveVITasks(this);
    ForgetVIDebugger(this);
    UnHookProbe(*this);
    ForgetProgramMenus(this);
    ForgetObserversOf(this);
    ForgetClose(*this);
    UnregisterLoadedVI(*this);
    TestSetRemove(*this);
    RemoveLinkObjsOf(*this);
    DisposePanel();
    delete m_fpData;
    SetProgram(nullptr);
    // LeaveMaster moves m_nextClone of the master on to the next clone, so the loop ends. With
    // clones A and B, A leaves first, then B is the first, and after B the pointer is null.
    if (m_master)
        LeaveMaster();
    else
        while (m_nextClone) m_nextClone->LeaveMaster();  // the clones live on without their master
    // Must follow the loop, because each clone gives its number back to this object as it leaves.
    delete m_cloneNumbers;
    // Deletes the record only if no clone is using it any more.
    ReleaseSettings();
    DSDisposeHandle(m_title);
    Formers().Forget(this);
}

CloneNumbers& VirtualInstrument::GetCloneNumbers() {
    if (!m_cloneNumbers) m_cloneNumbers = new CloneNumbers;
    return *m_cloneNumbers;
}

void VirtualInstrument::SetIdentity(const LinkIdentity& identity) {
    // The old identity is kept before it is overwritten, so that a thread still holding it doesn't
    // lose the record.
    if (!m_identity.IsNull()) Formers().Keep(this, m_identity);
    m_identity = identity;
    // Clones share the record of their master, so only a VI without a master may write its
    // identity there.
    if (!m_master) m_settings->identity = identity;
}

void VirtualInstrument::SetProgram(VIProgram* program) {
    // The VI owns its program. The member has its new value before the old program is deleted.
    // Passing the present program again would delete it while the VI still points to it.
    delete std::exchange(m_program, program);
}

// Only for VIs that have a master. The neighbours are joined to each other; at either end of the
// list, the master's own pointer is changed instead.
void VirtualInstrument::LeaveMaster() {
    if (m_master->m_cloneNumbers) m_master->m_cloneNumbers->GiveBack(m_cloneNumber);
    (m_prevClone ? m_prevClone->m_nextClone : m_master->m_nextClone) = m_nextClone;
    (m_nextClone ? m_nextClone->m_prevClone : m_master->m_prevClone) = m_prevClone;
    // Cleared last, since the lines above still need all three pointers.
    m_master = m_nextClone = m_prevClone = nullptr;
}

void VirtualInstrument::ReleaseSettings() {
    if (!--m_settings->users) delete m_settings;
}

VirtualInstrument* VirtualInstrument::Clone(uint32_t) {
    DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarn);
    DbgOutVI(message << "Tried to clone an unsupported VI type:", this);
    return nullptr;
}

void VirtualInstrument::CopyState(const VirtualInstrument& source) {
    flags = source.flags;
    flags2 = source.flags2;
    flags5 = source.flags5 & vi5ForClones;
    flags6 = source.flags6 & vi6ForClones;
    flags7 = source.flags7 & (vi7TemplateCopy | vi7IsDescribed);
    SetInstrState(source.m_instrState);
    // For example, 0x00038001 is copied as 0x8001.
    savedFlagsWord = source.savedFlagsWord & 0xFFFF;  // the upper bits block the menus of the source's run
    windowKind = source.windowKind;
    windowFlags = source.windowFlags;
    hiddenButtons = source.hiddenButtons;
}

MgErr VirtualInstrument::InitCopyOf(const VirtualInstrument& source) {
    // Copies the contents into this VI's own record, unlike InitCloneFrom, which shares the
    // record. If that fails, the flags are unchanged.
    if (MgErr err = m_settings->CopyFrom(*source.m_settings)) return err;
    CopyState(source);
    return kErrNone;
}

MgErr VirtualInstrument::InitCloneFrom(VirtualInstrument& source, uint32_t cloneNumber) {
    // The source may be a clone itself. The new clone is still tied to the master, so there are no
    // clones of clones.
    VirtualInstrument& master = *source.GetMasterVI();
    // The two steps that can fail come first. After an error, the VI still has its own settings
    // and isn't in the master's list.
    if (MgErr err = SetTitle(source.GetTitle())) return err;
    if (MgErr err = m_fpData->CopyFrom(source.FPData())) return err;
    ReleaseSettings();
    m_settings = source.m_settings;
    m_settings->users++;

    CopyState(source);
    // CopyState has set the general values; the lines from here on correct them for a clone. They
    // also replace its narrower choice from flags5 and flags7.
    flags &= ~viCallsRunInClones;
    flags2 &= ~vi2AbortRuns;
    flags3 = (source.flags3 & ~(vi3IsDebuggedElsewhere | vi3InTransaction)) | vi3Clone;
    flags5 = source.flags5 & ~vi5OfMaster;
    flags7 = source.flags7 & ~vi7OfMaster;
    SetInstrState((source.m_instrState & ~(viPanelIsEdited | viImportsStrings)) | viIsClosed);
    SetExecState(1);

    m_cloneNumber = cloneNumber;
    m_master = &master;
    // Adds the clone at the end. If the master has none yet, m_prevClone is null and the clone
    // becomes the first as well as the last.
    m_prevClone = master.m_prevClone;
    (m_prevClone ? m_prevClone->m_nextClone : master.m_nextClone) = this;
    master.m_prevClone = this;
    return kErrNone;
}

MgErr VirtualInstrument::SetTitle(ConstPStr title) {
    // A Pascal string begins with its length, and that byte is copied too: "abc" takes 4 bytes.
    if (title) return DSSetHandleFromBytes(&m_title, title, size_t{title[0]} + 1);
    return DSDisposeHandleVar(&m_title);
}

namespace {

bool CountDown(uint32_t* counter, uint32_t* left) {  // false when the counter was 0, and stays so
    // A failed exchange loads the present value into count, and the loop tries again until it
    // succeeds or finds 0. From 2 the caller gets 1 left, and from 0 it gets false, with no wrap
    // to the highest number. When several threads count down, only one of them takes the counter
    // from 1 to 0.
    uint32_t count = __atomic_load_n(counter, __ATOMIC_RELAXED);
    while (count &&
           !__atomic_compare_exchange_n(counter, &count, count - 1, true, __ATOMIC_ACQ_REL, __ATOMIC_RELAXED)) {
    }
    *left = count ? count - 1 : 0;
    return count != 0;
}

}  // namespace

uint32_t VirtualInstrument::DecrementPanelUse() {
    uint32_t left;
    // A call without a matching increment is logged and answers 0, the same as the last proper
    // one.
    if (!CountDown(&m_panelUseCount, &left)) DbgMsg(kDWarnInternal) << "nobody uses the panel";
    return left;
}

uint32_t VirtualInstrument::DecrementDIderedaCalls() {
    uint32_t left;
    if (!CountDown(&m_dideredaCallCount, &left)) {
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarnInternal);
        DbgOutVI(message << "DIdereda VI Call Counter cannot go negative", this);
    }
    return left;
}

uint64_t ContextOfVI(const VirtualInstrument* vi) {
    return vi ? vi->Identity().GetContext() : 0;
}

std::string GetVIDisplayName(const VirtualInstrument* vi) {
    return vi ? vi->Identity().GetDisplayString() : std::string();
}

std::string DbgStringVI(const VirtualInstrument* vi) {
    if (!vi) return "[VI \"\" (NULL)]";
    char address[24];
    // The address takes 18 characters and the final zero, which fit in 24. A VI named A.vi gives
    // something like [VI "A.vi" (0x00007f0012345678)].
    std::snprintf(address, sizeof address, "0x%016llx", reinterpret_cast<unsigned long long>(vi));
    return "[VI \"" + vi->Identity().GetDisplayString() + "\" (" + address + ")]";
}
DebugStream& DbgOutVI(DebugStream& stream, const VirtualInstrument* vi) {
    return stream << DbgStringVI(vi).c_str();
}

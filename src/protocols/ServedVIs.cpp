/*
 * Keeps, for each connection, the list of VIs that its viewer sees, and handles the requests that
 * add to it. A request by name or key is checked against the access list, then the VI is looked up
 * among those already served or newly opened, its panel is loaded, and a message with its
 * reference number is posted. That number is the key in the connection's records, by which later
 * calls find the VI again. Reentrant VIs are cloned for viewers, and such a clone is disposed of
 * by a posted procedure once nobody views it. VIs in subpanels are served in the same list, with a
 * note of the subpanel and owner they were sent for.
 */
#include "protocols/ServedVIs.h"

#include <algorithm>
#include <unordered_set>

#include "context/UserProcTimer.h"
#include "execsys/VIProgram.h"
#include "heapobjs/ObjectHeap.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOpening.h"
#include "panel/UpdateQueue.h"
#include "panel/VIWindows.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelService.h"
#include "qxrt/References.h"
#include "server/AccessLists.h"
#include "tdcore/QualifiedName.h"
#include "vi/Clones.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vicontrols/SubPanel.h"
#include "windows/EventQueue.h"

namespace {

bool MayBeServed(const VirtualInstrument& vi) {
    const uint16_t kind = vi.GetKind();
    return kind == kStandardVI || kind == kSubSystemVI || (kind >= kFacadeVI && kind < kVITypes);
}

// Makes a clone for one viewer, who runs it alone.
VirtualInstrument* MakeCloneFor(VirtualInstrument& vi, MgErr* err) {
    // Clones come from the master's program, which must have its data space; otherwise the
    // viewer's request ends with kErrPanelNotOpened.
    VirtualInstrument& master = *vi.GetMasterVI();
    VIProgram* const program = master.Program();
    *err = program && program->space ? MgErr{kErrNone} : kErrPanelNotOpened;
    if (*err) return nullptr;
    const uint32_t number = ++GetFPProtocolGlobals().clones;
    QualifiedName name;
    *err = name.Insert("webServer", 0);
    if (*err) return nullptr;
    const CloneSite site{LinkIdentity::Intern(name, ContextOfVI(&vi), nullptr), 0, static_cast<int32_t>(number)};
    VirtualInstrument* const clone = program->NewClone(err, site);
    LocalFPObserver* const own = clone ? EnsureOwnObserver(*clone) : nullptr;
    // The number marks the clone as made for viewers, which ReleaseClone and FindInstanceFor test.
    // The hold on the master lasts as long as the observer keeps it.
    if (own) own->cloneForViewers = number, own->master = std::make_unique<VIHold>(master);
    return clone;
}

void ReleaseClone(uint64_t address, uint64_t, uint64_t, uint64_t) {
    constexpr uint32_t kRetryMs = 100;
    auto* const clone = reinterpret_cast<VirtualInstrument*>(address);
    // Time has passed since this was posted: the VI may have gone, or a viewer may have come back.
    if (!IsValidVI(clone) || CountViewers(*clone)) return;
    const LocalFPObserver* const own = FindOwnObserver(*clone);
    VIProgram* const program = clone->IsClone() ? clone->GetMasterVI()->Program() : nullptr;
    if (!program || !own || !own->cloneForViewers) return;
    if (IsVIInUse(*clone)) {  // without viewers nobody could end the clone
        clone->Execution().Abort();
        // The abort may not take effect at once, so the clone is looked at again after 100 ms,
        // with all checks repeated.
        PostUserProcAfterDelay(kRetryMs, ReleaseClone, address, 0);
        return;
    }
    // Fetched while the clone still exists, as it is needed after the disposal.
    VirtualInstrument& master = *clone->GetMasterVI();
    if (clone->GetFPHeap()) ClosePanel(clone->GetFPHeap());  // others keep their panels
    // Closing the panel may already have ended the clone, hence the second check.
    if (IsValidVI(clone)) program->DisposeClone(*clone);
    PostCloseVI(master);  // unless somebody else needs it
}

// Finds the VI, or the clone of it that was made for this viewer.
ServedVI FindInstanceFor(const FPServerConnection& connection, const VirtualInstrument& vi) {
    for (const auto& one : connection.servedVIs) {
        const Held<VIRef> ref = ResolveVIRef(one->viRef);
        const VirtualInstrument* const its = ref ? ref->VI() : nullptr;
        const LocalFPObserver* const own = its && its->GetMasterVI() == &vi ? FindOwnObserver(*its) : nullptr;
        // A reentrant VI is served as a clone, so looking for the VI alone would miss it, and a
        // repeated request would make another clone. Clones that weren't made for viewers don't
        // count.
        if (its && (its == &vi || (own && own->cloneForViewers))) return FindServedVI(connection, one->viRef);
    }
    return {};
}

// Tells the viewer one error and returns another to the caller: a viewer without access hears
// kErrPanelNotAllowed, while the caller gets kErrGeneric.
MgErr Refuse(FPServerConnection& connection, const std::string& name, MgErr told, MgErr result) {
    connection.PostMessage(kFPDownloadVIFailed, 0, std::make_shared<FPName>(name), 0, told);
    return result;
}

}  // namespace

FPServerVIRecord* FPFindServerVIRecord(const FPServerConnection& connection, uint32_t viRef) {
    for (const auto& one : connection.servedVIs)
        if (one->viRef == viRef) return one.get();
    return nullptr;
}
ServedVI FindServedVI(const FPServerConnection& connection, uint32_t viKey) {
    ServedVI found;
    for (const auto& one : connection.servedVIs) {
        if (one->viRef != viKey) continue;
        // The record is filled in even when the reference no longer leads to a VI. The result then
        // tests false, though its record is set.
        found.record = one;
        found.ref = ResolveVIRef(viKey);
        found.vi = found.ref ? found.ref->VI() : nullptr;
        break;
    }
    return found;
}
uint32_t FPServerVIRefOfVI(const FPServerConnection& connection, const VirtualInstrument* vi) {
    for (const auto& one : connection.servedVIs) {
        // Resolves each reference anew, so records whose VI has gone match nothing.
        const Held<VIRef> ref = ResolveVIRef(one->viRef);
        if (vi && ref && ref->VI() == vi) return one->viRef;
    }
    return 0;
}

MgErr FPServerAddVIRecord(FPServerConnection& connection, uint32_t viRef, const std::string& name, uint32_t flags) {
    return TryMgErr([&] {
        auto record = std::make_shared<FPServerVIRecord>();
        record->viRef = viRef;
        record->flags = flags;
        record->name = name;
        // Added last, so a failure before this leaves the list unchanged.
        connection.servedVIs.push_back(std::move(record));
    });
}
bool FPServerDeleteVIRef(FPServerConnection& connection, uint32_t viRef) {
    const size_t removed =
        std::erase_if(connection.servedVIs, [viRef](const auto& one) { return one->viRef == viRef; });
    if (!removed) DbgMsg(kDWarnInternal) << "Could not find VIReference in m_viRefRecList, VIReference is " << viRef;
    return removed;
}

MgErr FPServerOpenRef(FPServerConnection& connection, VirtualInstrument& vi, uint32_t flags, ServedVI* served) {
    OpenRequest request;
    request.open = kOpenTrusted | kOpenAnyVI | kOpenAnyKind;
    MgErr err = OpenVIRefCore(vi, request);
    if (err) return err;
    // The reference's number becomes the viewer's key. If no record can be made, the reference is
    // released again, since nothing would be left to find it by.
    err = FPServerAddVIRecord(connection, request.ref->refnum, GetVIDisplayName(&vi), flags);
    if (err)
        VIRefRelease(request.ref->refnum);
    else
        *served = FindServedVI(connection, request.ref->refnum);
    return err;
}
MgErr FPServerOpenVIForClient(FPServerConnection& connection, VirtualInstrument& vi, uint32_t flags, ServedVI* served) {
    MgErr err = kErrNone;
    // Debuggers get the VI itself, and so do viewers of a VI that is already a clone.
    VirtualInstrument* const its =
        !connection.isDebugging && vi.IsReentrant() && !vi.IsClone() ? MakeCloneFor(vi, &err) : &vi;
    if (its) err = FPServerOpenRef(connection, *its, flags, served);
    // Without a reference no viewer would ever release the new clone. For a VI that isn't such a
    // clone, the call does nothing.
    if (its && err) FPScheduleWebServerCloneRelease(*its);
    return err;
}

void FPScheduleWebServerCloneRelease(VirtualInstrument& vi) {
    const LocalFPObserver* const own = FindOwnObserver(vi);
    // Posted rather than done here, so that callers can go on using the VI until they return.
    // ReleaseClone counts the viewers again.
    if (own && own->cloneForViewers && !CountViewers(vi))
        PostUserProcEvent(ReleaseClone, reinterpret_cast<uint64_t>(&vi), 0, 0, 0);
}

// Finds a VI by the name that viewers use: "Name.vi" or "a/b/Name.vi". Names with other numbers of slashes find none.
VirtualInstrument* FPFindVIByRemoteName(uint64_t context, const std::string& name) {
    const auto slashes = std::count(name.begin(), name.end(), '/');
    if (slashes && slashes != 2) return nullptr;
    QualifiedName qualified;
    // The parts before the last slash are dropped: "a/b/Name.vi" has its last slash at 3, so the
    // name is taken from 4 on, "Name.vi".
    if (qualified.SetFromString(name.substr(slashes ? name.rfind('/') + 1 : 0)) || !qualified.Size()) return nullptr;
    const LinkIdentity identity = LinkIdentity::Intern(qualified, context, nullptr);
    return identity.IsNull() ? nullptr : FindVIByIdentity(identity);
}

MgErr FPServerProcessVIRequest(FPServerConnection& connection, const std::string& name, uint32_t viKey,
                               uint32_t requestNumber) {
    // A key finds a VI only among those served over this connection; a name is looked up in the
    // connection's context.
    VirtualInstrument* const vi =
        viKey ? FindServedVI(connection, viKey).vi : FPFindVIByRemoteName(connection.GetAppContext(), name);
    // A VI that is being disposed of is treated like one that isn't there.
    if (!vi || vi->flags3 & vi3DisposingVI) {
        const bool isMissing = connection.isDebugging && !viKey;
        return Refuse(connection, name, isMissing ? kErrPanelNotOpened : kErrNotPublished, kErrVINotInMemory);
    }
    // The access list is asked for the VI's own name, however the viewer has written it.
    const LinkIdentity& identity = vi->GetMasterVI()->Identity();
    const bool mayAll = connection.isDebugging || connection.isOfHost;
    // Clones are judged by their master's identity. Requests by key pass here as well, so a viewer
    // who asks once more needs access at that time, too.
    if (!mayAll && !VIAccessAllowed(PanelVIAccess(), identity.GetDisplayString(), identity.GetPath()))
        return Refuse(connection, name, kErrPanelNotAllowed, kErrGeneric);
    return FPServerSendVIToClient(connection, *vi, name, viKey, requestNumber);
}

// Loads the panel, if need be without a window, and shows what the program has written.
static MgErr PreparePanel(VirtualInstrument& vi) {
    // Success alone isn't enough: the VI must have a panel heap afterwards.
    if (LoadPanelHeap(vi) || !vi.GetFPHeap()) return kErrPanelNotOpened;
    if (const DataSpace* const space = vi.Execution().DataBlock()) FPObjUpdateFromExec(space->Header());
    return kErrNone;
}

MgErr FPServerSendVIToClient(FPServerConnection& connection, VirtualInstrument& vi, const std::string& name,
                             uint32_t viKey, uint32_t requestNumber) {
    // With a key the kind isn't checked, as the VI is served already, perhaps because it shows in
    // a subpanel.
    if (!viKey && !connection.isDebugging && !MayBeServed(vi))
        return Refuse(connection, name, kErrPanelKind, kErrGeneric);
    if (!connection.isDebugging && !connection.isOfHost && !(vi.windowKind & 15))
        return Refuse(connection, name, kErrShowsNoPanel, kErrNotExecutable);
    ServedVI served;
    if (viKey)
        served = FindServedVI(connection, viKey);
    else if (!connection.isDebugging)
        served = FindInstanceFor(connection, vi);
    // Remembers whether this call opens the reference, because on failure it may release only what
    // it has opened itself. A debugger that asks by name gets a new reference each time.
    const bool isNew = !served;
    if (isNew)
        if (const MgErr err = FPServerOpenVIForClient(connection, vi, 0, &served))
            return Refuse(connection, name, kErrPanelNotOpened, err);
    // Keeps the VI in memory while its panel is loaded and the message is posted.
    const VIHold hold(*served.vi);
    MgErr err = PreparePanel(*served.vi);
    // A debugger is sent the VI even if its panel couldn't be prepared; the earlier error is then
    // replaced by the result of sending.
    if (!err || connection.isDebugging) err = FPSendVI(connection, *served.vi, requestNumber, name);
    if (!err) return kErrNone;
    if (isNew) FPServerReleaseVIRef(connection, served.record->viRef);
    return Refuse(connection, name, err, err);
}

MgErr FPSendVI(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t requestNumber,
               const std::string& name) {
    // The message carries the reference number and name, so the VI must have its record before
    // this is called.
    const uint32_t viRef = FPServerVIRefOfVI(connection, &vi);
    if (!viRef) return kErrBadArg;
    FPMsgInfo message;
    message.opCode = kFPDownloadVI;
    message.viRef = message.viKey = viRef;
    message.requestNumber = requestNumber;
    message.content = std::make_shared<FPName>(name);
    return connection.PostMessage(std::move(message));
}

MgErr FPServerSendSubPanelVI(FPServerConnection& connection, VirtualInstrument& vi, const VirtualInstrument& owner,
                             uint32_t control) {
    const uint32_t servedAlready = FPServerVIRefOfVI(connection, &vi);
    ServedVI served;
    if (servedAlready && connection.isOfHost) served = FindServedVI(connection, servedAlready);
    // A host may know the VI without seeing it in a subpanel, so its record decides. For other
    // viewers, being served at all counts as shown.
    const bool isShown = served ? served.record->subPanel != 0 : servedAlready != 0;
    if (isShown && !connection.isDebugging) return kErrNone;
    if (!served)
        if (const MgErr err = FPServerOpenRef(connection, vi, 0, &served)) return err;
    auto content = std::make_shared<FPSubPanelVI>();
    // The record keeps the subpanel and the owner's number, by which ReleaseMovedVIs later checks
    // whether the VI still shows there.
    content->control = served.record->subPanel = control;
    content->argument = served.record->ownerRef = FPServerVIRefOfVI(connection, &owner);
    // The debugger got a further reference above; this tells it the one it had before, or 0 for
    // none.
    if (connection.isDebugging) content->viRef = servedAlready;
    FPMsgInfo message;
    message.opCode = kFPServerSendSubPanelVI;
    message.viRef = message.viKey = served.record->viRef;
    message.content = std::move(content);
    return connection.PostMessage(std::move(message));
}
static VirtualInstrument* ShownIn(BasicObject* object) {
    return ObjIsKindOf(object, kSubPanelClass) ? SubPanelGetVI(static_cast<StdSubPanel*>(object)) : nullptr;
}
// Releases VIs that no longer show in the subpanel where the viewer has seen them, with all VIs in them. The viewer
// reports that later itself, but until then a VI may already show in another subpanel. Hosts go on following their VIs.
static void ReleaseMovedVIs(FPServerConnection& connection) {
    // Collected first and released after the loop, since releasing removes records from the list
    // being walked.
    std::vector<uint32_t> moved;
    for (const auto& one : connection.servedVIs) {
        const ServedVI served = one->subPanel ? FindServedVI(connection, one->viRef) : ServedVI();
        if (!served) continue;
        const ServedVI owner = FindServedVI(connection, one->ownerRef);
        const ObjectHeap* const panel = owner ? owner.vi->GetFPHeap() : nullptr;
        // If the owner or its panel has gone, the VI counts as moved, too.
        if (panel && ShownIn(HeapUIDToObj(panel, one->subPanel)) == served.vi) continue;
        if (connection.isOfHost)
            one->subPanel = one->ownerRef = 0;
        else
            moved.push_back(one->viRef);
    }
    for (const uint32_t viRef : moved) FPServerReleaseVIRef(connection, viRef);
}
MgErr FPServerSendSubPanelVIs(FPServerConnection& connection, VirtualInstrument& owner) {
    MgErr first = kErrNone;
    if (!owner.GetFPHeap()) return kErrNone;
    // Must come before sending: a VI that went from one subpanel to another would otherwise count
    // as shown already and be skipped.
    if (!connection.isDebugging) ReleaseMovedVIs(connection);
    BroadcastCall(owner.GetFPHeap(), [&](BasicObject* object) {
        VirtualInstrument* const vi = ShownIn(object);
        // After the first error the remaining subpanels are still visited, but nothing more is
        // sent.
        if (vi && !first) first = FPServerSendSubPanelVI(connection, *vi, owner, object->uid);
    });
    return first;
}
void FPServerUpdateSubPanels(VirtualInstrument& owner) {
    for (const Viewer& one : ViewersOf(owner))  // each may see other VIs now
        FPServerSendSubPanelVIs(*one.connection, owner);
}

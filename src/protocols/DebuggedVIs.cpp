/*
 * Sends VIs to a debugger on another machine, the libraries they use ahead of them, and loads VIs
 * that the debugger sends here. BottomUp sets the order, for the whole context in SendAll and for
 * one VI with what it uses in SendForOpenRef. Clones aren't sent as VIs but attached by a message
 * with their key and name. VIs that were sent and clones that were attached move
 * connection.awaitedVIKey on, and FPServerFinishDbgDownload reports the end when it is called with
 * the key that stands there last.
 */
#include "protocols/DebuggedVIs.h"

#include <algorithm>
#include <list>
#include <set>

#include "context/QXContext.h"
#include "debugger/MemoryReports.h"
#include "execsupp/Probes.h"
#include "execsys/DataSpace.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkRef.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "protocols/FPObserver.h"
#include "protocols/ServedVIs.h"
#include "protocols/VIImage.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

namespace {

constexpr uint32_t kClassLink = FourCC("QXXC"), kPackedLink = FourCC("LIBP");

// Sorts all that an object uses, callees first: packed libraries, other libraries, and VIs that are in none.
class BottomUp {
public:
    void Collect(LinkObj* object) {
        // Marked before going deeper, so that objects which use each other in a circle don't
        // recurse for ever.
        if (!object || !m_visited.insert(object).second) return;
        std::vector<LinkObj*> refees, classes;
        const auto add = [&](const LinkObj& refer) {
            for (const LinkRef* const ref : refer.GetHeldLinkRefs())
                if (LinkObj* const refee = ref->GetRefee() ? ref->GetRefee()->GetRealLinkObj() : nullptr)
                    (refee->IsKindOf(kClassLink) ? classes : refees).push_back(refee);
        };
        add(*object);
        for (const LinkObj* const part : object->GetParts()) add(*part);
        // Leaves the classes that no call has visited yet. The others are the business of the call
        // that came to them first.
        std::erase_if(classes, [this](LinkObj* one) { return m_visited.contains(one); });
        for (LinkObj* const one : classes) Collect(one);
        // Hidden libraries, and whatever is neither a VI nor a library, aren't followed; what they
        // use is found just when something else leads there.
        for (LinkObj* const one : refees)
            if (one->GetVI() || (one->IsKindOf(kLibraryLink) && !static_cast<QXLibrary*>(one)->isHidden)) Collect(one);
        const VirtualInstrument* const vi = object->GetVI();
        // A class doesn't append itself; the call that found it does, after its own object. If VI
        // A uses VI B and class C, and these use nothing, the order is B, A, C. VIs with private
        // data are followed but not listed.
        if (!object->IsKindOf(kClassLink) && !(vi && vi->flags2 & vi2PrivateData)) Append(object);
        for (LinkObj* const one : classes) Append(one);
    }
    std::vector<LinkObj*> packed, libraries, others;

private:
    void Append(LinkObj* object) {
        // A second set is needed besides m_visited, since an object can be visited without being
        // listed, and a class can be found through several links of one object.
        if (!m_added.insert(object).second) return;
        std::vector<LinkObj*>& where = object->IsKindOf(kPackedLink)    ? packed
                                       : object->IsKindOf(kLibraryLink) ? libraries
                                                                        : others;
        where.push_back(object);
    }
    std::set<LinkObj*> m_visited, m_added;
};

MgErr SendDownloadQXLib(FPServerConnection& connection, const LinkObj& library) {
    // Counts from 1: after two libraries the next has number 3. The message carries no more than
    // this number, and sentLibraries tells what it stands for, so erasing entries would let
    // numbers occur twice.
    const auto number = static_cast<uint32_t>(connection.sentLibraries.size() + 1);
    connection.sentLibraries.emplace(number, library.GetIdentity());
    return connection.PostMessage(kFPServerDownloadQXLib, number);
}

bool IsForDebuggers(const VirtualInstrument& vi) {
    constexpr uint32_t kKinds = 0xFCD4;  // the kinds of VIs that are sent, a bit for each
    // Kind 4 is sent, since bit 4 of the mask is set, and kind 3 isn't. The test for less than 16
    // comes before the shift, which is undefined for 32 and more.
    return !vi.IsClone() && !(vi.flags2 & vi2IsInstance) && vi.GetKind() < 16 && kKinds >> vi.GetKind() & 1;
}

MgErr SendLibraries(FPServerConnection& connection, const std::vector<LinkObj*>& libraries) {
    for (const LinkObj* const one : libraries)
        if (const MgErr err = SendDownloadQXLib(connection, *one)) return err;
    return kErrNone;
}
// Tells the debugger which clones belong to which calls.
MgErr SendCloneMaps(FPServerConnection& connection) {
    for (TestSetIterator all(connection.GetAppContext()); VirtualInstrument* const vi = all.Next();) {
        // 0 when the connection doesn't know the VI; the debugger then couldn't tell whose map it
        // is.
        const uint32_t viKey = vi->HasClones() && vi->IsReentrant() ? FPServerVIRefOfVI(connection, vi) : 0;
        if (!viKey) continue;
        auto data = std::make_shared<FPData>();
        data->bytes = FlatCloneNumbers(*vi);
        if (const MgErr err = connection.PostMessage(kFPUpdateCloneMap, viKey, std::move(data))) return err;
    }
    return FPServerAttachClones(connection);
}

MgErr SendAll(FPServerConnection& connection, uint32_t requestNumber, bool* sentSome) {
    const uint64_t context = connection.GetAppContext();
    BottomUp all;
    for (LinkObj* const one : ListLinkObjs(kAnyVILink, context)) all.Collect(one->GetRealLinkObj());
    // When the setting is off, the packed libraries go in the order of the context's own list, and
    // include those that no VI led to.
    const int32_t inOrder = GetSetting("FPProtocol.Server.SendPPLsInBottomUpOrder");
    MgErr err = SendLibraries(connection, inOrder ? all.packed : ListLinkObjs(kPackedLink, context));
    if (!err) err = SendLibraries(connection, all.libraries);
    if (err) return err;
    for (const LinkObj* const one : all.others) {
        VirtualInstrument* const vi = one->GetVI();
        if (!vi || !IsForDebuggers(*vi)) continue;
        err = FPServerSendVIToClient(connection, *vi, GetVIDisplayName(vi), 0, requestNumber);
        if (err) return err;
        // Overwritten with each VI, so the last one sent stays, unless clones attached afterwards
        // replace it.
        connection.awaitedVIKey = FPServerVIRefOfVI(connection, vi);
        *sentSome = true;
    }
    return SendCloneMaps(connection);
}

MgErr TellFinished(FPServerConnection& connection) {
    // When there was nothing to send, bit 0 of debugOptions decides whether the debugger hears of
    // success or of kErrNothingToDebug.
    const bool isRight = connection.debugOptions & 1;
    return connection.PostMessage(kFPServerDbgDownloadFinished, 0, nullptr, 0, isRight ? MgErr{} : kErrNothingToDebug);
}

}  // namespace

MgErr SendDbgVIs(FPServerConnection& connection, uint32_t requestNumber) {
    bool sentSome = false;
    if (const MgErr err = SendAll(connection, requestNumber, &sentSome))
        return connection.PostMessage(kFPDownloadVIFailed, 0, std::make_shared<FPName>(), 0, err);
    // Without a VI no key is awaited, and FPServerFinishDbgDownload would have nothing to report,
    // so the end is told at once. Otherwise the debugger learns here that the last VI is on its
    // way, and of the end later.
    if (!sentSome) return TellFinished(connection);
    const MgErr err = connection.PostMessage(kFPServerDbgSentLastVI, 0);
    const int32_t prints = GetSetting("FPProtocol.PrintContextOnConnect");
    if (const QXContext* const context = prints ? QXContext::Find(connection.GetAppContext()) : nullptr)
        WriteContextContentsFile(*context, "Debugged App Finished Sending VIs", true, 0);
    return err;
}

MgErr FPServerAttachClones(FPServerConnection& connection) {
    if (!connection.isDebugging) return kErrNone;
    for (const LinkObj* const one : ListLinkObjs(kAnyVILink, connection.GetAppContext())) {
        VirtualInstrument* const master = one->GetVI();
        if (!master || master->IsClone() || !master->HasClones()) continue;
        for (VirtualInstrument* clone = master->NextClone(); clone; clone = clone->NextClone()) {
            // Clones that the connection knows already are passed over, so this can be called
            // again whenever new ones may have come.
            if (FPServerVIRefOfVI(connection, clone)) continue;
            ServedVI served;
            MgErr err = FPServerOpenVIForClient(connection, *clone, 0, &served);
            if (!err)
                err = connection.PostMessage(kFPServerAttachClone, served.record->viRef,
                                             std::make_shared<FPName>(GetVIDisplayName(clone)));
            if (err) {
                connection.Close(err);
                return err;
            }
            // The download now counts as finished when this clone's key comes back to
            // FPServerFinishDbgDownload.
            connection.awaitedVIKey = served.record->viRef;
        }
    }
    return kErrNone;
}

void FPServerFinishDbgDownload(FPServerConnection& connection, uint32_t viKey, bool attachesClones) {
    if (!connection.isDebugging || !viKey || viKey != connection.awaitedVIKey) return;
    // Attaching may move the awaited key on. If 7 is awaited and a new clone gets key 9, the call
    // with 7 ends here, and the one with 9 reports the end.
    if (attachesClones && (FPServerAttachClones(connection) || connection.awaitedVIKey != viKey)) return;
    // Set to 0 so that a repeated call with the same key doesn't report the end twice.
    connection.awaitedVIKey = 0;
    connection.PostMessage(kFPServerDbgDownloadFinished, 0);
}

static MgErr SendForOpenRef(FPServerConnection& connection, VirtualInstrument& vi,
                            std::unique_ptr<FPAsyncRef> request) {
    BottomUp all;
    if (vi.linkObj) all.Collect(vi.linkObj->GetRealLinkObj());
    MgErr err = SendLibraries(connection, all.packed);
    if (!err) err = SendLibraries(connection, all.libraries);
    for (const LinkObj* const one : all.others) {
        VirtualInstrument* const its = one->GetVI();
        // The VI itself is left out here, since it follows below by its reference, and so are VIs
        // that the connection has already.
        if (err || !its || its == &vi || FPServerVIRefOfVI(connection, its) || !IsForDebuggers(*its)) continue;
        if (!FPServerSendVIToClient(connection, *its, GetVIDisplayName(its), 0, 0))
            connection.awaitedVIKey = FPServerVIRefOfVI(connection, its);
    }
    ServedVI served;
    if (!err) err = FPServerOpenRef(connection, vi, 0, &served);
    if (err) return err;
    auto content = std::make_shared<FPSentVI>();
    const uint32_t viKey = served.record->viRef;
    if (request) {
        // The owner is set before the request is moved into the connection's table. The cookie
        // that the table returns travels with the message and names the request.
        request->owner = viKey;
        content->cookie = connection.requests.Add(std::move(request));
    }
    err = connection.PostMessage(kFPServerExecOpenVIRef, viKey, std::move(content));
    if (err) FPServerReleaseVIRef(connection, viKey);
    // Comes last, since a clone map is sent just for VIs that have a key on this connection.
    return err ? err : SendCloneMaps(connection);
}
MgErr FPServerSendVIForOpenRef(FPServerConnection& connection, VirtualInstrument& vi,
                               std::unique_ptr<FPAsyncRef> request) {
    const MgErr err = SendForOpenRef(connection, vi, std::move(request));
    if (err) connection.PostMessage(kFPDownloadVIFailed, 0, std::make_shared<FPName>(GetVIDisplayName(&vi)), 0, err);
    return err;
}

// Loads a probe from its image. Words of the image tell the VI to probe, by the debugger's key for it, the node, and
// the slot.
static MgErr LoadProbe(FPServerConnection& connection, const AutoDSHandle<>& image, ServedVI* served,
                       ServedVI* probed) {
    enum Word { kVIKey = 2, kNode, kSlot };
    std::vector<FPBlock> blocks;
    if (!image || !FPFindImageBlocks(*image, size_t(DSGetHandleSize(image.Get())), true, &blocks)) return kErrBadArg;
    const FPVIImageInfo info = FPVIImageInfo::Read(*image);
    // Key 0 means that the image isn't for probing, and it is loaded as a plain VI. Any other key
    // must belong to a VI served on this connection.
    if (info.others[kVIKey] && !(*probed = FindServedVI(connection, info.others[kVIKey]))) return kErrBadArg;
    QualifiedName name;
    if (name.SetFromString(info.qualifiedName.empty() ? info.name : info.qualifiedName)) return kErrBadArg;
    MgErr err = kErrNone;
    const LinkIdentity identity = LinkIdentity::Intern(name, connection.GetAppContext(), nullptr);
    // Must be asked before the loading, after which the VI would be found in either case. The flag
    // later makes CloseForDebugger close the VI, not just its panel.
    const uint32_t flags =
        FindVIByIdentity(identity) ? 0u : uint32_t{kClosesWithViewer};  // the application may have the VI already
    VirtualInstrument* const vi = LoadVIFromMemImage(
        blocks[0], identity, kLoadQuietly | kLoadFailsSilently | kLoadSearchesNot | kLoadRunsNot | kLoadWithoutProgress,
        &err);
    if (!vi) return err;
    const VIHold hold(*vi);
    DataSpace* const space = probed->vi ? probed->vi->Execution().DataBlock() : nullptr;
    // The VI to probe must have a data space; without one the result is error 1. The hook comes
    // before the reference, so a probe that can't be hooked gets no key.
    if (probed->vi) err = space ? HookProbe(*vi, *space, int32_t(info.others[kNode]), int32_t(info.others[kSlot])) : 1;
    if (!err) err = FPServerOpenRef(connection, *vi, flags, served);
    if (err) return err;
    EnsureOwnObserver(*vi);
    if (LocalFPObserver* const own = FindOwnObserver(*vi)) own->SetState(kControls);
    const uint32_t viKey = served->record->viRef;
    err = AddRemoteFPObserver(*vi, connection, viKey, viKey);
    // Done for a hooked probe alone, and after the debugger's connection has become its observer.
    if (!err && space) ProbeOne(*space, int32_t(info.others[kSlot]), *vi);
    return err;
}
void FPServerReceiveProbeVI(FPServerConnection& connection, const AutoDSHandle<>& image, uint32_t requestNumber) {
    ServedVI served, probed;
    const MgErr err = LoadProbe(connection, image, &served, &probed);
    const uint32_t viKey = served.record ? served.record->viRef : 0;
    // LoadProbe can fail after it has made the reference, for instance when the observer can't be
    // added. A record in served shows that, and its reference is given back.
    if (err && viKey) FPServerReleaseVIRef(connection, viKey);
    // Goes out on failure as well, with key 0 and the error, under the number of the request.
    connection.PostMessage(kFPServerDownloadProbeAck, err ? 0 : viKey, nullptr, requestNumber, err);
    if (!err && served.vi->GetKind() == kStandardVI) FPServerAttachClones(connection);
}

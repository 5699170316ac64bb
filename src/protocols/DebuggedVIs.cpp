#include "protocols/DebuggedVIs.h"

#include <algorithm>
#include <list>
#include <set>

#include "libraries/QXLibrary.h"
#include "linker/LinkRef.h"
#include "linker/VILinkObj.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "protocols/ServedVIs.h"
#include "vi/VI.h"

namespace {

constexpr uint32_t kClassLink = FourCC("QXXC"), kPackedLink = FourCC("LIBP");
constexpr VIFlags2 vi2NotForDebuggers = MakeVIFlags2(0x8000000);
constexpr MgErr kErrNothingToDebug = 1444;

// First packed libraries, then the others, then what is in none.
class BottomUp {
public:
    void Collect(LinkObj* object) {
        if (!object || !m_visited.insert(object).second) return;
        std::vector<LinkObj*> refees, classes;
        const auto add = [&](const LinkObj& refer) {
            for (const LinkRef* const ref : refer.GetHeldLinkRefs())
                if (LinkObj* const refee = ref->GetRefee() ? ref->GetRefee()->GetRealLinkObj() : nullptr)
                    (refee->IsKindOf(kClassLink) ? classes : refees).push_back(refee);
        };
        add(*object);
        for (const LinkObj* const part : object->GetParts()) add(*part);
        std::erase_if(classes, [this](LinkObj* one) { return m_visited.contains(one); });
        for (LinkObj* const one : classes) Collect(one);
        for (LinkObj* const one : refees)
            if (one->GetVI() || one->IsKindOf(kLibraryLink)) Collect(one);
        const VirtualInstrument* const vi = object->GetVI();
        if (!object->IsKindOf(kClassLink) && !(vi && vi->flags2 & vi2NotForDebuggers)) Append(object);
        for (LinkObj* const one : classes) Append(one);
    }
    std::vector<LinkObj*> packed, libraries, others;

private:
    void Append(LinkObj* object) {
        if (!m_added.insert(object).second) return;
        std::vector<LinkObj*>& where = object->IsKindOf(kPackedLink)    ? packed
                                       : object->IsKindOf(kLibraryLink) ? libraries
                                                                        : others;
        where.push_back(object);
    }
    std::set<LinkObj*> m_visited, m_added;
};

MgErr SendDownloadQXLib(FPServerConnection& connection, const LinkObj& library) {
    const auto number = static_cast<uint32_t>(connection.sentLibraries.size() + 1);
    connection.sentLibraries.emplace(number, library.GetIdentity());
    return connection.PostMessage(kFPServerDownloadQXLib, number);
}

bool IsForDebuggers(const VirtualInstrument& vi) {
    constexpr uint32_t kKinds = 0xFCD4;  // a bit for each
    return !vi.IsClone() && !(vi.flags2 & vi2IsInstance) && vi.GetKind() < 16 && kKinds >> vi.GetKind() & 1;
}

MgErr SendAll(FPServerConnection& connection, uint32_t requestNumber, bool* sentSome) {
    const uint64_t context = connection.GetAppContext();
    BottomUp all;
    for (LinkObj* const one : ListLinkObjs(kAnyVILink, context)) all.Collect(one->GetRealLinkObj());
    int32_t inOrder = 0;
    CfgGetDefault(FourCC("Bool"), "FPProtocol.Server.SendPPLsInBottomUpOrder", &inOrder);
    for (const auto& libraries : {inOrder ? all.packed : ListLinkObjs(kPackedLink, context), all.libraries})
        for (const LinkObj* const one : libraries)
            if (const MgErr err = SendDownloadQXLib(connection, *one)) return err;
    for (const LinkObj* const one : all.others) {
        VirtualInstrument* const vi = one->GetVI();
        if (!vi || !IsForDebuggers(*vi)) continue;
        if (const MgErr err = FPServerSendVIToClient(connection, *vi, GetVIDisplayName(vi), 0, requestNumber))
            return err;
        connection.awaitedVIKey = FPServerVIRefOfVI(connection, vi);
        *sentSome = true;
    }
    return FPServerAttachClones(connection);
}

MgErr TellFinished(FPServerConnection& connection) {
    const bool isRight = connection.debugOptions & 1;
    return connection.PostMessage(kFPServerDbgDownloadFinished, 0, nullptr, 0, isRight ? MgErr{} : kErrNothingToDebug);
}

}  // namespace

MgErr SendDbgVIs(FPServerConnection& connection, uint32_t requestNumber) {
    bool sentSome = false;
    if (const MgErr err = SendAll(connection, requestNumber, &sentSome))
        return connection.PostMessage(kFPDownloadVIFailed, 0, std::make_shared<FPName>(), 0, err);
    return sentSome ? connection.PostMessage(kFPServerDbgSentLastVI, 0) : TellFinished(connection);
}

MgErr FPServerAttachClones(FPServerConnection& connection) {
    if (!connection.isDebugging) return kErrNone;
    for (const LinkObj* const one : ListLinkObjs(kAnyVILink, connection.GetAppContext())) {
        VirtualInstrument* const master = one->GetVI();
        if (!master || master->IsClone() || !master->HasClones()) continue;
        for (VirtualInstrument* clone = master->NextClone(); clone; clone = clone->NextClone()) {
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
            connection.awaitedVIKey = served.record->viRef;
        }
    }
    return kErrNone;
}

void FPServerFinishDbgDownload(FPServerConnection& connection, uint32_t viKey, bool attachesClones) {
    if (!connection.isDebugging || !viKey || viKey != connection.awaitedVIKey) return;
    if (attachesClones && (FPServerAttachClones(connection) || connection.awaitedVIKey != viKey)) return;
    connection.awaitedVIKey = 0;
    connection.PostMessage(kFPServerDbgDownloadFinished, 0);
}

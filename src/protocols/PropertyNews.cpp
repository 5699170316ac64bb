#include "protocols/PropertyNews.h"

#include <algorithm>

#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "protocols/ParamVectors.h"
#include "protocols/ServedVIs.h"
#include "qxrt/References.h"
#include "server/Above.h"
#include "server/Application.h"
#include "vi/Above.h"

namespace {

enum Id { kClass, kReserved, kUid, kSubKind, kIndex };  // words of FPPropertyCall::id

// False for properties that are references: their numbers only mean something on this machine.
bool CanBeTold(const PropEntry& entry) {
    return entry.data && entry.type && !entry.type.IsRefnum() && !(entry.flags & PropEntry::kRead);
}

// True for methods that viewers don't repeat: they write files or the clipboard, concern the program's own machine, or
// set properties by their ids, which are told separately. A viewer refuses them, whatever the other machine asks.
bool StaysWithProgram(uint32_t method) {
    // Exports of graphs, tables and pictures; dragging; tags, properties by their ids; scrolling; VIs in subpanels.
    constexpr struct {
        uint32_t first, last;
    } kMethods[] = {{0x6342800, 0x6342807}, {0x6343001, 0x6343008}, {0x393E8800, 0x393E8807}, {0x6343C00, 0x6343C01},
                    {0x6344800, 0x6344801}, {0x6337C03, 0x6337C05}, {0x6339400, 0x6339400},   {0x6331C0E, 0x6331C0E},
                    {0x6327401, 0x632740C}, {0x632A400, 0x632A407}, {0x72583C00, 0x72583C00}, {0x72583C03, 0x72583C03}};
    return std::any_of(std::begin(kMethods), std::end(kMethods),
                       [method](const auto& one) { return method >= one.first && method <= one.last; });
}

void Tell(const QXObjRef& ref, uint32_t method, const PropEntry* entries, int32_t count) {
    TCPServerPacket packet(method ? kTSObjDoMethodSend : kTSObjAttrVectorSend, 0, kTSOwnVersion);
    packet.PutLong(method);
    PutParamVector(packet, method != 0, entries, count);
    const AutoDSHandle<> bytes = packet.ReleasePacket();
    if (!bytes) return;
    auto call = std::make_shared<FPPropertyCall>();
    call->call.assign(*bytes + TSHeader::kSize, *bytes + DSGetHandleSize(bytes.Get()));
    call->id[kClass] = static_cast<uint32_t>(ref.GetClassId());
    call->id[kUid] = ref.GetObjUID();
    call->id[kSubKind] = static_cast<uint32_t>(ref.GetObjSubKind());
    call->id[kIndex] = static_cast<uint32_t>(ref.GetObjIndex());
    for (const auto& one : ObserversOf(*ref.GetVI()))
        if (one->IsActive() && one->GetConnection()->IsServingEnd())
            one->GetConnection()->PostMessage(kFPServerDoDDOAttrCall, static_cast<const RemoteFPObserver&>(*one).viKey,
                                              call);
}

}  // namespace

void TellViewersOfProperties(const QXObjRef& ref, const PropEntry* entries, int32_t count) {
    if (!HasActiveObserver(ref.GetVI())) return;
    std::vector<PropEntry> written;
    std::copy_if(entries, entries + count, std::back_inserter(written),
                 [](const PropEntry& one) { return CanBeTold(one) && !IsValueProperty(one); });
    if (!written.empty()) Tell(ref, 0, written.data(), static_cast<int32_t>(written.size()));
}
void TellViewersOfMethod(const QXObjRef& ref, const MethodRequest& request) {
    constexpr uint32_t kInsertIntoSubPanel = 0x72583C00, kRemoveFromSubPanel = 0x72583C01;
    if (!HasActiveObserver(ref.GetVI())) return;
    if (!StaysWithProgram(request.id)) Tell(ref, request.id, request.parameters, request.count);
    if (request.id == kInsertIntoSubPanel || request.id == kRemoveFromSubPanel) FPServerUpdateSubPanels(*ref.GetVI());
}

MgErr RunPropertyCall(VirtualInstrument& vi, const FPPropertyCall& call) {
    BasicObject* const object = vi.GetFPHeap() ? HeapUIDToObj(vi.GetFPHeap(), call.id[kUid]) : nullptr;
    if (!object) return kErrNoObject;
    uint32_t refnum = 0;
    const auto classId = call.id[kClass];
    MgErr err = GetObjRefnum(object, int32_t(call.id[kSubKind]), int32_t(call.id[kIndex]), classId, nullptr, &refnum);
    if (err) return err;
    if (const Held<QXObjRef> ref = ResolveQXObjRef(refnum)) {
        TCPPacketInflateHelper body(call.call.data(), call.call.size(), kTSOwnVersion, ContextOfVI(&vi));
        const uint32_t method = body.ReadLong();
        ParamVector its(method != 0);
        err = StaysWithProgram(method)
                  ? MgErr{kErrForbidden}
                  : its.Inflate(body, method ? kTSObjDoMethodSend : kTSObjAttrVectorSend, {int32_t(classId), method});
        const auto count = static_cast<int32_t>(its.Entries().size());
        const PropInfo* const row = method ? QXObjClassMethodInfo(int32_t(classId), method) : nullptr;
        uint64_t flags = row ? row->flags : 0;
        for (int32_t i = 0; i < count && !method; i++)
            flags |= QXObjPropEltFlags(int32_t(classId), its.Entries()[size_t(i)]);
        if (!err && flags & kPropNotRemote) err = kErrForbidden;
        if (!err && method) {
            MethodRequest request;
            request.options = kLocalRequest;
            request.id = method;
            request.parameters = its.Entries().data();
            request.count = count;
            err = ref->owner->ObjDoMethod(*ref, request);
        } else if (!err) {
            VectorRequest request;
            request.options = kLocalRequest | kGoOnAfterErrors;
            request.entries = its.Entries().data();
            request.count = count;
            err = ref->owner->ObjAttrVector(*ref, request);
        }
    }
    ReleaseServerRef(refnum);
    return err;
}

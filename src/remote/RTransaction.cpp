#include "remote/RTransaction.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "remote/RemoteObj.h"

namespace {

constexpr size_t kFixedSize = 16;

std::map<uint32_t, RMethodReader>& Readers() {  // filled at start-up, and only read afterwards
    static auto& readers = *new std::map<uint32_t, RMethodReader>;
    return readers;
}

}  // namespace

void RMethod::Flatten(BinDataWriter& out, const RReceiver&) const {
    out.Write(id);
    out.Write(flags);
}

MgErr RegisterRMethod(uint32_t id, RMethodReader reader) {
    return TryMgErr([&] { Readers()[id] = reader; });
}

std::shared_ptr<const RMethod> ReadRMethod(BinDataReader& in) {
    const auto id = in.Read<uint32_t>(), flags = in.Read<uint32_t>();
    if (in.Status()) return nullptr;
    const auto found = Readers().find(id);
    if (id && found != Readers().end()) return found->second(in, flags);
    if (id)
        DbgMsg(kDWarn) << "Failed to find the DeSerialize proc for ID = " << static_cast<int32_t>(id);
    else
        DbgMsg(kDWarn) << "Invalid query ID = 0";
    return nullptr;
}

MgErr RTransaction::Reset(uint64_t itsDomain, uint32_t itsServer, uint32_t itsKind, bool itsLock) {
    if (!methods.empty()) {
        DbgMsg(kDWarn) << "Can not reset RTransaction with pending methods";
        return kErrBadArg;
    }
    const bool isOtherDomain = itsDomain && itsDomain != domain, isOtherServer = itsServer && itsServer != serverRef;
    if (isOtherDomain) DbgMsg(kDWarn) << "rDomain mismtach";
    if (isOtherServer) DbgMsg(kDWarn) << "serverRef mismtach";
    kind = itsKind;
    locksUI = itsLock;
    return isOtherDomain || isOtherServer ? kErrBadArg : kErrNone;
}

bool RTransaction::Equals(const RTransaction& other) const {
    return domain == other.domain && serverRef == other.serverRef &&
           std::equal(methods.begin(), methods.end(), other.methods.begin(), other.methods.end(),
                      [](const auto& one, const auto& its) { return one->IsEqual(*its); });
}

void RTransaction::Dump(const char* prefix) const {
    static constexpr const char* kNames[] = {"kGenericTxID",
                                             "kExecDebugEventRTxID",
                                             "kChgDSNodeDBGFlagsFlagsRTxID",
                                             "kVIUpdateSStepMaskRTxID",
                                             "kSetVIPausedRTxID",
                                             "kSetVIUnPausedRTxID",
                                             "kSetVIOnRTxID",
                                             "kCallReturnedRTxID",
                                             "kSetVIExecStateRTxID-Sync",
                                             "kSetVIReservedRTxID",
                                             "kLocalGoRightsRTxID",
                                             "kUpdateDCOValueRtxID",
                                             "kGoRTxID",
                                             "kSetDSFPHeapStatusRTxID",
                                             "kClearVIReservedRTxID"};
    static_assert(std::size(kNames) == kLastTxID);
    DbgMsg(kDPrintf) << prefix << "RTransaction (" << (kind < kLastTxID ? kNames[kind] : "Bad ID")
                     << ", ref= " << DbgFmtHex("0x%08x", serverRef)
                     << "), RMethods =" << static_cast<int32_t>(methods.size()) << " ,Lock UI =" << int32_t{locksUI};
    for (const auto& method : methods) method->Dump("\t");
}

size_t RTransaction::FlatSize(const RReceiver& receiver) const {
    PreflightOutputBuf counts;
    BinDataWriter out(&counts, GetSwappingEndianizer());
    Flatten(out, receiver);
    return counts.Count();
}

void RTransaction::Flatten(BinDataWriter& out, const RReceiver& receiver) const {
    out.Write(kind);
    out.Write(uint32_t{locksUI});
    out.Write(serverRef);
    out.Write(static_cast<int32_t>(methods.size()));
    for (const auto& method : methods) method->Flatten(out, receiver);
}

std::unique_ptr<RTransaction> RTransaction::UnFlatten(uint64_t domain, const uint8_t* bytes, size_t size,
                                                      size_t* consumed) {
    if (consumed) *consumed = 0;
    MemInputBuf buffer(bytes, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    auto transaction = std::make_unique<RTransaction>();
    transaction->domain = domain;
    transaction->kind = in.Read<uint32_t>();
    transaction->locksUI = in.Read<uint32_t>() != 0;
    transaction->serverRef = in.Read<uint32_t>();
    const int32_t count = std::max(in.Read<int32_t>(), 0);
    bool isWhole = !in.Status() && static_cast<size_t>(count) <= (size - kFixedSize) / kRMethodHeaderSize;
    if (isWhole) transaction->methods.reserve(static_cast<size_t>(count));
    for (int32_t i = 0; isWhole && i < count; i++) {
        std::shared_ptr<const RMethod> method = ReadRMethod(in);
        isWhole = method && !in.Status();
        if (isWhole) transaction->methods.push_back(std::move(method));
    }
    if (!isWhole) {
        DbgMsg(kDWarn) << " RTransaction::UnFlatten failed";
        return nullptr;
    }
    if (consumed) *consumed = buffer.Position();
    return transaction;
}

MgErr RTransaction::Deliver(uint32_t sender) const {
    RemoteObj* const target = FindRemoteObj(serverRef, domain);
    if (!target || !target->Understands(*this)) return kErrBadArg;
    const std::shared_ptr<const void> held = target->Hold();
    target->NotifyObservers(*this, sender);
    return kErrNone;
}

#include "protocols/ParamVectors.h"

#include "heapobjs/ObjectProperties.h"
#include "mgcore/DebugStream.h"
#include "server/RequestTypes.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDStringBaseImp.h"
#include "typedesc/CompatibilityTypes.h"

namespace {

constexpr uint32_t kNoId = UINT32_MAX, kLongInfo = 0x08506009, kDescribesItself = 0x8;
// bytes; a short request may describe types that are huge, so their values may only take this much in all.
constexpr double kMostForNothing = 1 << 26;

bool IsPlugInOrExternalMessage(uint32_t message) {
    return (message >= kTSObjAttrVectorSendForPlugInObject && message <= kTSObjDoMethodReturnForPlugInObject) ||
           message == kTSObjDoExternalMethodSend || message == kTSObjDoExternalMethodReturn;
}

// The size of a new value of the type, with the memory that it owns.
double DefaultBytes(const TDImpPtr& type) {
    double bytes = type.DataSize();
    if (!type.ShapeCode()) return bytes;  // the type owns no memory, however many parts it has
    if (type.IsCluster()) {
        for (uint32_t i = 0; i < type.NumElts() && bytes < kMostForNothing; i++) {
            const TDImpPtr& element = GetEltTDR(type, i);
            bytes += DefaultBytes(element) - element.DataSize();
        }
    } else if (type.IsArray()) {
        double count = 1;
        for (uint32_t i = 0; i < type.NumDims(); i++) count *= std::abs(double(type.DimSize(i)));
        if (count > 0) bytes += count * DefaultBytes(GetEltTDRFromContainer(type));
    } else if (type.IsRepeatedBlock()) {
        const TDImpPtr& element = GetEltTDRFromContainer(type);
        const double size = element.DataSize();
        if (size > 0) bytes += bytes / size * (DefaultBytes(element) - size);
    } else if (type.IsStringBase()) {
        const auto& text = static_cast<const TDStringBaseImp&>(*type.Get());
        if (!text.IsVariableLength()) bytes += text.LengthLimit();
    }
    return bytes;
}

}  // namespace

bool ServesAs(const TDImpPtr& given, const TDImpPtr& wanted) {
    if ((given.IsNumeric() && wanted.IsNumeric()) || (given.IsQXObjRefnum() && wanted.IsQXObjRefnum())) return true;
    const bool haveEnums = given.HasEnum() && wanted.HasEnum();  // the two enumerations may have different items
    const uint32_t fine = kTDTypedefsDiffer | (haveEnums ? uint32_t{kTDConverts} : 0);
    return !(given.CmpTD(wanted, kCmpTypedefAloneIsFine) & ~fine);
}

ParamVector::~ParamVector() {
    for (const PropEntry& entry : m_entries)
        if (entry.data) QXDataPtr{entry.type, entry.data}.Dispose();
}

MgErr ParamVector::InflateId(TCPPacketInflateHelper& body, PropEntry* entry) {
    entry->id = body.ReadLong();
    if (entry->id == kNoId && body.PeerVersion() < kTSWithClasses) entry->flags |= PropEntry::kHasPath;
    if (!(entry->flags & PropEntry::kHasPath)) return body.Status();
    const uint32_t count = body.ReadLong();
    if (!count || count > uint32_t{kMostPropPathIds}) {
        body.Fail(kErrBadArg);
        return body.Status();
    }
    std::unique_ptr<uint32_t[]> path(new uint32_t[1 + count]);
    path[0] = count;
    for (uint32_t i = 1; i <= count; i++) path[i] = body.ReadLong();
    entry->path = reinterpret_cast<PropPath*>(path.get());
    m_paths.push_back(std::move(path));
    return body.Status();
}

MgErr ParamVector::InflateEntry(TCPPacketInflateHelper& body, uint32_t message, const Addressee& its,
                                PropEntry* entry) {
    const bool isNew = body.PeerVersion() >= kTSWithClasses;
    const uint32_t flags = body.ReadLong();
    const bool hasOwnFlags = flags & kDescribesItself;
    const bool hasInfo = hasOwnFlags || (!m_isMethod && message == kTSObjAttrVectorSendForPlugInObject);
    if (isNew && hasInfo) body.PeerVersion() < kLongInfo ? uint64_t{body.ReadLong()} : body.ReadQuad();
    // Two texts and two numbers follow that only the client's editor uses.
    if (isNew && hasOwnFlags && body.ReadLong()) {
        body.ReadPStr();
        body.ReadPStr();
        body.ReadQuad();
    }
    m_sent.push_back({isNew ? flags : uint32_t{flags != 0}, {}});
    // The property's class tells what may be done with it, never the client.
    entry->flags = m_sent.back().flags & (PropEntry::kRead | PropEntry::kHasPath);
    if (m_isMethod) {
        entry->flags &= ~uint32_t{PropEntry::kHasPath};
    } else if (const MgErr err = InflateId(body, entry)) {
        return err;
    }

    const uint32_t size = body.ReadLong();
    if (!size || body.Status()) return body.Status();
    TCPPacketInflateHelper part = body.ReadPart(size);
    const TDImpPtr type = m_sent.back().type = part.ReadTypeDescriptor();
    TDImpPtr wanted;
    if (its.classId)
        wanted = m_isMethod
                     ? QXObjClassMethodParamTD(its.classId, its.method, uint32_t(m_entries.size() - 1), nullptr, true)
                     : QXObjClassPropertyTD(its.classId, entry->id, entry->path, true);
    if (type && wanted && !ServesAs(type, wanted)) part.Fail(kErrGeneric);
    if (!part.Status()) m_defaultBytes += DefaultBytes(type);
    if (!part.Status() && m_defaultBytes > kMostForNothing) part.Fail(kErrNoMemory);
    if (part.Status()) return part.Status();
    entry->type = type;
    if (!type.DataSize()) return kErrNone;
    entry->data = DSNewPClr(type.DataSize());
    if (!entry->data) return kErrNoMemory;
    if (entry->flags & PropEntry::kRead) return type.InflateDefData(entry->data, false, true);
    part.UnFlattenData(type, entry->data);
    return part.Status();
}

MgErr ParamVector::Inflate(TCPPacketInflateHelper& body, uint32_t message, const Addressee& its) {
    constexpr size_t kSmallestEntry = 8;
    const uint32_t count = body.ReadLong();
    if (!body.Status() && !count) body.Fail(kErrNoMemory);
    if (count > body.BytesLeft() / kSmallestEntry) body.Fail(kErrBadArg);
    if (body.Status()) return body.Status();
    m_entries.reserve(count);
    m_sent.reserve(count);
    for (uint32_t i = 0; i < count; i++) {
        m_entries.emplace_back();
        if (const MgErr err = InflateEntry(body, message, its, &m_entries.back())) {
            body.Fail(err);
            return err;
        }
    }
    return kErrNone;
}

void ParamVector::Flatten(TCPServerPacket& reply, const Outcome& outcome) const {
    const uint32_t version = reply.PeerVersion();
    const bool hasAllFlags = version >= kTSWithClasses || IsPlugInOrExternalMessage(reply.Message());
    reply.PutLong(static_cast<uint32_t>(m_entries.size()));
    if (!m_isMethod) {
        reply.PutLong(static_cast<uint32_t>(outcome.errorIndex));
        reply.PutLong(static_cast<uint32_t>(outcome.error));
    }
    for (size_t i = 0; i < m_entries.size(); i++) {
        const PropEntry& entry = m_entries[i];
        const bool isRead = entry.flags & PropEntry::kRead;
        reply.PutLong(hasAllFlags ? m_sent[i].flags : uint32_t{isRead});
        if (!m_isMethod && entry.path) {
            reply.PutLong(kNoId);
            reply.PutLong(static_cast<uint32_t>(entry.path->count));
            for (int32_t id = 0; id < entry.path->count; id++) reply.PutLong(entry.path->ids[id]);
        } else if (!m_isMethod) {
            reply.PutLong(entry.id);
        }
        const size_t at = reply.BeginCounted();
        if (entry.data && entry.type) {
            reply.PutTypeDescriptor(m_sent[i].type);
            if (isRead) reply.PutData(entry.type, entry.data);
            reply.Align();
        }
        reply.EndCounted(at);
    }
    if (!m_isMethod && version >= kTSWithClasses) reply.PutErrorText(outcome.text);
}

// The client's side.

// Old servers know another number and type for the property that disables a control.
static bool HasOldForm(const PropEntry& entry, uint32_t peerVersion) {
    constexpr uint32_t kDisabled = 0x633203D, kSince = 0x09006021;
    return entry.id == kDisabled && !(entry.flags & PropEntry::kHasPath) &&
           VersionShouldMutateToCurrent(peerVersion, kSince);
}
constexpr uint32_t kOldDisabled = 0x6332001;

void PutInfoWord(TCPServerPacket& request, uint64_t word) {
    if (request.PeerVersion() < kLongInfo)
        request.PutLong(static_cast<uint32_t>(word));
    else
        request.PutQuad(word);
}
void PutParamVector(TCPServerPacket& request, bool ofMethod, const PropEntry* entries, int32_t count) {
    const bool hasOwnFlags = IsPlugInOrExternalMessage(request.Message());
    request.PutLong(static_cast<uint32_t>(count));
    for (int32_t i = 0; i < count; i++) {
        const PropEntry& entry = entries[i];
        const bool hasPath = !ofMethod && entry.flags & PropEntry::kHasPath && entry.path;
        const bool isRead = entry.flags & PropEntry::kRead;
        const bool isOld = !ofMethod && HasOldForm(entry, request.PeerVersion());
        const uint32_t flags = uint32_t{isRead} | (hasPath ? uint32_t{PropEntry::kHasPath} : 0);
        request.PutLong(hasOwnFlags ? flags | kDescribesItself : flags);
        if (hasOwnFlags) {
            PutInfoWord(request, entry.descFlags);
            request.PutLong(0);  // no texts follow
        }
        if (!ofMethod) request.PutLong(hasPath ? kNoId : isOld ? kOldDisabled : entry.id);
        if (hasPath) {
            request.PutLong(static_cast<uint32_t>(entry.path->count));
            for (int32_t id = 0; id < entry.path->count; id++) request.PutLong(entry.path->ids[id]);
        }
        const size_t at = request.BeginCounted();
        if (entry.type && entry.data) {
            uint8_t old = isOld ? static_cast<uint8_t>(QXDataPtr{entry.type, entry.data}.GetInt32()) : uint8_t{0};
            const TDImpPtr& type = isOld ? GetUInt8TDR() : entry.type;
            request.PutTypeDescriptor(type);
            if (!isRead) request.PutData(type, isOld ? &old : entry.data);
            request.Align();
        }
        request.EndCounted(at);
    }
}

static MgErr TakeId(TCPPacketInflateHelper& reply, const PropEntry& entry) {
    const uint32_t id = reply.ReadLong(), wanted = HasOldForm(entry, reply.PeerVersion()) ? kOldDisabled : entry.id;
    if (!(entry.flags & PropEntry::kHasPath) || !entry.path) return id == wanted ? kErrNone : MgErr{kErrGeneric};
    const PropPath& path = *entry.path;
    bool isSame = id == kNoId && reply.ReadLong() == static_cast<uint32_t>(path.count);
    for (int32_t i = 0; isSame && i < path.count; i++) isSame = reply.ReadLong() == path.ids[i];
    return isSame ? kErrNone : MgErr{kErrGeneric};
}

MgErr TakeParamVector(TCPPacketInflateHelper& reply, bool ofMethod, PropEntry* entries, int32_t count,
                      ParamOutcome* outcome) {
    if (reply.ReadLong() != static_cast<uint32_t>(count)) return kErrBadArg;
    if (!ofMethod) {
        outcome->errorIndex = static_cast<int32_t>(reply.ReadLong());
        outcome->error = static_cast<MgErr>(reply.ReadLong());
    }
    for (int32_t i = 0; i < count && !reply.Status(); i++) {
        const PropEntry& entry = entries[i];
        const bool isRead = entry.flags & PropEntry::kRead;
        if ((reply.ReadLong() & PropEntry::kRead) != uint32_t{isRead}) return kErrGeneric;
        if (!ofMethod)
            if (const MgErr err = TakeId(reply, entry)) return err;
        const uint32_t size = reply.ReadLong();
        if (!size) continue;
        TCPPacketInflateHelper part = reply.ReadPart(size);
        if (!isRead || !entry.data) continue;
        const TDImpPtr type = part.ReadTypeDescriptor();
        if (!ofMethod && HasOldForm(entry, reply.PeerVersion())) {
            uint8_t old = 0;
            part.UnFlattenData(GetUInt8TDR(), &old);
            if (part.Status()) return part.Status();
            QXDataPtr{entry.type, entry.data}.SetInt32(old);
            continue;
        }
        constexpr uint32_t kSameBytes = kTDTypedefsDiffer;
        if (type && type.CmpTD(entry.type, kCmpTypedefAloneIsFine) & ~kSameBytes) return kErrGeneric;
        part.UnFlattenData(entry.type, entry.data);
        if (part.Status()) return part.Status();
    }
    if (!ofMethod && reply.PeerVersion() >= kTSWithClasses && !reply.Status()) outcome->text = reply.ReadErrorText();
    return reply.Status();
}

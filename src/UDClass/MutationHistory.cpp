#include "UDClass/MutationHistory.h"

#include <algorithm>
#include <tuple>

#include "data/XMLDataReader.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "wuq_shared/zd/pemso/TextEncoding.h"

static constexpr MgErr kErrNewer = 1401, kErrUnknownVersion = 1402;

bool operator<(const ClassVersion& a, const ClassVersion& b) {
    return std::tie(a.major, a.minor, a.fix, a.build) < std::tie(b.major, b.minor, b.fix, b.build);
}

namespace {

class OwnValue : public QXDataPtr {
public:
    explicit OwnValue(const TDImpPtr& itsType) : QXDataPtr{itsType, nullptr} {}
    ~OwnValue() { Dispose(); }
    OwnValue(const OwnValue&) = delete;
    OwnValue& operator=(const OwnValue&) = delete;
};

void ListElements(const TDImpPtr& cluster, void* data, std::vector<QXDataPtr>* all) {
    for (uint32_t i = 0; i < cluster.NumElts(); i++) {
        const TDImpPtr& type = GetEltTDR(cluster, i);
        all->push_back({type, ValueAt(data, cluster.EltOffset(i))});
        if (type.IsCluster()) ListElements(type, all->back().data, all);
    }
}

// Goes through the new cluster and the map together.
struct Mutation {
    const std::vector<uint32_t>& map;
    const std::vector<QXDataPtr>& old;
    size_t next = 0;

    MgErr Run(const TDImpPtr& cluster, void* data, const void* defaults) {
        for (uint32_t i = 0; i < cluster.NumElts(); i++) {
            const TDImpPtr& type = GetEltTDR(cluster, i);
            const uint32_t offset = cluster.EltOffset(i);
            const uint32_t from = next < map.size() ? map[next++] : MutationRecord::kNew;
            void* const to = ValueAt(data, offset);
            MgErr err;
            if (from == MutationRecord::kNew)
                err = type.CopyData(ValueAt(defaults, offset), to);
            else if (from >= old.size())
                err = kErrPastEnd;
            else if (type.IsCluster())
                err = Run(type, to, ValueAt(defaults, offset));
            else
                err = old[from].type.CopyDataConvert(type, old[from].data, to);
            if (err) return err;
        }
        return kErrNone;
    }
};

}  // namespace

MutationRecord::MutationRecord(MutationRecord&& other) noexcept {
    *this = std::move(other);
}
MutationRecord& MutationRecord::operator=(MutationRecord&& other) noexcept {
    std::swap(nameKey, other.nameKey);
    std::swap(version, other.version);
    std::swap(type, other.type);
    std::swap(map, other.map);
    std::swap(defaults, other.defaults);
    std::swap(levelsAdded, other.levelsAdded);
    std::swap(levelsRemoved, other.levelsRemoved);
    return *this;
}

// padding to 4 | 4 u16 version | u8 name | type | i32 entries, u32 each | defaults, of a sound type | the parent's
// identity | u8 flags | u32 engine | long text | u8 the parent's name | u16 levels added | u16 levels removed
MgErr MutationRecord::Read(QXDataReader& reader, const LinkIdentity& udClass) {
    reader.Align(4);
    for (uint16_t* part : {&version.major, &version.minor, &version.fix, &version.build}) *part = reader.ReadUInt16();
    nameKey = reader.ReadUInt8();
    type = reader.ReadTD();
    const int32_t count = reader.ReadInt32();
    if (const MgErr err = reader.Status()) return err;
    if (!type || count < 0 || !reader.CheckCount(size_t(count), 4)) return kErrPastEnd;
    map.resize(size_t(count));
    for (uint32_t& entry : map) entry = reader.ReadUInt32();
    defaults.type = type;
    MgErr err = defaults.Allocate();
    if (!err && type.IsValid()) type.ReadData(reader, defaults.data, 1, &err);
    LinkIdentity parent;
    std::string comments;
    if (!err) err = LinkIdentity::Unflatten(reader, udClass, 0, &parent);
    if (err) return err;
    reader.ReadUInt8();
    reader.ReadUInt32();
    reader.ReadLStrString(comments);
    reader.ReadUInt8();
    levelsAdded = reader.ReadUInt16();
    levelsRemoved = reader.ReadUInt16();
    return reader.Status();
}

MgErr MutationRecord::Mutate(const QXDataPtr& before, const QXDataPtr& now) const {
    if (map.size() == 1 && map[0] == kUnchanged) return before.type.CopyDataConvert(now.type, before.data, now.data);
    if (!before.type.IsCluster() || !type.IsCluster()) return kErrPastEnd;  // others have elements elsewhere
    std::vector<QXDataPtr> old;
    ListElements(before.type, before.data, &old);
    return Mutation{map, old}.Run(type, now.data, defaults.data);
}

// The text of a value in XML, in which six bits are a character: the class's identity | padding to 4 | i32 records |
// former names. Each is read with the class as it is known so far.
std::shared_ptr<const MutationHistory> MutationHistory::Read(const std::string& text, const LinkIdentity& udClass) {
    auto history = std::make_shared<MutationHistory>();
    const MgErr err = TryMgErr([&]() -> MgErr {
        AutoDSHandle<LStrHandle> value;
        XMLDataReader xml(text.data(), text.size(), kRunningVersion, udClass.GetContext());
        if (const MgErr failed = xml.ReadData(GetStringTDR(), value.Var(), nullptr)) return failed;
        if (!value) return kErrPastEnd;
        const zd::pemso::AutoBuffer bytes =
            zd::pemso::PrintableToBytes({reinterpret_cast<const char*>((*value)->str), uint32_t((*value)->cnt)});
        MemInputBuf in(bytes.Data(), bytes.Size());
        QXDataReader reader(&in, kRunningVersion, udClass.GetContext(), GetSwappingEndianizer());
        LinkIdentity owner;
        if (const MgErr failed = LinkIdentity::Unflatten(reader, udClass, 0, &owner)) return failed;
        if (!owner.Matches(udClass)) return kErrNotFound;
        reader.Align(4);
        const int32_t count = reader.ReadInt32();
        if (count <= 0 || !reader.CheckCount(size_t(count), 24)) return kErrPastEnd;
        for (int32_t i = 0; i < count; i++) {
            MutationRecord record;
            if (const MgErr failed = record.Read(reader, udClass)) return failed;
            history->m_records.push_back(std::move(record));
        }
        return kErrNone;
    });
    if (err) DbgMsg(kDWarnInternal) << "the history of " << udClass << " cannot be read: " << err;
    if (err) return nullptr;
    std::stable_sort(history->m_records.begin(), history->m_records.end(),
                     [](const MutationRecord& a, const MutationRecord& b) {
                         if (!a.nameKey != !b.nameKey) return a.nameKey != 0;
                         return a.nameKey != b.nameKey ? a.nameKey < b.nameKey : a.version < b.version;
                     });
    return history;
}

const MutationRecord* MutationHistory::Find(const ClassVersion& version) const {
    const auto found = std::find_if(m_records.begin(), m_records.end(), [&](const MutationRecord& record) {
        return !record.nameKey && record.version == version;
    });
    return found == m_records.end() ? nullptr : &*found;
}

MgErr MutationHistory::ReadOldData(QXDataReader& reader, const ClassVersion& version, const ClassVersion& present,
                                   const TDImpPtr& type, void* data) const {
    if (present < version) return kErrNewer;  // even when the history goes on that far
    const MutationRecord* record = Find(version);
    if (!record || !Find(present)) return kErrUnknownVersion;
    if (record->levelsAdded || record->levelsRemoved) return kErrUnknownVersion;
    auto value = std::make_unique<OwnValue>(record->type);
    MgErr err = value->Allocate();
    if (!err) record->type.ReadData(reader, value->data, 1, &err);
    if (!err) err = reader.Status();
    while (!err && !(record->version == present)) {
        record++;  // the present one is there, and comes later
        auto next = std::make_unique<OwnValue>(record->type);
        err = next->Allocate();
        if (!err) err = record->Mutate(*value, *next);
        value = std::move(next);
    }
    return err ? err : value->type.CopyDataConvert(type, value->data, data);
}

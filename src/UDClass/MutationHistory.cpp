/*
 * Keeps the earlier forms of a class's own data and brings values saved in one of them to the
 * present form. Make reads the records from text, sorts them from oldest to newest and lets Link
 * find out where each takes its elements from the one before; without a usable text, one record of
 * the present class takes their place. Find then picks the record of a saved version, and
 * MutateToPresent goes on from there, record by record, to the last. Linking depends on the final
 * order, so it must follow the sorting.
 */
#include "UDClass/MutationHistory.h"

#include <algorithm>
#include <cstring>
#include <tuple>

#include "UDClass/OMUDClass.h"
#include "data/XMLDataReader.h"
#include "data/XMLDataWriter.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "qxrt/Variant.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "typedesc/BuiltinTypes.h"
#include "wuq_shared/TextEncoding.h"

bool operator<(const ClassVersion& a, const ClassVersion& b) {
    return std::tie(a.major, a.minor, a.fix, a.build) < std::tie(b.major, b.minor, b.fix, b.build);
}

// A new field has to be added here too, or it would stay behind when two records trade their
// contents.
void MutationRecord::Swap(MutationRecord& other) {
    std::swap(nameKey, other.nameKey);
    std::swap(version, other.version);
    std::swap(type, other.type);
    std::swap(map, other.map);
    std::swap(defaults, other.defaults);
    std::swap(parent, other.parent);
    std::swap(flags, other.flags);
    std::swap(engineVersion, other.engineVersion);
    std::swap(comments, other.comments);
    std::swap(parentNameKey, other.parentNameKey);
    std::swap(levelsAdded, other.levelsAdded);
    std::swap(levelsRemoved, other.levelsRemoved);
    std::swap(m_before, other.m_before);
    std::swap(m_sources, other.m_sources);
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
    // The count is checked against the remaining bytes before the map is resized, so a damaged
    // count can't ask for a huge block of memory.
    if (!type || count < 0 || !reader.CheckCount(size_t(count), 4)) return kErrPastEnd;
    map.resize(size_t(count));
    for (uint32_t& entry : map) entry = reader.ReadUInt32();
    defaults.type = type;
    MgErr err = defaults.Allocate();
    // Defaults are in the stream only for a valid type. Write has the same condition; if the two
    // differed, all fields after this one would be read from the wrong place.
    if (!err && type.IsValid()) type.ReadData(reader, defaults.data, 1, &err);
    if (!err) err = LinkIdentity::Unflatten(reader, udClass, 0, &parent);
    if (err) return err;
    parent = parent.WithPath(nullptr);
    flags = reader.ReadUInt8();
    engineVersion = reader.ReadUInt32();
    reader.ReadLStrString(comments);
    parentNameKey = reader.ReadUInt8();
    levelsAdded = reader.ReadUInt16();
    levelsRemoved = reader.ReadUInt16();
    return reader.Status();
}
MgErr MutationRecord::Write(QXDataWriter& writer, const LinkIdentity& udClass) const {
    writer.Align(4);
    for (const uint16_t part : {version.major, version.minor, version.fix, version.build}) writer.WriteUInt16(part);
    writer.WriteUInt8(nameKey);
    writer.WriteTD(type);
    writer.WriteInt32(int32_t(map.size()));
    for (const uint32_t entry : map) writer.WriteUInt32(entry);
    MgErr err = writer.Status();
    // The error so far goes in with the call, and the parent is written only if there is still
    // none.
    if (type.IsValid()) type.WriteData(writer, defaults.data, 1, &err);
    if (!err) err = parent.Flatten(writer, udClass);
    if (err) return err;
    writer.WriteUInt8(flags);
    writer.WriteUInt32(engineVersion);
    writer.WriteLStrString(comments);
    writer.WriteUInt8(parentNameKey);
    writer.WriteUInt16(levelsAdded);
    writer.WriteUInt16(levelsRemoved);
    return writer.Status();
}

namespace {

// Goes through the new cluster and the map together. A cluster that is kept has an entry in the map for itself, and one
// for each element.
template <class Sources>
struct Mutation {
    const std::vector<uint32_t>& map;
    const Sources& sources;
    const void* old;
    // The place in the map is shared by the nested calls of Run, so after an inner cluster the
    // outer one goes on behind the entries of its elements.
    size_t next = 0;

    // Say the old value is {P{p}, x}, whose elements count as P 0, p 1, x 2, and the new one is
    // {x, P{p, q}} with the map 2, 0, 1, kNew. Then x is copied from element 2, P is kept and
    // entered, p comes from element 1, and q gets its default.
    MgErr Run(const TDImpPtr& cluster, void* data, const void* defaults) {
        for (uint32_t i = 0; i < cluster.NumElts(); i++) {
            const TDImpPtr& type = GetEltTDR(cluster, i);
            const uint32_t offset = cluster.EltOffset(i);
            // Elements for which the map has no entry are treated as new. The index stays at the
            // map's size then, so it isn't used to look anything up.
            const size_t at = next < map.size() ? next++ : map.size();
            void* const to = ValueAt(data, offset);
            MgErr err;
            if (at == map.size() || map[at] == MutationRecord::kNew)
                err = type.CopyData(ValueAt(defaults, offset), to);
            else if (!sources[at].type)
                err = kErrPastEnd;
            else if (type.IsCluster())
                err = Run(type, to, ValueAt(defaults, offset));
            else
                err = sources[at].type.CopyDataConvert(type, ValueAt(old, sources[at].offset), to);
            if (err) return err;
        }
        return kErrNone;
    }
};

}  // namespace

MgErr MutationRecord::Mutate(const void* before, void* now) const {
    // With nothing rearranged, the value is converted as a whole, and the map isn't needed. The
    // type before is set by Link, so this can't be called for the first record, which has none.
    if (IsUnchanged()) return m_before.CopyDataConvert(type, before, now);
    // Only clusters have elements in the same places.
    if (!m_before.IsCluster() || !type.IsCluster()) return kErrPastEnd;
    return Mutation<decltype(m_sources)>{map, m_sources, before}.Run(type, now, defaults.data);
}

// The text is a value in XML, with six bits for each character: the class's identity | padding to 4 | i32 records | u8
// former names, long texts. Each record is read with the help of the earlier ones.
MgErr MutationHistory::Read(const std::string& text, const LinkIdentity& udClass) {
    AutoDSHandle<LStrHandle> value;
    XMLDataReader xml(text.data(), text.size(), kRunningVersion, udClass.GetContext());
    if (const MgErr err = xml.ReadData(GetStringTDR(), value.Var(), nullptr)) return err;
    if (!value) return kErrPastEnd;
    const zd::pemso::AutoBuffer bytes =
        zd::pemso::PrintableToBytes({reinterpret_cast<const char*>((*value)->str), uint32_t((*value)->cnt)});
    MemInputBuf in(bytes.Data(), bytes.Size());
    QXDataReader reader(&in, kRunningVersion, udClass.GetContext(), GetSwappingEndianizer());
    LinkIdentity owner;
    if (const MgErr err = LinkIdentity::Unflatten(reader, udClass, 0, &owner)) return err;
    // A text that belongs to another class is refused.
    if (!owner.Matches(udClass)) return kErrNotFound;
    reader.Align(4);
    const int32_t count = reader.ReadInt32();
    // Zero records are an error as well. Make relies on this when it looks at the last record
    // after a successful reading.
    if (count <= 0 || !reader.CheckCount(size_t(count), 24)) return kErrPastEnd;
    for (int32_t i = 0; i < count; i++) {
        MutationRecord record;
        if (const MgErr err = record.Read(reader, udClass)) return err;
        m_records.push_back(std::move(record));
    }
    // The loop also ends at the first error of the reader, which is then returned.
    for (uint32_t left = reader.ReadUInt8(); left && !reader.Status(); left--)
        reader.ReadLStrString(m_formerNames.emplace_back());
    return reader.Status();
}

MgErr MutationHistory::Write(const LinkIdentity& udClass, std::string* text) const {
    HandleOutputBuf out(4096);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    // Read compares this identity with that of its class before it takes any record.
    if (const MgErr err = udClass.Flatten(writer, udClass)) return err;
    writer.Align(4);
    writer.WriteInt32(int32_t(m_records.size()));
    for (const MutationRecord& record : m_records)
        if (const MgErr err = record.Write(writer, udClass)) return err;
    // The number of names takes one byte, like the name key that points into the list.
    writer.WriteUInt8(uint8_t(m_formerNames.size()));
    for (const std::string& name : m_formerNames) writer.WriteLStrString(name);
    if (const MgErr err = writer.Status()) return err;
    const AutoDSHandle<> bytes(out.ReleaseHandle(true));
    return TryMgErr([&]() -> MgErr {
        const zd::pemso::NarrowString printable =
            zd::pemso::BytesToPrintable({*bytes, uint32_t(DSGetHandleSize(bytes.Get()))});
        AutoDSHandle<LStrHandle> value, xml;
        if (const MgErr err = LStrFromPtr(value.Var(), int32_t(printable.end() - printable.begin()), printable.begin()))
            return err;
        if (const MgErr err = WriteDataAsXMLString(xml.Var(), GetStringTDR(), value.Var())) return err;
        *text = LStrHandleToStdString(xml.Get());
        return kErrNone;
    });
}

MgErr MutationHistory::TakePresent(const OMUDClass& udClass) {
    // The root has no parent to record, and the data of a placeholder's class aren't known.
    if (!udClass.GetParentClass() || udClass.IsPlaceholder()) {
        DbgMsg(kDWarnInternal) << "do not ever request mutation history for ultimate base class or placeholder";
        return kErrGeneric;
    }
    MutationRecord record;
    record.version = udClass.Version();
    record.type = udClass.LevelTD();
    record.defaults.type = record.type;
    record.parent = udClass.GetParentClass()->Identity().WithPath(nullptr);
    record.engineVersion = kRunningVersion;
    MgErr err = record.defaults.Allocate();
    // A class that adds no data has no place in the default value from which to copy.
    if (!err && udClass.LevelIndex() >= 0)
        err = record.type.CopyData(
            ValueAt(const_cast<OMUDClass&>(udClass).DefaultInst()->data, size_t(udClass.LevelOffset())),
            record.defaults.data);
    // A reading that failed midway may have left records and names behind. They go, so that the
    // present record stands alone.
    m_records.clear();
    m_formerNames.clear();
    if (!err) m_records.push_back(std::move(record));
    return err;
}

// Lists a cluster before its own elements, the order in which the entries of a map count. For {x,
// {p, q}, y} this gives x 0, the inner cluster 1, p 2, q 3 and y 4. Offsets are sums from the
// outermost cluster on.
static void ListElements(const TDImpPtr& cluster, uint32_t base, std::vector<std::pair<TDImpPtr, uint32_t>>* all) {
    for (uint32_t i = 0; i < cluster.NumElts(); i++) {
        const TDImpPtr& type = GetEltTDR(cluster, i);
        const uint32_t offset = base + cluster.EltOffset(i);
        all->emplace_back(type, offset);
        if (type.IsCluster()) ListElements(type, offset, all);
    }
}

// Finds for each record where the data of the record before have the elements that it takes.
void MutationHistory::Link(const OMUDClass& udClass) {
    // Tells MutateToPresent whether the last record has the very type of the class, so that its
    // result needs no further conversion.
    m_endsAsClass = !m_records.back().type.CmpTD(udClass.LevelTD());
    for (size_t i = 1; i < m_records.size(); i++) {
        MutationRecord& record = m_records[i];
        record.m_before = m_records[i - 1].type;
        std::vector<std::pair<TDImpPtr, uint32_t>> elements;
        if (record.m_before.IsCluster()) ListElements(record.m_before, 0, &elements);
        // An entry outside the old elements gets a source without a type. Mutation looks for kNew
        // first and reports any other such entry as an error.
        for (const uint32_t entry : record.map)
            record.m_sources.push_back(entry < elements.size()
                                           ? MutationRecord::Source{elements[entry].first, elements[entry].second}
                                           : MutationRecord::Source{});
        // Ends up as the last record that changed the form of the data. If records 1 and 3 of five
        // did so, it is 3, and the data of records 3 and 4 look alike.
        if (!record.IsUnchanged() || record.type.CmpTD(record.m_before)) m_firstLikePresent = i;
    }
}

using Key = std::pair<uint8_t, const ClassVersion&>;
// Key 0 stands for the present name and sorts after all former ones, so keys 2, 0, 1 come out as
// 1, 2, 0. Under the same name the version decides.
static bool ComesBefore(const Key& a, const Key& b) {
    if (a.first != b.first) return !b.first || (a.first && a.first < b.first);
    return a.second < b.second;
}
// The key refers to the version inside the record, so it mustn't outlive that record.
static Key KeyOf(const MutationRecord& record) {
    return {record.nameKey, record.version};
}

std::shared_ptr<const MutationHistory> MutationHistory::Make(const std::string& text, const OMUDClass& udClass) {
    const auto history = std::make_shared<MutationHistory>();
    MgErr err =
        text.empty() ? MgErr{kErrNotFound} : TryMgErr([&] { return history->Read(text, udClass.FirstIdentity()); });
    if (err && !text.empty())
        DbgMsg(kDWarnInternal) << "the history of " << udClass.Identity() << " cannot be read: " << err;
    std::vector<MutationRecord>& records = history->m_records;
    if (!err)
        std::stable_sort(records.begin(), records.end(),
                         [](const auto& a, const auto& b) { return ComesBefore(KeyOf(a), KeyOf(b)); });
    // After sorting, the last record has to bear the present name and version, as every conversion
    // ends there. If it doesn't, the old records are given up, and Find knows the present version
    // only.
    if (err || records.back().nameKey || !(records.back().version == udClass.Version()))
        err = TryMgErr([&] { return history->TakePresent(udClass); });
    if (!err) err = TryMgErr([&] { history->Link(udClass); });
    // Once returned, the history is constant and can be shared. Null means that not even the
    // present record could be made or linked.
    return err ? nullptr : history;
}

// The value must have the form of the given record. From the first of three records it passes
// through the second into a temporary value, and then through the third. If the record is the last
// one already, only the conversion at the end is left.
MgErr MutationHistory::MutateToPresent(const MutationRecord& record, const void* value, const TDImpPtr& type,
                                       void* now) const {
    std::unique_ptr<QXLocalValue> last;  // owns the value
    const MutationRecord *at = &record, *const present = &m_records.back();
    while (at != present) {
        at++;
        // The last step can write straight into the result when the types are equal, which saves a
        // temporary value and a conversion.
        if (at == present && m_endsAsClass) return at->Mutate(value, now);
        MgErr err;
        auto next = std::make_unique<QXLocalValue>(at->type, &err);
        if (!err) err = next->InitDefault();
        if (!err) err = at->Mutate(value, next->data);
        if (err) return err;
        // The step above has read from the previous temporary value, so that one may be freed only
        // now. After this, value must point into the new one.
        last = std::move(next);
        value = last->data;
    }
    return at->type.CopyDataConvert(type, value, now);
}

const MutationRecord* MutationHistory::Find(uint8_t nameKey, const ClassVersion& version) const {
    const Key wanted{nameKey, version};
    // The binary search needs the records in the order of ComesBefore, which Make has set up.
    const auto found = std::lower_bound(m_records.begin(), m_records.end(), wanted,
                                        [](const MutationRecord& a, const Key& b) { return ComesBefore(KeyOf(a), b); });
    // The search gives the first record that doesn't come before the wanted key. It is a match
    // only if the key doesn't come before it either; otherwise this version isn't recorded.
    return found == m_records.end() || ComesBefore(wanted, KeyOf(*found)) ? nullptr : &*found;
}
std::string MutationHistory::FormerName(uint8_t nameKey) const {
    // Keys count from 1, so key 1 is the first name in the list. Key 0 and keys beyond the list
    // give an empty text.
    return nameKey && nameKey <= m_formerNames.size() ? m_formerNames[size_t{nameKey} - 1] : std::string();
}
MgErr MutationHistory::ToG(UHandle* array) const {
    const TDImpPtr& type = GetMutationRecordTDR();
    const QXDataPtr all{GetMutationHistoryTDR(), array};
    return TryMgErr([&]() -> MgErr {
        if (const MgErr err = QXDataPtr(all).SetArraySize(int32_t(m_records.size()))) return err;
        for (size_t i = 0; i < m_records.size(); i++) {
            const MutationRecord& record = m_records[i];
            void* const at = all.Element(int32_t(i)).data;
            // Gives an element of the present record by its index in the record's type. The
            // indexes below are bound to the order of elements in GetMutationRecordTDR and must
            // change with it.
            const auto element = [&](uint32_t index) {
                return QXDataPtr{GetEltTDR(type, index), ValueAt(at, type.EltOffset(index))};
            };
            const uint16_t version[] = {record.version.major, record.version.minor, record.version.fix,
                                        record.version.build};
            // Copies the four numbers in one go, which requires that this element holds four
            // 16-bit numbers side by side.
            std::memcpy(element(0).data, version, sizeof version);
            const auto number = [&](uint32_t index, uint32_t value) { element(index).SetInt32(int32_t(value)); };
            number(1, record.nameKey);
            // The type of the defaults can differ from record to record, so they go into a variant
            // together with their type.
            MgErr err =
                QxVariantSetContents(static_cast<QxVariant**>(element(2).data), record.defaults.data, &record.type);
            if (!err) err = element(3).SetArraySize(int32_t(record.map.size()));
            // The array has its size by now; if setting that failed, the loop doesn't start.
            for (size_t j = 0; !err && j < record.map.size(); j++)
                std::memcpy(element(3).Element(int32_t(j)).data, &record.map[j], sizeof record.map[j]);
            if (!err) err = element(4).SetString(record.parent.GetDisplayString());
            number(6, record.engineVersion);
            if (!err) err = element(7).SetString(record.comments);
            number(8, record.flags);
            number(9, record.parentNameKey);
            number(10, record.levelsAdded);
            number(11, record.levelsRemoved);
            if (err) return err;
        }
        return kErrNone;
    });
}

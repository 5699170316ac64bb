/*
 * Makes, copies, compares and frees single values of a type, and shares one table of these
 * functions among the collections of that type. GetGDataDispatchTable looks a type up in a
 * registry under a mutex and either adds a reference or registers a new table; Release gives the
 * reference back, and the last one removes the table. The registry's mutex has to exist before the
 * first lookup. The end of the code holds the order of strings and a conversion between types that
 * writes a value and reads it back.
 */
#include "tdcore/GDataDispatchTable.h"

#include <algorithm>
#include <cstring>
#include <map>

#include "mgcore/MemoryManager.h"
#include "mgcore/ThMutex.h"
#include "tdcore/Above.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDUtilityCompare.h"

namespace {

ThMutex gTDRToGDataDispatchTableMapMutex;  // guards the registry and the last release of a table
std::map<const TDImp*, GDataDispatchTable*>& Registry() {  // keyed by types, which are interned
    static std::map<const TDImp*, GDataDispatchTable*> registry;
    return registry;
}

}  // namespace

void InitGDataDispatchTableRegistry() {
    ThMutexCreate(&gTDRToGDataDispatchTableMapMutex, "gTDRToGDataDispatchTableMapMutex");
}
void UninitGDataDispatchTableRegistry() {
    ThMutexDestroy(gTDRToGDataDispatchTableMapMutex);
    gTDRToGDataDispatchTableMapMutex = nullptr;
}

GDataDispatchTable::~GDataDispatchTable() = default;

MgErr GDataDispatchTable::NewData(GData* data) {
    if (!data) return kErrBadArg;
    if (*data) return kErrNone;
    GData made = DSNewPClr(m_type.DataSize());
    if (!made) return kErrNoMemory;
    // Without a shape code the cleared bytes already are the default value.
    const MgErr err = m_type.ShapeCode() ? m_type.InflateDefData(made, false, true) : MgErr{kErrNone};
    *data = made;
    // The block is handed to the caller's variable first, so that DisposeData can free it and set
    // the variable back to null.
    if (err) DisposeData(data);
    return err;
}
MgErr GDataDispatchTable::ResetData(void* data) { return data ? m_type.ResetToDefaultData(data) : MgErr{kErrBadArg}; }
void GDataDispatchTable::DisposeDataInPlace(void* data) {
    if (data) m_type.DeflateDataEx(data, true);
}
void GDataDispatchTable::DisposeData(GData* data) {
    if (!data || !*data) return;
    // What the value owns must go before the block, which holds the pointers to it.
    m_type.DeflateDataEx(*data, true);
    DSDisposePtr(static_cast<UPtr>(*data));
    *data = nullptr;
}
MgErr GDataDispatchTable::CopyData(const void* source, void* destination) {
    return source && destination ? m_type.CopyData(source, destination, 0, m_type.TagTD()) : MgErr{kErrBadArg};
}
bool GDataDispatchTable::IsEqual(const void* a, const void* b) { return !CompareDataTDR(m_type, a, b, 1, 1); }
int32_t GDataDispatchTable::Compare(const void* a, const void* b) { return CompareDataTDR(m_type, a, b, 1, 0); }
// Goes through the virtual Compare, so a table that replaces Compare changes this order and that
// of the functor too.
bool GDataDispatchTable::LessThan(const void* a, const void* b) { return Compare(a, b) < 0; }
const TriStateCompareFunctor& GDataDispatchTable::GetCompareFunctor() { return m_functor; }

GDataDispatchTable* GetGDataDispatchTable(const TDImpPtr& type, const void* operations) {
    const TDImpPtr shared = type.Canonical();
    if (!shared) return nullptr;
    ThMutexScope lock(gTDRToGDataDispatchTableMapMutex);
    const auto found = Registry().find(shared.Get());
    if (found != Registry().end()) {
        found->second->AddRef();
        return found->second;
    }
    // The operations matter only when the table is made; later callers get the registered table
    // whatever they pass. A new table starts with one reference, which belongs to the caller.
    GDataDispatchTable* const table = NewGDataDispatchTable(shared, operations);
    if (!table) return nullptr;
    try {
        Registry().emplace(shared.Get(), table);
    } catch (const std::bad_alloc&) {
        // The lock is still held and the table is not in the registry, so nobody else can have it
        // and it needs no Release.
        delete table;
        return nullptr;
    }
    return table;
}

void GDataDispatchTable::Release() {
    {
        ThMutexScope lock(gTDRToGDataDispatchTableMapMutex);
        // The count drops under the registry's mutex. Otherwise a lookup could find the table
        // after its count reached zero and hand out a table that is about to be deleted.
        if (__atomic_sub_fetch(&m_references, 1, __ATOMIC_ACQ_REL)) return;
        Registry().erase(m_type.Get());
    }
    delete this;
}

int32_t CompareLStrHandles(LStrHandle a, LStrHandle b) {
    if (a == b) return 0;
    const int32_t aCount = a ? (*a)->cnt : 0, bCount = b ? (*b)->cnt : 0;
    const int32_t common = std::min(aCount, bCount);
    // The test for a common part also keeps null handles from being followed. For "ab" and "abc"
    // the first 2 bytes are equal, so the counts decide: 2 - 3 = -1.
    const int32_t order = common > 0 ? std::memcmp((*a)->str, (*b)->str, static_cast<size_t>(common)) : 0;
    return order ? order : aCount - bCount;
}

const TriStateCompareFunctor& GetLStrHandleCompareFunctor() {
    static const struct final : TriStateCompareFunctor {
        int32_t Compare(const void* a, const void* b) const override {
            return CompareLStrHandles(*static_cast<const LStrHandle*>(a), *static_cast<const LStrHandle*>(b));
        }
    } functor;
    return functor;
}

MgErr CopyDataByFlattening(const TDImpPtr& sourceType, const void* source, const TDImpPtr& destinationType,
                           void* destination) {
    const uint32_t version = GetRunningVersion();
    PersistTDData written(version);
    HandleOutputBuf out(4096);
    TDDataWriter writer(&written, &out, GetSwappingEndianizer());
    MgErr err = kErrNone;
    sourceType.WriteData(writer, source, 1, &err);
    if (err || writer.Status()) return err ? err : writer.Status();
    AutoDSHandle<> bytes(out.ReleaseHandle(true));
    MemInputBuf in(*bytes, static_cast<size_t>(DSGetHandleSize(bytes.Get())));
    // The reader must use the same version and byte order as the writer above, or it would misread
    // the bytes.
    TDDataReader reader(&in, version, FindFirstContext(destinationType), GetSwappingEndianizer());
    destinationType.ReadData(reader, destination, 1, &err);
    return err ? err : reader.Status();
}

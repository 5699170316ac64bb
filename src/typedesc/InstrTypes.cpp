#include "typedesc/InstrTypes.h"

#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResFile.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDDictionary.h"
#include "tdcore/TypeManager.h"

TypeManager* gTypeManager;

namespace {

// Versions that VIs were saved by.
constexpr uint32_t kFirstWithTypeTable = 0x08002082, kFirstWithPresentTable = 0x08002124;
constexpr MgErr kErrTooOld = 1126;

}  // namespace

TDImpPtr TypeInContext(const TDImpPtr& type, uint64_t context) {
    if (!type.ContainsContext()) return type;
    const TDImpPtr copy = type.StrippedCopy();
    copy.SetContextAll(context);
    return copy.Canonical();
}

MgErr NewTypeManager() {
    gTypeManager = new (std::nothrow) TypeManager;
    return gTypeManager ? kErrNone : kErrNoMemory;
}
void DisposeTypeManager() {
    delete gTypeManager;
    gTypeManager = nullptr;
}

TypeManager::Record* TypeManager::Find(IVITypes& vi) const {
    const uint32_t index = vi.TypeRecIndex();
    if (index >= m_records.size()) return nullptr;
    Record* record = m_records[index].get();
    if (record->vi != vi.Master()) {
        DbgMsg(kDPrintf) << "Error: FindInstrTypeRec: cached idx invalid";
        return nullptr;
    }
    // Written only when it changes: other threads read it all the time.
    if (__atomic_load_n(&m_last, __ATOMIC_RELAXED) != record) __atomic_store_n(&m_last, record, __ATOMIC_RELEASE);
    return record;
}

TypeManager::Record* TypeManager::FindOrReport(const TypedHeap& heap) const {
    if (heap.kind != FourCC("FPHP")) {
        DbgMsg(kDWarn) << "The heap is bogus.";
        return nullptr;
    }
    Record* record = heap.vi ? Find(*heap.vi) : nullptr;
    if (!record) DbgMsg(kDWarnInternal) << "Could not find the instr type rec.";
    return record;
}

const TDImpPtr& TypeManager::LookUp(const TypedHeap& heap, uint32_t index) const {
    const Record* record = FindOrReport(heap);
    return record ? record->types->GetTD(Position(index)) : GetEmptyTDR();
}

void TypeManager::Reindex(size_t from) {
    for (size_t i = from; i < m_records.size(); i++) m_records[i]->vi->SetTypeRecIndex(static_cast<uint32_t>(i));
}

MgErr TypeManager::NewInstrTypeRec(IVITypes& vi) {
    try {
        m_records.push_back(std::make_unique<Record>(Record{vi.Master(), std::make_unique<TMTypeList>()}));
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    Reindex(m_records.size() - 1);
    return kErrNone;
}

MgErr TypeManager::RemoveInstrTypeRec(IVITypes& vi) {
    if (!Find(vi)) return kErrGeneric;
    const size_t index = vi.TypeRecIndex();
    __atomic_store_n(&m_last, nullptr, __ATOMIC_RELEASE);
    m_records[index]->vi->SetTypeRecIndex(kNoRecord);
    m_records.erase(m_records.begin() + static_cast<ptrdiff_t>(index));
    Reindex(index);
    return kErrNone;
}

MgErr TypeManager::AddType(IVITypes& vi, const TDImpPtr& type, uint32_t* index) {
    Record* record = Find(vi);
    if (!record) {
        DbgMsg(kDWarnInternal) << "Could not find the instr type rec.";
        return kErrBadArg;
    }
    int32_t id = 0;
    const MgErr err = record->types->Insert(type, &id);
    if (!err && index) *index = static_cast<uint32_t>(id);
    return err;
}

MgErr TypeManager::SetTypeIn(const TypedHeap& heap, uint32_t index, const TDImpPtr& type) {
    Record* record = FindOrReport(heap);
    if (!record) return kErrBadArg;
    return record->types->SetTD(static_cast<int32_t>(index), TypeInContext(type, record->vi->Context()));
}

MgErr TypeManager::SetType(const TypedHeap& heap, uint32_t index, const TDImpPtr& type) {
    if (type) return SetTypeIn(heap, index, type);
    DbgMsg(kDWarn) << "chgtosrc on null! VI = " << static_cast<const void*>(heap.vi);
    return kErrBadArg;
}
MgErr TypeManager::SetCanonicalType(const TypedHeap& heap, uint32_t index, const TDImpPtr& type) {
    return SetType(heap, index, type.Canonical());
}
MgErr TypeManager::ClearType(const TypedHeap& heap, uint32_t index) {
    return SetTypeIn(heap, index, TDImpPtr());
}

uint32_t TypeManager::CopyTypeToHeap(const TypedHeap& to, const TypedHeap& from, uint32_t index) {
    const TDImpPtr type = index ? GetTDRFromTypeIndex(from, index) : GetVoidTDR();
    if (!type) {
        DbgMsg(kDWarn) << "The type descriptor is null.";
        return 0;
    }
    if (const uint64_t context = type.FirstContext(); context && from.vi && context != from.vi->Context())
        DbgMsg(kDWarn) << "Context mismatch in original type between " << context << " and " << from.vi->Context();
    uint32_t copy = 0;
    if (!to.vi || AddType(*to.vi, TypeInContext(type, to.vi->Context()), &copy)) return 0;
    return copy;
}

MgErr TypeManager::LoadVIDataTypes(IVITypes& vi, int32_t resourceId, ResChain& file) {
    Resource* resource = nullptr;
    if (const MgErr err = file.Get(FourCC("DTHP"), resourceId, &resource)) return err;
    const uint32_t version = vi.SavedVersion();
    if (version < kFirstWithTypeTable) return kErrTooOld;
    if (version < kFirstWithPresentTable) {
        DbgMsg(kDWarn)
            << "You are trying to load a VI (" << vi.PathText().c_str()
            << ") that was last saved between versions 8.0d82 and 8.0d123, inclusive.  This VI contains "
               "TDIter32s, which are no longer supported.  Please save your VI in Qarnix 8.0 and then reload "
               "it in this post-8.0 version.";
        return kErrGeneric;
    }
    const UHandle saved = resource->GetHandle();
    if (!saved) return kErrNoMemory;
    PersistTDData persist(vi.LibraryTypes() ? vi.LibraryTypes() : vi.OwnTypes(), vi.Context(), version);
    auto types = std::make_unique<TMTypeList>();
    if (const MgErr err = UnFlattenListOfTypes(persist, saved, *types, nullptr, false)) return err;
    Record* record = FindOrReport({&vi, FourCC("FPHP")});
    if (!record) return kErrBadArg;
    record->types = std::move(types);
    return kErrNone;
}

// The lines end in a backslash and an n: the stream makes one message of them.
void DumpTDDictionaryStats(DebugStream& stream) {
    for (const ITDDictionary* dictionary : GetRegisteredDictionaries())
        stream << DbgFmtNum("%8d", dictionary->Count()) << " items in the " << dictionary->Name() << " dictionary.\\n";
    constexpr uint32_t kCounted = 5;
    uint32_t counts[kCounted + 1] = {};
    std::vector<uint32_t> others;
    GetTDDictionary().ForEachBucket([&](uint32_t size) {
        if (size <= kCounted)
            counts[size]++;
        else
            others.push_back(size);
    });
    for (uint32_t size = 1; size <= kCounted; size++)
        stream << "  " << counts[size] << " buckets with " << size << " elements\\n";
    for (const uint32_t size : others) stream << "  other bucket with " << size << " elements\\n";
}

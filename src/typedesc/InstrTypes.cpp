/*
 * Keeps, for each VI, the table that turns the type indices of its panel objects into types. The
 * table hangs on the master VI, so clones share it, and a heap must be a front panel with a VI
 * before its table is used. A table must be made before types can be added, set or loaded. Types
 * that are set in a table or copied between heaps first pass through TypeInContext, which binds
 * them to the context of the receiving VI.
 */
#include "typedesc/InstrTypes.h"

#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDDictionary.h"
#include "tdcore/TypeManager.h"

TypeManager* gTypeManager;

namespace {

// Versions of the engine that saved a VI.
constexpr uint32_t kFirstWithTypeTable = 0x08002082, kFirstWithPresentTable = 0x08002124;

}  // namespace

// The binding is done on a copy, because interned types are shared with other holders. Canonical
// then interns the result again.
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
// The tables belong to their VIs, so they outlive the manager.
void DisposeTypeManager() {
    delete gTypeManager;
    gTypeManager = nullptr;
}

TMTypeList* TypeManager::FindOrReport(const TypedHeap& heap) {
    if (heap.kind != FourCC("FPHP")) {
        DbgMsg(kDWarn) << "The heap is bogus.";
        return nullptr;
    }
    TMTypeList* types = heap.vi ? Find(*heap.vi) : nullptr;
    if (!types) DbgMsg(kDWarnInternal) << "Could not find the instr type rec.";
    return types;
}

// Serves what the inline lookup can't answer from the VI's own pointer: clones, whose table is at
// their master, and heaps to be reported.
const TDImpPtr& TypeManager::LookUp(const TypedHeap& heap, uint32_t index) {
    const TMTypeList* types = FindOrReport(heap);
    return types ? types->GetTD(Position(index)) : GetEmptyTDR();
}

// A table that exists already is replaced, which ends the validity of types looked up in it.
MgErr TypeManager::NewInstrTypeRec(IVITypes& vi) {
    vi.Master()->m_panelTypes.reset(new (std::nothrow) TMTypeList);
    return Find(vi) ? kErrNone : kErrNoMemory;
}

MgErr TypeManager::RemoveInstrTypeRec(IVITypes& vi) {
    if (!Find(vi)) return kErrGeneric;
    vi.Master()->m_panelTypes.reset();
    return kErrNone;
}

// The type is stored as given, so binding it to the VI's context is up to the caller. The index is
// written only on success.
MgErr TypeManager::AddType(IVITypes& vi, const TDImpPtr& type, uint32_t* index) {
    TMTypeList* types = FindOrReport({&vi, FourCC("FPHP")});
    if (!types) return kErrBadArg;
    int32_t id = 0;
    const MgErr err = types->Insert(type, &id);
    if (!err && index) *index = static_cast<uint32_t>(id);
    return err;
}

// Null is let through here for ClearType, while SetType refuses it. A table that was found proves
// that heap.vi isn't null.
MgErr TypeManager::SetTypeIn(const TypedHeap& heap, uint32_t index, const TDImpPtr& type) {
    TMTypeList* types = FindOrReport(heap);
    return types ? types->SetTD(static_cast<int32_t>(index), TypeInContext(type, heap.vi->Master()->Context()))
                 : MgErr{kErrBadArg};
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

// Index 0 is copied as the void type, which gets an index of its own in the target.
uint32_t TypeManager::CopyTypeToHeap(const TypedHeap& to, const TypedHeap& from, uint32_t index) {
    const TDImpPtr type = index ? GetTDRFromTypeIndex(from, index) : GetVoidTDR();
    if (!type) {
        DbgMsg(kDWarn) << "The type descriptor is null.";
        return 0;
    }
    // A mismatch is only reported, since the copy is bound to the target's context anyway.
    if (const uint64_t context = type.FirstContext(); context && from.vi && context != from.vi->Context())
        DbgMsg(kDWarn) << "Context mismatch in original type between " << context << " and " << from.vi->Context();
    uint32_t copy = 0;
    if (!to.vi || AddType(*to.vi, TypeInContext(type, to.vi->Context()), &copy)) return 0;
    return copy;
}

MgErr TypeManager::LoadVIDataTypes(IVITypes& vi, int32_t resourceId, RFReader& file) {
    const uint8_t* saved;
    uint32_t size;
    if (const MgErr err = file.GetPtr(FourCC("DTHP"), resourceId, &saved, &size)) return err;
    const uint32_t version = vi.SavedVersion();
    if (version < kFirstWithTypeTable) return kErrOlderFile;
    // Saved tables from 0x08002082 up to, but not including, 0x08002124 are refused.
    if (version < kFirstWithPresentTable) {
        DbgMsg(kDWarn)
            << "You are trying to load a VI (" << vi.PathText().c_str()
            << ") that was last saved between versions 8.0d82 and 8.0d123, inclusive.  This VI contains "
               "TDIter32s, which are no longer supported.  Please save your VI in Qarnix 8.0 and then reload "
               "it in this post-8.0 version.";
        return kErrGeneric;
    }
    PersistTDData persist(vi.LibraryTypes() ? vi.LibraryTypes() : vi.OwnTypes(), vi.Context(), version);
    auto types = std::make_unique<TMTypeList>();
    if (const MgErr err = UnFlattenListOfTypesFromBuffer(persist, saved, size, *types, nullptr, false)) return err;
    // The list is read completely before it replaces the table, so damaged data leaves the old
    // types in place.
    if (!FindOrReport({&vi, FourCC("FPHP")})) return kErrBadArg;
    vi.Master()->m_panelTypes = std::move(types);
    return kErrNone;
}

// Lines end in a backslash and an n, so that the stream makes a single message of them.
void DumpTDDictionaryStats(DebugStream& stream) {
    for (const ITDDictionary* dictionary : GetRegisteredDictionaries())
        stream << DbgFmtNum("%8d", dictionary->Count()) << " items in the " << dictionary->Name() << " dictionary.\\n";
    // Sizes 2, 2 and 7 give a count of 2 for size 2 and a line of its own for 7. Empty buckets are
    // counted but not printed.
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

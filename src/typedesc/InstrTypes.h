// The types of the objects on front panels. An object holds a small number, its type index, and each VI has a table of
// types. Index 0 is no type.
//
// Who loads, edits or disposes of a VI serialises that with all that uses the VI; other VIs are not concerned.
#pragma once
#include "typedesc/IVITypes.h"

class RFReader;

class TypeManager {
public:
    // The type of an object. The null type for an index out of range. Valid until the VI's table changes.
    const TDImpPtr& GetTDRFromTypeIndex(const TypedHeap& heap, uint32_t index) const {
        const TMTypeList* own = heap.vi && heap.kind == FourCC("FPHP") ? heap.vi->m_panelTypes.get() : nullptr;
        return own ? own->GetTD(Position(index)) : LookUp(heap, index);
    }

    MgErr NewInstrTypeRec(IVITypes& vi);     // makes an empty table
    MgErr RemoveInstrTypeRec(IVITypes& vi);  // kErrGeneric when the VI has no table
    bool HasInstrTypeRec(IVITypes& vi) const { return Find(vi) != nullptr; }

    MgErr AddType(IVITypes& vi, const TDImpPtr& type, uint32_t* index);
    // A type from another application context is bound to the VI's context.
    MgErr SetType(const TypedHeap& heap, uint32_t index, const TDImpPtr& type);
    MgErr SetCanonicalType(const TypedHeap& heap, uint32_t index, const TDImpPtr& type);
    MgErr ClearType(const TypedHeap& heap, uint32_t index);
    // The new index; 0 after a failure.
    uint32_t CopyTypeToHeap(const TypedHeap& to, const TypedHeap& from, uint32_t index);

    // Reads the table of types that was saved with the VI. kErrOlderFile for a VI of old versions, which store types
    // elsewhere.
    MgErr LoadVIDataTypes(IVITypes& vi, int32_t resourceId, RFReader& file);

private:
    static int32_t Position(uint32_t index) { return static_cast<int32_t>(index - 1); }
    static TMTypeList* Find(IVITypes& vi) { return vi.Master()->m_panelTypes.get(); }
    static TMTypeList* FindOrReport(const TypedHeap& heap);
    static const TDImpPtr& LookUp(const TypedHeap& heap, uint32_t index);
    static MgErr SetTypeIn(const TypedHeap& heap, uint32_t index, const TDImpPtr& type);
};
extern TypeManager* gTypeManager;

MgErr NewTypeManager();
void DisposeTypeManager();

inline const TDImpPtr& GetTDRFromTypeIndex(const TypedHeap& heap, uint32_t index) {
    return gTypeManager->GetTDRFromTypeIndex(heap, index);
}

// The type with all its references to an application context changed to the given context.
TDImpPtr TypeInContext(const TDImpPtr& type, uint64_t context);

class DebugStream;
void DumpTDDictionaryStats(DebugStream& stream);

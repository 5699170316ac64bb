// The data manager: default values and copies for compiled code, and the interface for other components.
#include <algorithm>
#include <cstring>

#include "data/ArrayRoutines.h"
#include "data/DataManager.h"
#include "data/datatype.h"
#include "execsys/DSHeader.h"
#include "execsys/ExecContext.h"
#include "mgcore/MGSingleton.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Variant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"
#include "typedesc/DSTM.h"

namespace {

// Passes the calls on to global functions. The leading :: is needed where the method has the same
// name as the function: without it the method would call itself without end.
class QXDataManager final : public IQXDataManager {
    bool IsDefaultDefaultValue(const TDImpPtr& type, const void* data) override {
        return ::IsDefaultDefaultValue(type, data);
    }
    size_t GetFlatDataSize(const TDImpPtr& type, const void* data, uint32_t version) override {
        return FlatDataSizeFor(type, data, version);
    }
    void GetDataStats(const void* data, uint32_t size, const TDImpPtr& type, uint64_t* handles,
                      uint64_t* bytes) override {
        // Without a place for an answer, the walk through the data is spared. Either pointer alone
        // may be null.
        if (!handles && !bytes) return;
        const ValueStats stats = CalcDataSpaceStats(data, size, type);
        if (handles) *handles = stats.handles;
        if (bytes) *bytes = stats.bytes;
    }
    bool IsAutoPreallocate(uint64_t context) override { return DataPreallocationEnabled(context); }
    UHandle FlattenToNewHandle(UHandle handle, const TDImpPtr& type, const void* data, const FlatForm& form) override {
        return ::FlattenToNewHandle(handle, type, data, form);
    }
    MgErr SetArraySizeFromTDR(const TDImpPtr& element, int32_t nDims, UHandle* array, int64_t count,
                              bool keep) override {
        return ::SetArraySizeFromTDR(element, nDims, array, count, keep);
    }
    MgErr QxVariantFlattenExp(const QxVariant* variant, LStrHandle* text, uint32_t version) override {
        return ::QxVariantFlattenExp(variant, text, version);
    }
    bool DisconnectTypeFromTypeDefs(const TDImpPtr& type, TDImpPtr* result, bool removeNames,
                                    bool voidObjectRefnums) override {
        return ::DisconnectTypeFromTypeDefs(type, result, removeNames, voidObjectRefnums);
    }
};

// Offsets count bytes from the start of the data space. The action gets the address of the slot
// and not its contents, so it can also change the slot.
template <class Do>
void ForEachSlot(void* dataSpace, const uint32_t* offsets, int32_t count, Do action) {
    for (int32_t i = 0; i < count; i++) action(reinterpret_cast<void**>(static_cast<uint8_t*>(dataSpace) + offsets[i]));
}

}  // namespace

IQXDataManager* GetQXDataManager() { return &MGSingleton<QXDataManager>(); }

// Default values.

MgErr InflateDefDataDSTM(const DSTM* types, uint32_t index, void* data) {
    const TDImpPtr& type = TypeAt(types, index);
    // A type with a shape code has its old contents released first, so data must already hold a
    // valid value of such a type and not raw memory.
    if (type.ShapeCode()) type.DeflateDataEx(data, true);
    return type.InflateDefData(data, false, true);
}
MgErr InflateDefDataForCINDSTM(const DSTM* types, uint32_t index, void* data) {
    // Nothing is released beforehand here, also not for types with a shape code as in
    // InflateDefDataDSTM.
    return TypeAt(types, index).InflateDefData(data, true, false);
}
MgErr ResetToDefaultDataDSTM(const DSTM* types, uint32_t index, void* data) {
    return TypeAt(types, index).ResetToDefaultData(data);
}
int64_t DeflateDataDSTM(const DSTM* types, uint32_t index, void* begin, void* end) {
    return TypeAt(types, index).DeflateData(begin, end, true);
}
int64_t DeflateSubDataDSTM(const DSTM* types, uint32_t index, void* begin, void* end) {
    return TypeAt(types, index).DeflateData(begin, end, false);
}

// Releases what the elements own and answers the sum; the array's own handle and its dimension
// sizes stay. A missing array has nothing to release and gives 0.
int64_t DeflateArrayElements(const TDImpPtr& element, int32_t nDims, UHandle* array) {
    if (!array || !*array || !element) return 0;
    // The elements begin behind one 4-byte size per dimension, rounded up to their alignment. With
    // one dimension and elements aligned to 8 bytes the header has 8 bytes, and element i is at 8
    // + i * size.
    const size_t header = element.AlignOffset(4 * nDims), size = element.DataSize();
    size_t count;
    // When the sizes don't give a usable count, no element is touched.
    if (CountArrayElts(nDims, ArraySizes(*array), header, size, &count)) return 0;
    int64_t released = 0;
    for (size_t i = 0; i < count; i++) released += element.DeflateDataEx(**array + header + i * size, true);
    return released;
}

// Copying values.

MgErr CopyDataDSTM(const DSTM* types, uint32_t index, const void* source, void* destination, uint32_t options) {
    // Copies in the current application context and with the caller's options; CopyDataTDRPtr
    // leaves both to the defaults of CopyData.
    return TypeAt(types, index).CopyData(source, destination, options, CurrentAppContext());
}
MgErr CopyDataTDRPtr(const TDImpPtr& type, const void* source, void* destination) {
    return type.CopyData(source, destination);
}

MgErr CopyString(LStrHandle source, LStrHandle* destination) {
    if (!destination) return kErrBadArg;
    // Four cleared bytes are a string with the count 0, so CopyLStr gets a valid string to work
    // on. If the copy then fails, this new string stays with the caller.
    if (!*destination) *destination = reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t)));
    return *destination ? CopyLStr(source, destination) : MgErr{kErrNoMemory};
}

// Copies an array as plain bytes into a destination of limited room, so its elements must not own
// handles. Nothing is written to the destination's block until all checks have passed.
MgErr CopyFlatPreallocArray(int32_t capacity, int32_t headerBytes, UHandle source, UHandle* destination, int32_t nDims,
                            int32_t elementSize, int32_t allocate) {
    if (!destination || capacity < 0 || headerBytes < 0 || elementSize < 0) return kErrBadArg;
    size_t size = headerBytes;
    if (source) {
        size_t count;
        if (CountArrayElts(nDims, ArraySizes(source), size, elementSize, &count)) return kErrBadArg;
        // The header and all elements together. A header of 4 bytes and 10 elements of 4 bytes
        // make 44, which the next check compares with the capacity. Without a source the size is
        // that of the header alone.
        size += count * elementSize;
    }
    if (size > static_cast<size_t>(capacity)) return kErrBadArg;
    if (!*destination) {
        // Null stands for an empty array, so with neither source nor destination there is nothing
        // to do, whatever allocate says.
        if (!source) return kErrNone;
        if (!allocate) return kErrBadArg;
        // Later callers use the capacity as a number of elements.
        *destination = DSNewHandle(std::max<size_t>(headerBytes, 4) + static_cast<size_t>(capacity) * elementSize);
        if (!*destination) return kErrNoMemory;
    }
    // A destination that exists already isn't enlarged: it must have room for the whole copy.
    if (static_cast<size_t>(DSGetHandleSize(*destination)) < size) return kErrBadArg;
    // Without a source just the header is cleared. That sets the dimension sizes to 0, which makes
    // the array empty, and leaves the bytes behind the header as they are.
    if (source)
        std::memmove(**destination, *source, size);
    else
        std::memset(**destination, 0, size);
    return kErrNone;
}

MgErr RTCAS() { return kErrNone; }

// Lists of values in a data space.

MgErr InflateDefDataListDSTM(const DSTM* types, void* dataSpace, const DataSpaceItem* items, int32_t count) {
    for (int32_t i = 0; i < count; i++) {
        void* data = static_cast<uint8_t*>(dataSpace) + items[i].offset;
        // Stops at the first failure. Values before this item are already set and stay so, later
        // ones are untouched; undoing is up to the caller.
        if (const MgErr err = TypeAt(types, items[i].typeIndex).InflateDefData(data, false, false)) return err;
    }
    return kErrNone;
}
int64_t DeflateDataListDSTM(const DSTM* types, void* dataSpace, const DataSpaceItem* items, int32_t count) {
    int64_t released = 0;
    for (int32_t i = 0; i < count; i++)
        released +=
            TypeAt(types, items[i].typeIndex).DeflateDataEx(static_cast<uint8_t*>(dataSpace) + items[i].offset, true);
    return released;
}

// The slots are overwritten without a look at their old contents, so they must not own paths.
// After a failure the later slots keep what they had: DisposePathList can clean up the whole list
// only if the slots were null before.
MgErr NewEmptyPathList(void* dataSpace, const uint32_t* offsets, int32_t count) {
    for (int32_t i = 0; i < count; i++) {
        const Path path = FEmptyPath(nullptr);
        if (!path) return kErrNoMemory;
        std::memcpy(static_cast<uint8_t*>(dataSpace) + offsets[i], &path, sizeof path);
    }
    return kErrNone;
}
void DisposePathList(void* dataSpace, const uint32_t* offsets, int32_t count) {
    ForEachSlot(dataSpace, offsets, count, [](void** slot) {
        // Slots that are still null have no path and are passed over.
        if (*slot) FDestroyPath(reinterpret_cast<Path*>(slot));
    });
}
void DisposeHandleList(void* dataSpace, const uint32_t* offsets, int32_t count) {
    ForEachSlot(dataSpace, offsets, count, [](void** slot) { DSDisposeHandleVar(reinterpret_cast<UHandle*>(slot)); });
}
void DisposeVariantList(void* dataSpace, const uint32_t* offsets, int32_t count) {
    ForEachSlot(dataSpace, offsets, count, [](void** slot) {
        // A variant is released through the variant type, which gets the address of the slot. Null
        // slots are passed over.
        if (*slot) GetVariantTDR().DeflateDataEx(slot, true);
    });
}
MgErr InflateDataSpaceFromIndex(const DSTM* types, uint32_t start, void* dataSpace) {
    // A start at or behind the end of the list means that there are no entries to set, which is no
    // error.
    return start < types->Count() ? InflateDataSpaceEntries(dataSpace, *types, start) : MgErr{kErrNone};
}

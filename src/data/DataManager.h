// Typed values for the engine itself; qxrt/TypedData.h has the routines of compiled code.
#pragma once
#include "qxrt/TypedData.h"
#include "tdcore/QXData.h"

class QxVariant;

// True for what a value is before anything is stored into it. A relative path is not, and neither is an array with a
// size in some dimension.
bool IsDefaultDefaultValue(const TDImpPtr& type, const void* data);
MgErr CopyDataTDRPtr(const TDImpPtr& type, const void* source, void* destination);
int64_t DeflateArrayElements(const TDImpPtr& element, int32_t nDims,
                             UHandle* array);  // the bytes freed; the array stays

// The saved form of values.
struct FlatForm {
    uint32_t version = kRunningVersion;
    const Endianizer* order = GetSwappingEndianizer();
    uint64_t context = 0;  // for reading types that carry one
    // Whether objects in it may be of classes that aren't in memory yet, or are broken. Programs want neither.
    bool takesAnyClass = false;
};
// The first dropped bytes are left out: sizes that the reader can do without. 1683 for a text of 2 GB.
MgErr FlattenToLStrHandle(LStrHandle* text, const TDImpPtr& type, const void* data, const FlatForm& form = {},
                          uint32_t dropped = 0);
// Without a count in front. A null handle makes a new one; null when it fails, and then the given one is as it was.
UHandle FlattenToNewHandle(UHandle handle, const TDImpPtr& type, const void* data, const FlatForm& form = {});
// Into a block; the end of what was written, or null when it doesn't fit or fails.
uint8_t* FlattenDataToBuffer(void* buffer, size_t size, const TDImpPtr& type, const void* data,
                             const FlatForm& form = {}, MgErr* err = nullptr);
// The position behind the value. On an error size + 1, and the value owns nothing any more; *err is 116 for damaged
// data.
size_t UnflattenDataFromBuffer(const void* bytes, size_t size, const TDImpPtr& type, void* data, const FlatForm& form,
                               MgErr* err);

struct FlatRest {  // what follows the value in its text, for one of these
    SubStringRec* view = nullptr;
    LStrHandle* copy = nullptr;
};
MgErr UnflattenFromLStrHandleTD(LStrHandle text, const TDImpPtr& type, void* data, const FlatForm& form = {},
                                bool sizes = true, const FlatRest& rest = {});

struct ValueStats {
    uint64_t handles = 0, bytes = 0;
};
// What values of the type between two addresses occupy, with all that they own.
ValueStats CalcDataSpaceStats(const void* data, uint32_t size, const TDImpPtr& type);

// What other components use of this one. The order of the virtual functions is fixed.
class IQXDataManager {
public:
    virtual bool IsDefaultDefaultValue(const TDImpPtr& type, const void* data) = 0;
    virtual size_t GetFlatDataSize(const TDImpPtr& type, const void* data, uint32_t version) = 0;
    virtual void GetDataStats(const void* data, uint32_t size, const TDImpPtr& type, uint64_t* handles,
                              uint64_t* bytes) = 0;
    virtual bool IsAutoPreallocate(uint64_t context) = 0;
    virtual UHandle FlattenToNewHandle(UHandle handle, const TDImpPtr& type, const void* data,
                                       const FlatForm& form) = 0;
    virtual MgErr SetArraySizeFromTDR(const TDImpPtr& element, int32_t nDims, UHandle* array, int64_t count,
                                      bool keep) = 0;
    virtual MgErr QxVariantFlattenExp(const QxVariant* variant, LStrHandle* text, uint32_t version) = 0;
    virtual bool DisconnectTypeFromTypeDefs(const TDImpPtr& type, TDImpPtr* result, bool removeNames,
                                            bool voidObjectRefnums) = 0;

protected:
    ~IQXDataManager() = default;
};
IQXDataManager* GetQXDataManager();

// For gencode: lists of what lies in a data space.
struct DataSpaceItem {
    uint32_t typeIndex, offset;
};
MgErr InflateDefDataListDSTM(const DSTM* types, void* dataSpace, const DataSpaceItem* items, int32_t count);
int64_t DeflateDataListDSTM(const DSTM* types, void* dataSpace, const DataSpaceItem* items, int32_t count);
MgErr NewEmptyPathList(void* dataSpace, const uint32_t* offsets, int32_t count);
void DisposePathList(void* dataSpace, const uint32_t* offsets, int32_t count);
void DisposeHandleList(void* dataSpace, const uint32_t* offsets, int32_t count);
void DisposeVariantList(void* dataSpace, const uint32_t* offsets, int32_t count);
MgErr InflateDataSpaceFromIndex(const DSTM* types, uint32_t start, void* dataSpace);

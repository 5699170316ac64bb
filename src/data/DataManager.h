// Services on typed values for the engine itself. qxrt/TypedData.h has the routines for compiled code.
#pragma once
#include "qxrt/TypedData.h"
#include "tdcore/QXData.h"

class QxVariant;

// True when a value is as it was before anything was stored into it. False for a relative path, and for an array with a
// size above 0 in any dimension.
bool IsDefaultDefaultValue(const TDImpPtr& type, const void* data);
MgErr CopyDataTDRPtr(const TDImpPtr& type, const void* source, void* destination);
int64_t DeflateArrayElements(const TDImpPtr& element, int32_t nDims,
                             UHandle* array);  // releases the elements but keeps the array; the number of freed bytes

// Options for saving and reading values.
struct FlatForm {
    uint32_t version = kRunningVersion;
    const Endianizer* order = GetSwappingEndianizer();
    uint64_t context = 0;  // the context for types within the data
    // True: the data may have objects of classes that aren't in memory yet, or are broken. Programs must not get such
    // objects.
    bool takesAnyClass = false;
};
// Saves a value in a string. The first `dropped` bytes are left out, if a reader doesn't need these sizes. 1683 when
// the text would reach 2 GB.
MgErr FlattenToLStrHandle(LStrHandle* text, const TDImpPtr& type, const void* data, const FlatForm& form = {},
                          uint32_t dropped = 0);
// Saves a value without a count before it, in the handle or, if this is null, in a new one. Null after a failure: then
// the given handle is unchanged.
UHandle FlattenToNewHandle(UHandle handle, const TDImpPtr& type, const void* data, const FlatForm& form = {});
// Saves a value in a block. Answers the end of the written data, or null when the value doesn't fit or can't be saved.
uint8_t* FlattenDataToBuffer(void* buffer, size_t size, const TDImpPtr& type, const void* data,
                             const FlatForm& form = {}, MgErr* err = nullptr);
// Reads a value, and answers the position behind it. After an error it answers size + 1, and the value owns nothing.
// *err is 116 for damaged data.
size_t UnflattenDataFromBuffer(const void* bytes, size_t size, const TDImpPtr& type, void* data, const FlatForm& form,
                               MgErr* err);
// Releases what a program's value owns after it couldn't be read. Objects get the defaults of their class: programs go
// on with them, and they must not be null.
void EmptyUnreadData(const TDImpPtr& type, void* data);

struct FlatRest {  // receives the text that follows the value, in one of these two forms
    SubStringRec* view = nullptr;
    LStrHandle* copy = nullptr;
};
MgErr UnflattenFromLStrHandleTD(LStrHandle text, const TDImpPtr& type, void* data, const FlatForm& form = {},
                                bool sizes = true, const FlatRest& rest = {});

struct ValueStats {
    uint64_t handles = 0, bytes = 0;
};
// The memory that the values between two addresses occupy, including everything that they own.
ValueStats CalcDataSpaceStats(const void* data, uint32_t size, const TDImpPtr& type);

// The services of the data manager for other components. The order of the virtual functions is fixed.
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

// A value in a data space. Compiled code passes lists of these.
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

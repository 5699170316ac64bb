// The services of the types for components that have no types of their own. The order of the virtual functions is
// fixed.
#pragma once
#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

struct TypedHeap;

class ITypeDesc {
public:
    virtual uint32_t GetCompatibilityTypeCount() = 0;
    virtual const TDImpPtr& GetCompatibilityTypeTDR(uint32_t index) = 0;
    virtual const TDImpPtr& GetBuiltinTDR(int32_t index) = 0;
    virtual const TDImpPtr& GetEmptyTDR() = 0;
    virtual TDImpPtr GetEmptyClusterTDR() = 0;
    virtual MgErr GetOMIdPointer(const TDOMIdImpPtr& id, TDOMIdImp** out) = 0;  // borrowed
    virtual MgErr ReplaceTypeInTypeMap(const TypedHeap& heap, uint32_t index, const TDImpPtr& type) = 0;
    virtual const TDImpPtr& GetTDRFromTypeIndex(const TypedHeap& heap, uint32_t index) = 0;
    virtual TDImpPtr MakeArrayInterfaceTDR(int32_t nDims, const TDImpPtr& element, const char* name) = 0;
    virtual MgErr StandardizeOldTD(void* record, int32_t direction, uint32_t version) = 0;
    virtual TDImpPtr ConvertOldTDToTDR(const void* record, uint64_t context, uint32_t version) = 0;
    virtual UPtr FlattenTDToOldTD(const TDImpPtr& type, uint32_t version) = 0;
    // The cluster with the data of measurement data or class instances. Null for other types.
    virtual TDImpPtr ConvertTDRefnums(const TDImpPtr& type) = 0;
    virtual bool NumericFromText(const TDImpPtr& type, const char* text, size_t length, void* value, int16_t code,
                                 char separator) = 0;
    virtual int32_t NumericToText(const TDImpPtr& type, const void* value, int16_t code, char* buffer, uint32_t size,
                                  char separator) = 0;
    virtual MgErr OldTDHandleToTDR(UHandle handle, TDImpPtr* type, uint64_t context) = 0;
    virtual MgErr TDRToOldTDHandle(const TDImpPtr& type, UHandle* handle, bool disconnectTypedefs) = 0;
    virtual void HoldTDGarbageCollection(bool hold) = 0;
    virtual void CollectTDGarbage() = 0;
    virtual const TDImpPtr& GetVariableObjectRefnumTDR() = 0;
    virtual const TDImpPtr& GetNetworkStreamRefnumTDR() = 0;
    // Automation values of another platform can't be compared. Therefore variants with such values always differ, and
    // other values are always equal.
    virtual int32_t CompareDataTDRExtData(const TDImpPtr& type, const void* a, const void* b, bool inequality) = 0;
    virtual MgErr TDToText(const TDImpPtr& type, LStrHandle* text) = 0;

protected:
    ~ITypeDesc() = default;
};
ITypeDesc* GetTypeDescInterface();

#include "data/ITypeDesc.h"
#include "data/datatype.h"
#include "mgcore/DebugStream.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDExtData.h"
#include "tdutils/TDNumericText.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/CompatibilityTypes.h"
#include "typedesc/InstrTypes.h"
#include "typedesc/OldTD.h"
#include "typedesc/TDArrayInterface.h"
#include "typedesc/TDTable.h"
#include "typedesc/TypeUtilities.h"

namespace {

class TypeDescInterface final : public ITypeDesc {
public:
    uint32_t GetCompatibilityTypeCount() override { return GetCompatibilityTableSize(); }
    const TDImpPtr& GetCompatibilityTypeTDR(uint32_t index) override { return GetCompatibilityTableTDR(index); }
    const TDImpPtr& GetBuiltinTDR(int32_t index) override { return LazyInitTDRTableEntry(index); }
    const TDImpPtr& GetEmptyTDR() override { return ::GetEmptyTDR(); }
    TDImpPtr GetEmptyClusterTDR() override { return ::GetEmptyClusterTDR(); }
    MgErr GetOMIdPointer(const TDOMIdImpPtr& id, TDOMIdImp** out) override {
        if (!id || !out) return kErrBadArg;
        *out = id.Get();
        return kErrNone;
    }
    MgErr ReplaceTypeInTypeMap(const TypedHeap& heap, uint32_t index, const TDImpPtr& type) override {
        return gTypeManager ? gTypeManager->SetType(heap, index, type) : MgErr{kErrGeneric};
    }
    const TDImpPtr& GetTDRFromTypeIndex(const TypedHeap& heap, uint32_t index) override {
        return gTypeManager ? gTypeManager->GetTDRFromTypeIndex(heap, index) : ::GetEmptyTDR();
    }
    TDImpPtr MakeArrayInterfaceTDR(int32_t nDims, const TDImpPtr& element, const char* name) override {
        return MakeArrayInterfaceTD(nDims, element, name);
    }
    MgErr StandardizeOldTD(void* record, int32_t direction, uint32_t version) override {
        return ::StandardizeOldTD(record, direction, version);
    }
    TDImpPtr ConvertOldTDToTDR(const void* record, uint64_t context, uint32_t version) override {
        return ::ConvertOldTDToTDR(record, context, version);
    }
    UPtr FlattenTDToOldTD(const TDImpPtr& type, uint32_t version) override { return ConvertTDRToOldTD(type, version); }
    TDImpPtr ConvertTDRefnums(const TDImpPtr& type) override { return GetClusterForClustUDClassOrMeasData(type); }
    bool NumericFromText(const TDImpPtr& type, const char* text, size_t length, void* value, int16_t code,
                         char separator) override {
        return TDNumericFromText(type, text, length, value, code, separator);
    }
    int32_t NumericToText(const TDImpPtr& type, const void* value, int16_t code, char* buffer, uint32_t size,
                          char separator) override {
        return TDNumericToText(type, value, code, buffer, size, separator);
    }
    MgErr OldTDHandleToTDR(UHandle handle, TDImpPtr* type, uint64_t context) override {
        return ::OldTDHandleToTDR(handle, type, context);
    }
    MgErr TDRToOldTDHandle(const TDImpPtr& type, UHandle* handle, bool disconnectTypedefs) override {
        return ::TDRToOldTDHandle(type, handle, disconnectTypedefs);
    }
    void HoldTDGarbageCollection(bool hold) override { ::HoldTDGarbageCollection(hold); }
    void CollectTDGarbage() override { GarbageCollectTypesOnVIDispose(); }
    const TDImpPtr& GetVariableObjectRefnumTDR() override { return ::GetVariableObjectRefnumTDR(); }
    const TDImpPtr& GetNetworkStreamRefnumTDR() override { return ::GetNetworkStreamRefnumTDR(); }
    int32_t CompareDataTDRExtData(const TDImpPtr& type, const void*, const void*, bool inequality) override {
        if (ExtDataTypeKind(type) != TDExtDataImp::kOleVariant) {
            DbgMsg(kDWarn) << "CompareDataTDRExtData: DS how to compare?";
            return 0;
        }
        if (!inequality) DbgMsg(kDWarn) << "Can only compare for inequality?";
        return 1;
    }
    MgErr TDToText(const TDImpPtr& type, LStrHandle* text) override {
        return TDRToText(text, type, 0, 0, kTDRTextFull);
    }
};

}  // namespace

ITypeDesc* GetTypeDescInterface() {
    static TypeDescInterface interface;
    return &interface;
}

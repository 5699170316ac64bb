#include "tdcore/TypeManager.h"

#include "FixedPoint/FXP.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathManager.h"
#include "mgcore/ProtectedAtomicOperations.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/FlattenedTypeCache.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDAlignmentMarker.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDAutoOMId.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDDictionary.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDEventRegOMId.h"
#include "tdcore/TDIVIOMId.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDPath.h"
#include "tdcore/TDString.h"
#include "tdcore/TDSubString.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TDVariant.h"

namespace {

constexpr size_t kMostDictionaries = 10;

std::vector<ITDDictionary*> gDictionaries;

void ReportFXPAssertion(const char* file, int32_t line, const char* expression, const char* message) {
    DbgMsg(kDWarnInternal) << "FXP assertion failed in: " << file << ":" << line << ".  Failed assertion was " << expression
                           << " with message \"" << message << "\"";
}

class TypeManager_Service final : public RefcountedServiceObject_T<TypeManager_Service> {
public:
    const char* GetName() const override { return "TypeManager"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetMemoryManagerService());
        list.Add(GetPathManagerService());
        list.Add(GetProtectedAtomicOperationsService());
    }

protected:
    MgErr Initialize() override {
        for (ITDDictionary* dictionary : {static_cast<ITDDictionary*>(&GetTDDictionary()), &GetNameDictionary(),
                                          &GetTypedefDictionary(), &GetEnumDictionary(), &GetUnitsDictionary(), &GetOMIdDictionary(),
                                          &GetEventRegOMIdInfoDictionary(), &GetIVISubTypeDictionary()})
            RegisterDictionaryForGC(dictionary);
        RegisterNumericFactories();
        RegisterOtherFactories();
        RegisterStringFactories();
        RegisterSubStringFactory();
        RegisterVariantFactory();
        RegisterArrayFactories();
        RegisterClusterFactory();
        RegisterBlockFactories();
        RegisterCollectionFactories();
        RegisterFixedPointFactories();
        RegisterMeasureDataFactory();
        RegisterFunctionFactory();
        RegisterPathFactory();
        RegisterAlignmentMarkerFactory();
        RegisterRefnumFactories();
        RegisterAutoOMIdFactory();
        RegisterTagFactory();
        InitStaticTDRRegistry();
        FXP::SetAssertHook(ReportFXPAssertion);
        return kErrNone;
    }
    MgErr Uninitialize() override {
        FXP::SetAssertHook(nullptr);
        UninitStaticTDRRegistry();
        GarbageCollectTypes();
        ClearRegisteredDictionaries();
        ClearTypeFactories();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetTypeManagerService() { return TypeManager_Service::Instance(); }

void RegisterDictionaryForGC(ITDDictionary* dictionary) {
    if (gDictionaries.size() == kMostDictionaries)
        DbgMsg(kDAbort) << "Too many dictionaries registered";
    else
        gDictionaries.push_back(dictionary);
}

void ClearRegisteredDictionaries() {
    GetFlattenedTypeCache().Clear();
    for (ITDDictionary* dictionary : gDictionaries) dictionary->Clear();
    gDictionaries.clear();
}

const std::vector<ITDDictionary*>& GetRegisteredDictionaries() { return gDictionaries; }

void GarbageCollectTypes() {
    GetFlattenedTypeCache().GarbageCollect();
    if (gTDHooks.typeGCNotify) gTDHooks.typeGCNotify(1);
    for (bool dropped = true; dropped;) {
        dropped = false;
        for (ITDDictionary* dictionary : gDictionaries) {
            const uint32_t before = dictionary->Count();
            dictionary->Purge();
            dropped |= dictionary->Count() < before;
        }
    }
    if (gTDHooks.typeGCNotify) gTDHooks.typeGCNotify(0);
}

#include "data/TDComponentService.h"

#include <algorithm>

#include "UDClass/ClassText.h"
#include "UDClass/ClassTypes.h"
#include "UDClass/UDClassInterface.h"
#include "data/Above.h"
#include "data/ArrayRoutines.h"
#include "data/DataComponent.h"
#include "data/DataManager.h"
#include "data/ITypeDesc.h"
#include "data/MeasurementData.h"
#include "data/VariantText.h"
#include "data/XMLDataWriter.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "qxrt/Events.h"
#include "sync/SyncRefnumText.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDManagers.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TDUtilityCompare.h"
#include "tdcore/TypeManager.h"
#include "tdutils/VisionHelper.h"
#include "tdutils/tdprint/TDPrint.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/InstrTypes.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/SanityCheck.h"
#include "typedesc/TDTable.h"

namespace {

void ReadSettings() {
    constexpr int32_t kNoTypeCache = 0x02000000;
    gTDHooks.flatTypeCacheEnabled = !(GetSetting("projectInternalOptions") & kNoTypeCache);
    gTDHooks.arrayDimCheckEnabled = GetSetting("#244");
    gTDHooks.recursiveTypesEnabled = GetSetting("recursiveTypesEnabled");
    gTDHooks.variantCompareEnabled = GetSetting("coerceFromVariant");
    SetFixedPointDefaults(GetSetting("#424"), GetSetting("#425"), GetSetting("#426"));
}

void AddDataSpaceStats(const void* data, uint32_t size, const TDImpPtr& type, uint64_t* handles, uint64_t* bytes) {
    const ValueStats stats = CalcDataSpaceStats(data, size, type);
    *handles += stats.handles;
    *bytes += stats.bytes;
}

// The item of the enumeration that old lists of events are converted to. It lacks some of those that programs know
// today, so that the same event has another number there.
uint32_t EventTypeOf(uint32_t event) {
    constexpr int32_t kEventTypes = 178;
    uint32_t type = 0;
    EventToEventTypeEnum(static_cast<int32_t>(event), &type);
    const TDEnumImpPtr today = LazyInitTDRTableEntry(kEventTypes).GetEnum();
    const ConstPStr name = today ? today->ItemName(type) : nullptr;
    return name ? static_cast<uint32_t>(std::max(GetEventTypeTDR().GetEnum()->IndexOf(name), 0)) : 0;
}

MgErr RefnumToString(const TDImpPtr& type, uint64_t context, const void* source, void* destination) {
    return RefnumToDisplayText(type, *static_cast<const uint32_t*>(source), context,
                               static_cast<LStrHandle*>(destination), false);
}

// Those that are there. What reads the others does without them.
DataComponentWiring DataComponents() {
    DataComponentWiring components;
    components.mi_UDClass = GetUDClassInterface();
    components.mi_TypeDesc = GetTypeDescInterface();
    components.mi_XMLData = GetXMLDataInterface();
    components.mi_remotePanelInterface = GetRemotePanelInterface();
    components.mi_editorInterface = GetQXEditor();
    return components;
}

// Whether a value holds instances of classes. References to such values don't count.
bool HoldsInsts(const TDImpPtr& type, bool (*test)(const TDImpPtr& inst)) {
    return type.Traverse([test](const TDImpPtr& node) { return int32_t{node.IsUDClassInst() && test(node)}; },
                         [](const TDImpPtr& node) { return !node.IsRefnum(); });
}
// The default of a class is an instance, not zeros.
uint8_t NeedsInflate(const TDImpPtr& type) {
    return GetUDClassMgr() && HoldsInsts(type, [](const TDImpPtr&) { return true; });
}
// 16 bytes, all zero for an empty variant. Others hold objects of another platform.
MgErr ReadOldVariant(QXDataReader& reader, uint32_t) {
    uint64_t contents[2] = {};
    reader.ReadBytes(contents, sizeof contents);
    if (const MgErr err = reader.Status()) return err;
    return contents[0] | contents[1] ? kErrNotSupported : kErrNone;
}

// There is no automation here. References to its objects, in programs of other platforms, all serve for each other.
class AutomationManagerForTDCore final : public IAutomationManagerForTDCore {
    int32_t CompareOMIds(const TDOMIdImpPtr& a, const TDOMIdImpPtr& b) override {
        return !a || !b || !a->IsAutoOMId() || !b->IsAutoOMId();
    }
};

// How the typed-data printer writes what it doesn't know itself.
MgErr StartPrinter() {
    constexpr int32_t kBooleans = 14536;
    if (const MgErr err = TDPrint::CreateSingletonInstance()) return err;
    TDPrint& printer = *TDPrint::GetSingletonInstance();
    const auto text = [](int32_t index) { return GetAppIndString(kBooleans, index); };
    printer.SetBooleanTexts({.trueText = text(2), .falseText = text(1), .trueShort = text(4), .falseShort = text(3)});
    printer.SetUnknownTDRHandler(&GetQXVariantStyleUnknownTDRHandler());
    return kErrNone;
}

class TDComponentService final : public RefcountedServiceObject_T<TDComponentService> {
public:
    const char* GetName() const override { return "TDComponent"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetConfigManagerService());
        list.Add(GetFileManagerService());
        list.Add(GetTypeManagerService());
    }

protected:
    MgErr Initialize() override {
        ReadSettings();
        SetMDTManagerForTDCore(GetMDTManager());
        SetQXObjectManagerForTDCore(GetQXObjectManager());
        static AutomationManagerForTDCore automation;
        SetAutomationManager(&automation);
        SetContainerRefnumNameHook(RefnumToString);
        gTDHooks.eventTypeEnum = EventTypeOf;
        RegisterCompareProc(kTCRefnum, IsUDClassInstType, CompareClassInstValues);
        RegisterCompareProc(kTCExtData, nullptr, CompareExtDataValues);
        gTDHooks.dataSizeAccounting = AddDataSpaceStats;
        SetVariantTextHook(DbgPrintQxVariant);
        SetVariantTypeCheck(TDRContainsUnresolvedForDiagUDClass);  // data from outside must not load classes
        gTDHooks.needsInflate = NeedsInflate;
        gTDHooks.oldVariantReader = ReadOldVariant;
        GetDataComponentWiring() = DataComponents();
        if (const MgErr err = StartService(GetTypeManagerService())) return err;
        MgErr err = NewTypeManager();
        if (!err) err = InitMDTClasses();
        if (!err) err = InitTDRTableLoader();
        if (!err) err = InitEventDataTDs();
        if (!err) err = StartPrinter();
        if (!err) err = RegisterSyncRefnumNodes();
        if (!err) err = RegisterUDClassNodes();
        SetFlexImageFlattener(&GetVisionHelper());
        if (err) Stop();
        return err;
    }
    MgErr Uninitialize() override { return Stop(); }

private:
    static MgErr Stop() {
        SetFlexImageFlattener(nullptr);
        GetVisionHelper().Unload();
        if (TDPrint::GetSingletonInstance()) {
            UnregisterUDClassNodes();
            UnregisterSyncRefnumNodes();
            TDPrint::DisposeSingletonInstance();
        }
        ReleaseEventDataTDs();
        UninitTDRTableLoader();
        UninitMDTClasses();
        DisposeTypeManager();
        gTDHooks.eventTypeEnum = nullptr;
        gTDHooks.needsInflate = nullptr;
        gTDHooks.oldVariantReader = nullptr;
        SetVariantTypeCheck(nullptr);
        GetDataComponentWiring() = {};
        SetContainerRefnumNameHook(nullptr);
        SetAutomationManager(nullptr);
        SetQXObjectManagerForTDCore(nullptr);
        SetMDTManagerForTDCore(nullptr);
        return GetTypeManagerService()->Release();
    }
};

template <class Test>
bool Holds(const TDImpPtr& type, Test test) {
    return type.Traverse([&](const TDImpPtr& node) { return int32_t{test(node)}; },
                         [](const TDImpPtr&) { return true; });
}

}  // namespace

IServiceObject* GetTDComponentService() {
    return TDComponentService::Instance();
}

bool TDContainsFloat(const TDImpPtr& type) {
    const auto isFloat = [](const TDImpPtr& node) {
        const uint16_t code = node.TypeCode();
        return int32_t{(code >= kTCFloat32 && code <= kTCComplexExt) ||
                       (code >= kTCUnitFloat32 && code <= kTCUnitComplexExt)};
    };
    const auto descend = [](const TDImpPtr& node) {
        if (node.IsRepeatedBlock()) return node.RepeatCount() != 0;
        return !node.IsFunction() && (!node.IsRefnum() || node.IsUDClassInst());
    };
    return type.Traverse(isFloat, descend) != 0;
}
bool TDContainsStringOrPath(const TDImpPtr& type) {
    return Holds(type, [](const TDImpPtr& node) { return node.IsStringOrSubString() || node.IsPath(); });
}
bool TDContainsTagRefnum(const TDImpPtr& type) {
    return Holds(type, [](const TDImpPtr& node) { return node.IsTagRefnum(); });
}

TDImpPtr MakeArrayAttrClusterTD(const TDImpPtr& element, uint32_t nDims) {
    const TDImpPtr numbers = MakeArrayTDWithDims(1, GetInt32TDR());
    if (numbers.SetDimSize(0, TDArrayBaseImp::Fixed(static_cast<int32_t>(nDims)))) return {};
    return (MakeClusterTD() << numbers << numbers << numbers << element).Canonical();
}

TDImpPtr MakeRingClusterTD(const TDImpPtr& value) {
    const TDWMultiContainer items = LazyInitTDRTableEntry(434).WritableCluster();
    return items && !items.AppendEltTD(MakeArrayTDWithDims(1, value)) ? items.Canonical() : TDImpPtr();
}

TDImpPtr GetMinMaxIncElementTD(const TDImpPtr& type) {
    const TDImpPtr number = (type.IsCluster() && type.NumElts() ? GetEltTDR(type, 0) : type).StrippedCopy();
    if (!number.IsNumeric()) {
        DbgMsg(kDWarnInternal) << "Expected numeric TD while creating MinMaxInc cluster TD";
        return {};
    }
    number.SetNameAttr(TDNameImpPtr());
    number.SetTypedefAttr(TDTypedefImpPtr());
    if (number.IsBasicNumeric()) {
        number.ClearUnits();
        number.ClearEnum();
    }
    return number;
}

TDImpPtr MakeMinMaxIncClusterTD(const TDImpPtr& type) {
    const TDImpPtr number = GetMinMaxIncElementTD(type);
    return number ? (MakeClusterTD() << number << number << number).Canonical() : TDImpPtr();
}

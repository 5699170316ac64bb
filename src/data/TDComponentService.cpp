/*
 * Brings the support for typed data up and down as one service, and offers helpers that examine
 * types or build new ones. Starting goes step by step, and a step runs only when those before it
 * succeeded; one shared routine undoes the steps in reverse, both after a failed start and at the
 * normal end. The tests on types walk the tree of a type with Traverse and differ in which nodes
 * they enter. The builders return an empty type when they can't make the wanted one.
 */
#include "data/TDComponentService.h"

#include <algorithm>

#include "UDClass/ClassText.h"
#include "UDClass/UDClassInterface.h"
#include "data/Above.h"
#include "data/ArrayRoutines.h"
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
#include "tdcore/Above.h"
#include "tdcore/QXData.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TDUtilityCompare.h"
#include "tdcore/TypeManager.h"
#include "tdutils/VisionHelper.h"
#include "tdutils/tdprint/TDPrint.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/InstrTypes.h"
#include "typedesc/SanityCheck.h"
#include "typedesc/TDTable.h"

namespace {

void ReadSettings() {
    constexpr int32_t kNoTypeCache = 0x02000000;
    // The bit turns the cache off, hence the negation.
    gTDSwitches.flatTypeCacheEnabled = !(GetSetting("projectInternalOptions") & kNoTypeCache);
    gTDSwitches.arrayDimCheckEnabled = GetSetting(kDataPreallocationAllowed);
    gTDSwitches.recursiveTypesEnabled = GetSetting("recursiveTypesEnabled");
    gTDSwitches.variantCompareEnabled = GetSetting("coerceFromVariant");
    SetFixedPointDefaults(GetSetting(kDefaultFixedPointWordLength), GetSetting(kDefaultFixedPointIntegerWordLength),
                          GetSetting(kDefaultFixedPointIsSigned));
}

// Starts the printer of typed data, and tells it how to write types that it doesn't know itself.
MgErr StartPrinter() {
    constexpr int32_t kBooleans = 14536;
    // The printer must exist before the next line dereferences it.
    if (const MgErr err = TDPrint::CreateSingletonInstance()) return err;
    TDPrint& printer = *TDPrint::GetSingletonInstance();
    const auto text = [](int32_t index) { return GetAppIndString(kBooleans, index); };
    // In the resource each false text stands before its true text: 1 and 2 are the long ones, 3
    // and 4 the short ones.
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
        // Refnums of other kinds share this type code, so the test limits the comparison to class
        // instances.
        RegisterCompareProc(kTCRefnum, IsUDClassInstType, CompareClassInstValues);
        RegisterCompareProc(kTCExtData, nullptr,
                            [](const TDImpPtr& type, uint8_t, const void* a, const void* b, int32_t, int32_t flat,
                               int32_t) { return GetTypeDescInterface()->CompareDataTDRExtData(type, a, b, flat); });
        // Returns without Stop, because Stop releases the reference to the type manager's service,
        // which hasn't been obtained here.
        if (const MgErr err = StartService(GetTypeManagerService())) return err;
        MgErr err = NewTypeManager();
        if (!err) err = InitMDTClasses();
        if (!err) err = InitTDRTableLoader();
        if (!err) err = InitEventDataTDs();
        if (!err) err = StartPrinter();
        if (!err) err = RegisterSyncRefnumNodes();
        if (!err) err = RegisterUDClassNodes();
        SetFlexImageFlattener(&GetVisionHelper());
        // Stop also runs when only some of the steps were done, so what it calls must cope with
        // parts that never started. The caller gets the error of the failed step, not the result
        // of Stop.
        if (err) Stop();
        return err;
    }
    MgErr Uninitialize() override { return Stop(); }

private:
    static MgErr Stop() {
        // The flattener is unhooked before the helper that it points to is unloaded.
        SetFlexImageFlattener(nullptr);
        GetVisionHelper().Unload();
        // The nodes are registered only after the printer was made, so without a printer there are
        // none to remove.
        if (TDPrint::GetSingletonInstance()) {
            UnregisterUDClassNodes();
            UnregisterSyncRefnumNodes();
            TDPrint::DisposeSingletonInstance();
        }
        ReleaseEventDataTDs();
        UninitTDRTableLoader();
        UninitMDTClasses();
        DisposeTypeManager();
        // Balances StartService in Initialize, and comes last because the type manager is disposed
        // of just before.
        return GetTypeManagerService()->Release();
    }
};

// Enters every node, even within refnums and functions. Any result other than 0 counts as found.
template <class Test>
bool Holds(const TDImpPtr& type, Test test) {
    return type.Traverse([&](const TDImpPtr& node) { return int32_t{test(node)}; },
                         [](const TDImpPtr&) { return true; });
}

}  // namespace

// Adds to the totals instead of setting them, so the caller starts them at 0 and can sum over
// several values.
void AddSizeOfValue(const void* data, const TDImpPtr& type, uint64_t* blocks, uint64_t* bytes) {
    const ValueStats stats = CalcDataSpaceStats(data, type.DataSize(), type);
    *blocks += stats.handles;
    *bytes += stats.bytes;
}
// Finds the item of an event type. The enumeration lacks some of the present events, so its numbers differ.
uint32_t EventTypeItem(uint32_t event) {
    constexpr int32_t kEventTypes = 178;
    uint32_t type = 0;
    // Goes from the event to its number in the present enumeration, then by name to the item in
    // the other one, since the same event may have different numbers in the two. type is preset to
    // 0 in case the call leaves it alone.
    EventToEventTypeEnum(static_cast<int32_t>(event), &type);
    const TDEnumImpPtr today = LazyInitTDRTableEntry(kEventTypes).GetEnum();
    const ConstPStr name = today ? today->ItemName(type) : nullptr;
    // A name that the enumeration lacks gives a negative index, which becomes item 0, the same as
    // for no name.
    return name ? static_cast<uint32_t>(std::max(GetEventTypeTDR().GetEnum()->IndexOf(name), 0)) : 0;
}
bool HoldsClassInstances(const TDImpPtr& type) {
    const auto isInstance = [](const TDImpPtr& node) { return int32_t{node.IsUDClassInst()}; };
    // A refnum is tested itself but not entered, so an instance counts while the types inside a
    // refnum don't. Without a class manager the answer is false.
    return GetUDClassMgr() && type.Traverse(isInstance, [](const TDImpPtr& node) { return !node.IsRefnum(); });
}

IServiceObject* GetTDComponentService() {
    return TDComponentService::Instance();
}

bool TDContainsFloat(const TDImpPtr& type) {
    const auto isFloat = [](const TDImpPtr& node) {
        const uint16_t code = node.TypeCode();
        // Relies on the codes of the real and complex types being consecutive, both for plain
        // numbers and for those with units.
        return int32_t{(code >= kTCFloat32 && code <= kTCComplexExt) ||
                       (code >= kTCUnitFloat32 && code <= kTCUnitComplexExt)};
    };
    const auto descend = [](const TDImpPtr& node) {
        // A block that is repeated 0 times holds no values, so a float in it doesn't count.
        if (node.IsRepeatedBlock()) return node.RepeatCount() != 0;
        // What a function or a plain refnum refers to isn't part of the value; class instances are
        // the exception among refnums and are entered.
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

// For 2 dimensions the cluster holds three arrays of 2 integers each, followed by the element. The
// size is fixed, so it is part of the type.
TDImpPtr MakeArrayAttrClusterTD(const TDImpPtr& element, uint32_t nDims) {
    const TDImpPtr numbers = MakeArrayTDWithDims(1, GetInt32TDR());
    if (numbers.SetDimSize(0, TDArrayBaseImp::Fixed(static_cast<int32_t>(nDims)))) return {};
    return (MakeClusterTD() << numbers << numbers << numbers << element).Canonical();
}

TDImpPtr MakeRingClusterTD(const TDImpPtr& value) {
    // AppendEltTD returns an error code, so the negation means success. The array of values is
    // added behind the elements that the table's cluster has.
    const TDWMultiContainer items = LazyInitTDRTableEntry(434).WritableCluster();
    return items && !items.AppendEltTD(MakeArrayTDWithDims(1, value)) ? items.Canonical() : TDImpPtr();
}

TDImpPtr GetMinMaxIncElementTD(const TDImpPtr& type) {
    // For a cluster the first element counts, so the type of a minimum, maximum and increment
    // cluster leads back to its number. An empty cluster is kept as it is and then fails the
    // numeric test.
    const TDImpPtr number = (type.IsCluster() && type.NumElts() ? GetEltTDR(type, 0) : type).StrippedCopy();
    if (!number.IsNumeric()) {
        DbgMsg(kDWarnInternal) << "Expected numeric TD while creating MinMaxInc cluster TD";
        return {};
    }
    // The name and the typedef belong to the original type and would otherwise appear on all three
    // elements of the cluster.
    number.SetNameAttr(TDNameImpPtr());
    number.SetTypedefAttr(TDTypedefImpPtr());
    // Units and enumeration items are removed only from basic numbers; other numeric types keep
    // what they have.
    if (number.IsBasicNumeric()) {
        number.ClearUnits();
        number.ClearEnum();
    }
    return number;
}

TDImpPtr MakeMinMaxIncClusterTD(const TDImpPtr& type) {
    const TDImpPtr number = GetMinMaxIncElementTD(type);
    // A type that isn't numeric gives an empty type here too, after the warning from
    // GetMinMaxIncElementTD.
    return number ? (MakeClusterTD() << number << number << number).Canonical() : TDImpPtr();
}

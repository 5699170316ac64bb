// Makes types without certain parts, such as type definitions or size limits.
#include "data/datatype.h"
#include "mgcore/StringUtils.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDEventRegOMId.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDStringBaseImp.h"
#include "tdcore/TDString.h"

namespace {

// These include views of arrays and strings.
bool IsSizedText(const TDImpPtr& type) { return type.IsString() || type.IsTag() || type.IsSubString(); }
bool IsSizedArray(const TDImpPtr& type) { return type.IsArrayOrSubArray(); }

bool IsBounded(const TDImpPtr& type) {
    if (IsSizedText(type)) return StringKind(type) != TDStringBaseImp::kVariable;
    if (!IsSizedArray(type)) return false;
    for (uint32_t i = 0; i < type.NumDims(); i++)
        if (type.DimSize(i) != TDArrayBaseImp::kVariable) return true;
    return false;
}
bool MayHoldBounds(const TDImpPtr& type) {
    return IsSizedArray(type) || type.IsCluster() || type.IsCollection() ||
           (type.IsRepeatedBlock() && type.RepeatCount());
}

// True for types that contain other types, or refer to one.
bool HoldsTypes(const TDImpPtr& type) {
    return type.IsCollection() || type.IsPtrTo() || type.IsArrayBase() || type.IsCluster() || type.IsFunction();
}

bool DisconnectEvents(const TDImpPtr& type, bool removeNames, bool voidObjectRefnums) {
    const TDOMIdWrite<TDEventRegOMIdImp> events(GetOMIdPtr(type));
    bool changed = false;
    for (uint32_t i = 0; events && i < events->Count(); i++) {
        const TDEventRegOMIdInfoImpPtr event = events->EventAt(i);
        const TDImpPtr data = event->EventType().StrippedCopy();
        const bool dataChanged = DisconnectFromTypeDefs(data, removeNames, voidObjectRefnums);
        if (dataChanged || removeNames) events->SetEvent(i, event->EventFlags(), event->EventCode(), data);
        changed |= dataChanged;
    }
    return changed;
}

}  // namespace

bool GetUnboundedTDR(const TDImpPtr& type, TDImpPtr* result) {
    if (!type.Traverse([](const TDImpPtr& node) { return int32_t{IsBounded(node)}; }, MayHoldBounds)) return false;
    if (!result) return true;
    const TDImpPtr copy = type.StrippedCopy();
    const auto removeBounds = [](const TDImpPtr& node) {
        if (IsSizedText(node)) SetStringKind(node, TDStringBaseImp::kVariable);
        for (uint32_t i = 0; IsSizedArray(node) && i < node.NumDims(); i++)
            node.SetDimSize(i, TDArrayBaseImp::kVariable);
        return 0;
    };
    copy.Traverse(removeBounds, MayHoldBounds);
    *result = copy.Canonical();
    return true;
}

bool DisconnectFromTypeDefs(const TDImpPtr& type, bool removeNames, bool voidObjectRefnums) {
    if (!type) return false;
    bool changed = type.HasTypedef();
    type.ClearTypedef();
    if (type.IsEventRegRefnum()) {
        changed |= DisconnectEvents(type, removeNames, voidObjectRefnums);
    } else if (type.IsContainerRefnum()) {
        const TDImpPtr held = RefnumEltTD(type);
        if (held && type.IsQXObjRefnum() && voidObjectRefnums)
            SetRefnumEltTD(type, GetVoidTDR().StrippedCopy());
        else
            changed |= DisconnectFromTypeDefs(held, removeNames, voidObjectRefnums && type.IsDataLogRefnum());
    } else if (HoldsTypes(type)) {
        if (type.IsSingleContainer())
            changed |= DisconnectFromTypeDefs(GetEltTDRFromContainer(type), removeNames, voidObjectRefnums);
        for (uint32_t i = 0; i < type.NumElts(); i++)
            changed |= DisconnectFromTypeDefs(GetEltTDR(type, i), removeNames, voidObjectRefnums);
    }
    if (removeNames) type.ClearName();
    return changed;
}

bool DisconnectTypeFromTypeDefs(const TDImpPtr& type, TDImpPtr* result, bool removeNames, bool voidObjectRefnums) {
    const TDImpPtr copy = type.StrippedCopy();
    const bool changed = DisconnectFromTypeDefs(copy, removeNames, voidObjectRefnums);
    *result = copy.Canonical();
    return changed;
}

void ClearTypeDecorations(const TDImpPtr& type) {
    const auto clear = [](const TDImpPtr& node) {
        if (node.HasTypedef()) {
            const TDTypedefImpPtr definition = node.WritableTypedef();
            definition->SetTimeStamp(0);
            node.SetTypedefAttr(definition);
        }
        if (std::string name; node.HasName() && !node.CopyName(&name)) {
            StdStringTrim(&name, " \t\r\n\v\f", kTrimLeading);
            node.SetName(name);
        }
        if (node.IsFunction()) {
            SetFunctionFlags(node, FunctionFlags(node) & ~(kFunctionFlagBit8 | kFunctionFlagBit9 | kFunctionFlagBit10 |
                                                           kFunctionHasTimestamp));
            for (uint32_t i = 0; i < FunctionPtabCount(node); i++)
                SetFunctionPtabEntry(node, FunctionPtabEntry(node, i) & (kPtabOutput | kPtabRequired | kPtabDynamic),
                                     i);
        }
        return 0;
    };
    const auto descend = [](const TDImpPtr& node) {
        return (HoldsTypes(node) && !node.IsPtrTo()) || node.IsRepeatedBlock() || node.IsContainerRefnum();
    };
    type.Traverse(clear, descend);
}

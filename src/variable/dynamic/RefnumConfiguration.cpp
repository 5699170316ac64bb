#include "variable/dynamic/RefnumConfiguration.h"

#include <cstring>

#include "mgcore/DebugStream.h"
#include "objmgr/ObjectManager.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdutils/Above.h"
#include "typedesc/DSTM.h"
#include "variable/dynamic/ClassNames.h"
#include "variable/dynamic/ObjectBase.h"

namespace zd::variable::dynamic {

static constexpr const char kAccess[] = "ZD_VAR_ACCESS", kReadsTime[] = "ZD_VAR_READTIMESTAMP",
                            kDataType[] = "ZD_VAR_DATATYPE";

RefnumAccess GetRefnumAccess(const QxVariant* configuration) {
    uint32_t access;
    if (!configuration || !configuration->HasAttribute(kAccess)) return {false, kDefaultAccess};
    if (!configuration->GetAttribute(kAccess, &access, GetUInt32TDR())) return {true, access};
    DbgMsg(kDWarn) << "Error getting access from variable refnum";
    return {false, kDefaultAccess};
}

bool GetRefnumReadTimestamp(const QxVariant* configuration) {
    uint8_t readsTime;
    if (!configuration || !configuration->HasAttribute(kReadsTime)) return true;
    if (!configuration->GetAttribute(kReadsTime, &readsTime, GetBooleanTDR())) return readsTime;
    DbgMsg(kDWarn) << "Error getting timestamp mode from variable refnum";
    return true;
}

TDImpPtr GetEmbeddedDataType(const QxVariant* configuration) {
    if (!configuration) return nullptr;
    const auto found = configuration->GetAttributes().find(kDataType);
    if (found == configuration->GetAttributes().end()) return nullptr;
    const QxVariant* const value = found->second;
    const QxVariant* const inner =
        value->Type().IsVariant() && value->Data() ? *static_cast<QxVariant**>(value->Data()) : value;
    return inner && inner->Type() ? inner->Type() : GetVoidTDR();
}

MgErr SetEmbeddedDataType(const TDImpPtr& type, QxVariant* configuration) {
    if (!type) {
        configuration->DeleteAttribute(kDataType);
        return kErrNone;
    }
    QxVariant value;
    if (const MgErr err = value.SetContents(static_cast<const void*>(nullptr), type)) return err;
    const QxVariant* const holder = &value;
    return configuration->SetAttribute(kDataType, &holder, GetVariantTDR());
}

const QxVariant* GetRefnumConfiguration(const TDImpPtr& refnum) {
    const TDRead<TDRCRefnumImp> own(refnum);
    return own ? own->GetUserData() : nullptr;
}

AccessTriState AccessWordToTriState(uint32_t access) {
    const auto state = [access](uint32_t wanted, uint32_t ifAllowed) -> uint8_t {
        return !(access & wanted) ? 2 : !(access & ifAllowed);
    };
    return {state(kRead, kReadIfAllowed), state(kWrite, kWriteIfAllowed)};
}
uint32_t TriStateToAccessWord(AccessTriState state) {
    const auto word = [](uint8_t one, uint32_t wanted, uint32_t ifAllowed) {
        return one == 2 ? 0 : one ? wanted : wanted | ifAllowed;
    };
    return word(state.read, kRead, kReadIfAllowed) | word(state.write, kWrite, kWriteIfAllowed);
}

static bool IsOfFamily(const TDImpPtr& refnum, const char* family) {
    if (!refnum.IsRCRefnum()) return false;
    const TDOMIdImpPtr id = OMGetIdForTD(refnum);
    const char* const name = id ? OMIdTypeName(id) : nullptr;
    return name && !std::strcmp(name, family);
}
bool IsVariableRefnumType(const TDImpPtr& refnum) {
    return IsOfFamily(refnum, kVariableFamily);
}
bool IsDataExchangeRefnumType(const TDImpPtr& refnum) {
    return IsOfFamily(refnum, kStreamFamily);
}
bool IsRefnumTypeOfClass(const TDImpPtr& refnum, const char* className, bool exact) {
    if (!IsVariableRefnumType(refnum)) return false;
    const char* const name = IOClassName(OMGetIdForTD(refnum));
    return name && (exact ? !std::strcmp(name, className) : IsKindOfClass(name, className));
}

TDImpPtr GetNodeDataType(const DSTM* types, const TDImpPtr& refnum, int32_t index) {
    TDImpPtr type = index < 0 ? GetEmbeddedDataType(refnum)
                    : types   ? types->Get(static_cast<uint32_t>(index)).type
                              : nullptr;
    while (type.IsAlignmentMarker()) type = TDImpPtr(GetEltTDRFromContainer(type));
    return NonSubTD(type);
}

void CompareVariableUserData(bool isStream, const QxVariant* a, const QxVariant* b, uint32_t* result) {
    const TDImpPtr typeA = GetEmbeddedDataType(a), typeB = GetEmbeddedDataType(b);
    if (typeA) {
        constexpr uint32_t kIgnoreNames = 8;
        *result = !typeB || typeB.CmpTD(typeA, kIgnoreNames) ? kDoesNotFit : kSameConfiguration;
        if (*result) return;
        if (typeA.HasTypedef() != typeB.HasTypedef()) *result = kFits;
    } else if (typeB) {
        *result = kFits;
    }
    const auto accessOf = [](const QxVariant* configuration) {
        const RefnumAccess access = GetRefnumAccess(configuration);
        return access.isSet ? access.access : 0;
    };
    uint32_t accessA = accessOf(a), accessB = accessOf(b);
    if (accessA != accessB) {
        if (isStream) {
            if ((!accessA || !accessB) && accessA + accessB == kDefaultAccess) return;  // both: any access
            if (!accessB)
                accessB = kDefaultAccess;
            else if (accessA == kDefaultAccess)
                accessA = 0;
        }
        *result = accessA & ~accessB ? kDoesNotFit : kFits;
        if (*result == kDoesNotFit) return;
    }
    const bool timeA = GetRefnumReadTimestamp(a), timeB = GetRefnumReadTimestamp(b);
    if (!isStream && timeA != timeB) *result = timeB ? kFits : kDoesNotFit;
}

}  // namespace zd::variable::dynamic

VariableUse GetVariableUse(const TDImpPtr& refnum) {
    using namespace zd::variable::dynamic;
    const AccessTriState access = AccessWordToTriState(GetRefnumAccess(refnum).access);
    return {access.read, access.write, GetRefnumReadTimestamp(refnum)};
}

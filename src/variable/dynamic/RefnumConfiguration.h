// What the type of a variable's refnum says besides its class: the access that the program wants, whether reads give
// the time, and the type of the variable's value. It stands in attributes of a variant, the type's user data, which may
// be null.
#pragma once
#include <cstdint>

#include "tdcore/TDImpPtr.h"

class DSTM;
class QxVariant;

namespace zd::variable::dynamic {

struct RefnumAccess {
    bool isSet;
    uint32_t access;  // of ObjectBase.h
};
RefnumAccess GetRefnumAccess(const QxVariant* configuration);
bool GetRefnumReadTimestamp(const QxVariant* configuration);
TDImpPtr GetEmbeddedDataType(const QxVariant* configuration);               // null for none
MgErr SetEmbeddedDataType(const TDImpPtr& type, QxVariant* configuration);  // null takes it away

const QxVariant* GetRefnumConfiguration(const TDImpPtr& refnum);  // null for none, and for what is no refnum
inline RefnumAccess GetRefnumAccess(const TDImpPtr& refnum) {
    return GetRefnumAccess(GetRefnumConfiguration(refnum));
}
inline bool GetRefnumReadTimestamp(const TDImpPtr& refnum) {
    return GetRefnumReadTimestamp(GetRefnumConfiguration(refnum));
}
inline TDImpPtr GetEmbeddedDataType(const TDImpPtr& refnum) {
    return GetEmbeddedDataType(GetRefnumConfiguration(refnum));
}

// How the editor shows an access: for reading and for writing, each 0 if allowed, 1 required, 2 not wanted.
struct AccessTriState {
    uint8_t read, write;
};
AccessTriState AccessWordToTriState(uint32_t access);
uint32_t TriStateToAccessWord(AccessTriState state);

bool IsVariableRefnumType(const TDImpPtr& refnum);
bool IsDataExchangeRefnumType(const TDImpPtr& refnum);  // of a network stream
bool IsRefnumTypeOfClass(const TDImpPtr& refnum, const char* className, bool exact);

// Of a node: the type at the index or, below 0, that of the refnum's variable; without what only aligns it.
TDImpPtr GetNodeDataType(const DSTM* types, const TDImpPtr& refnum, int32_t index);

// Whether a refnum with the first configuration can stand where the second is expected. Left alone when nothing tells
// them apart.
enum ConfigurationFit : uint32_t { kSameConfiguration = 0, kDoesNotFit = 1, kFits = 2 };
void CompareVariableUserData(bool isStream, const QxVariant* a, const QxVariant* b, uint32_t* result);

}  // namespace zd::variable::dynamic

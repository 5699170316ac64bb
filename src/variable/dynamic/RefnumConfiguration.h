// What the type of a variable's refnum says besides its class: the access that the program wants, whether reads answer
// a time, and the type of the variable's value. It is stored in attributes of a variant, the type's user data, which
// may be null.
#pragma once
#include <cstdint>

#include "tdcore/TDImpPtr.h"

class DSTM;
class QxVariant;

namespace zd::variable::dynamic {

struct RefnumAccess {
    bool isSet;
    uint32_t access;  // Access bits
};
RefnumAccess GetRefnumAccess(const QxVariant* configuration);
bool GetRefnumReadTimestamp(const QxVariant* configuration);
TDImpPtr GetEmbeddedDataType(const QxVariant* configuration);               // null when there is none
MgErr SetEmbeddedDataType(const TDImpPtr& type, QxVariant* configuration);  // a null type removes it

const QxVariant* GetRefnumConfiguration(const TDImpPtr& refnum);  // null when there is none, also for other types
inline RefnumAccess GetRefnumAccess(const TDImpPtr& refnum) {
    return GetRefnumAccess(GetRefnumConfiguration(refnum));
}
inline bool GetRefnumReadTimestamp(const TDImpPtr& refnum) {
    return GetRefnumReadTimestamp(GetRefnumConfiguration(refnum));
}
inline TDImpPtr GetEmbeddedDataType(const TDImpPtr& refnum) {
    return GetEmbeddedDataType(GetRefnumConfiguration(refnum));
}

// An access as the editor shows it, for reading and for writing: 0 allowed, 1 required, 2 not wanted.
struct AccessTriState {
    uint8_t read, write;
};
AccessTriState AccessWordToTriState(uint32_t access);
uint32_t TriStateToAccessWord(AccessTriState state);

bool IsVariableRefnumType(const TDImpPtr& refnum);
bool IsDataExchangeRefnumType(const TDImpPtr& refnum);  // true for refnums of network streams
bool IsRefnumTypeOfClass(const TDImpPtr& refnum, const char* className, bool exact);

// The type of a node's value: the one at the index or, for an index below 0, that of the refnum's variable. Types that
// only align others are skipped, and views have the type of the whole value.
TDImpPtr GetNodeDataType(const DSTM* types, const TDImpPtr& refnum, int32_t index);

// Whether a refnum with configuration a can stand where b is expected. *result stays unchanged when they don't differ.
enum ConfigurationFit : uint32_t { kSameConfiguration = 0, kDoesNotFit = 1, kFits = 2 };
void CompareVariableUserData(bool isStream, const QxVariant* a, const QxVariant* b, uint32_t* result);

}  // namespace zd::variable::dynamic

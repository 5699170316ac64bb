// What only the library of a kind can tell about the data that refnum types and refnums carry for it. One question at a
// time, from any thread. 1: the context has gone, or the kind's library doesn't answer that.
#pragma once
#include "objmgr/SessionKinds.h"

class QxVariant;

struct UserDataPair {
    const QxVariant *a, *b;
    uint64_t context;  // of both
};
MgErr GMCompareUserData(const TDOMIdImpPtr& id, const UserDataPair& data, uint32_t* bits);  // 1, 2 and 4
MgErr GMWidenUserData(const TDOMIdImpPtr& id, const UserDataPair& data, QxVariant* widened, uint32_t* result);
MgErr GMGetUserDataError(const TDOMIdImpPtr& id, const UserDataPair& data, uint64_t* result);

// Refnums that stand for values of a type. 53: it can't be set. Without the function there is no such type, which is no
// error.
MgErr GMHasEmbeddedDataType(const TDOMIdImpPtr& id, const void* refnum, uint64_t context, uint32_t* answer);
MgErr GMGetEmbeddedDataType(const TDOMIdImpPtr& id, const void* refnum, uint64_t context, QxVariant** type);
MgErr GMSetEmbeddedDataType(const TDOMIdImpPtr& id, const void* refnum, uint64_t context, QxVariant* type);

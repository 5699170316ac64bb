// Questions that only the library of a kind can answer, about the data that refnum types and refnums carry for it. One
// question at a time, from any thread. 1: the context has gone, or the library doesn't answer the question.
#pragma once
#include "objmgr/SessionKinds.h"

class QxVariant;

struct UserDataPair {
    const QxVariant *a, *b;
    uint64_t context;  // of both data
};
MgErr GMCompareUserData(const TDOMIdImpPtr& id, const UserDataPair& data, uint32_t* bits);  // bits: 1, 2 and 4
MgErr GMWidenUserData(const TDOMIdImpPtr& id, const UserDataPair& data, QxVariant* widened, uint32_t* result);
MgErr GMGetUserDataError(const TDOMIdImpPtr& id, const UserDataPair& data, uint64_t* result);

// For refnums that stand for values of a type. kErrNotSupported: the type can't be set. A kind without the function has
// no such types, which is no error.
MgErr GMHasEmbeddedDataType(const TDOMIdImpPtr& id, const void* refnum, uint64_t context, uint32_t* answer);
MgErr GMGetEmbeddedDataType(const TDOMIdImpPtr& id, const void* refnum, uint64_t context, QxVariant** type);
MgErr GMSetEmbeddedDataType(const TDOMIdImpPtr& id, const void* refnum, uint64_t context, QxVariant* type);

// The types that the engine builds in code: the data of its events, the records in which classes keep their changes,
// and others that several parts share. All are interned.
#pragma once
#include "tdcore/QualifiedName.h"
#include "tdcore/TDOMIdImp.h"

// The data of each kind of event: clusters that all begin with the elements of the first one. Their numbers are fixed.
constexpr int32_t kEventDataTDs = 35;
extern const TDImpPtr* gEventDataTDs;  // null until they are built

MgErr InitEventDataTDs();    // also builds the names below, and finds the classes of objects
void ReleaseEventDataTDs();  // does nothing when there are none

// The names of the type definitions for matrices. Empty until the types of event data are built.
const QualifiedName& RealMatrixTypedefName();
const QualifiedName& ComplexMatrixTypedefName();
const QualifiedName& RealMatrixSilverTypedefName();
const QualifiedName& ComplexMatrixSilverTypedefName();
bool TDIsListedTypedef2DArrayA(const TDImpPtr& type);  // true for a matrix of real numbers
bool TDIsListedTypedef2DArrayB(const TDImpPtr& type);  // true for a matrix of complex numbers

const TDImpPtr& GetStringUserEventRefnumTDR();
const TDImpPtr& GetRootClassInstTDR();
const TDImpPtr& GetLibraryVersionStateTDR();
const TDImpPtr& GetEntry913ArrayTDR();  // the array of signals in dynamic data
const TDImpPtr& GetMutationRecordTDR();
const TDImpPtr& GetMutationHistoryTDR();
const TDImpPtr& GetNetworkStreamRefnumTDR();
const TDImpPtr& GetVariableObjectRefnumTDR();

// The type of references to objects of an object manager's class. kind: one that identifies its class by a name.
TDImpPtr MakeClassRefnumTDR(const char* typeName, const char* className, uint16_t kind = kRefnumUserDefinedTag);

// The types that the engine builds in code: the data of its events, the records that classes keep of their changes, and
// others that several parts share. All are interned.
#pragma once
#include "tdcore/QualifiedName.h"
#include "tdcore/TDOMIdImp.h"

// What the record of each kind of event holds: clusters that all begin with the elements of the first. The numbers are
// fixed.
constexpr int32_t kEventDataTDs = 35;
extern const TDImpPtr* gEventDataTDs;  // null while they are not built

MgErr InitEventDataTDs();    // builds them and the names below, and finds the classes of objects
void ReleaseEventDataTDs();  // harmless when there are none

// The type definitions of matrices; empty while the event data types are not built.
const QualifiedName& RealMatrixTypedefName();
const QualifiedName& ComplexMatrixTypedefName();
const QualifiedName& RealMatrixSilverTypedefName();
const QualifiedName& ComplexMatrixSilverTypedefName();
bool TDIsListedTypedef2DArrayA(const TDImpPtr& type);  // a matrix of real numbers
bool TDIsListedTypedef2DArrayB(const TDImpPtr& type);  // of complex ones

const TDImpPtr& GetStringUserEventRefnumTDR();
const TDImpPtr& GetRootClassInstTDR();
const TDImpPtr& GetLibraryVersionStateTDR();
const TDImpPtr& GetEntry913ArrayTDR();  // of the signals in dynamic data
const TDImpPtr& GetMutationRecordTDR();
const TDImpPtr& GetMutationHistoryTDR();
const TDImpPtr& GetNetworkStreamRefnumTDR();
const TDImpPtr& GetVariableObjectRefnumTDR();

// A reference to objects of a class of the object manager, of one of the kinds that know them by a name.
TDImpPtr MakeClassRefnumTDR(const char* typeName, const char* className, uint16_t kind = kRefnumUserDefinedTag);

// The questions of types and typed values to the layers above them.
#pragma once
#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

class GDataDispatchTable;
class IMDTManagerForTDCore;
class QXDataReader;
class QXDataWriter;
class QxVariant;

// The manager of measurement data, see tdcore/MDTManager.h. Null until its flavors have been made.
IMDTManagerForTDCore* GetMDTManager();

uint32_t EventTypeItem(uint32_t event);  // the item of the enumeration that replaces the event in old lists of events
// Adds the size of a value, with everything that it owns.
void AddSizeOfValue(const void* data, const TDImpPtr& type, uint64_t* blocks, uint64_t* bytes);
// Reports a variant, with the prefix on each line.
void DbgPrintQxVariant(const char* prefix, const QxVariant* variant);

// Whether values of the type contain values of classes that programs define: their default isn't zeros. References
// don't count.
bool HoldsClassInstances(const TDImpPtr& type);
// Whether a program can have values of the type now: kErrNotInstantiable when a class is not in memory,
// kErrClassIsBroken when it is broken.
MgErr TDRContainsUnresolvedForDiagUDClass(const TDImpPtr& type);

// Compares tags, or refnums of one class, whose types differ only in their user data. 0: *status, a comparison result,
// is the answer.
int32_t TDCallTagBaseComparisonFunc(const TDImpPtr& tag, const QxVariant* a, const QxVariant* b, uint64_t contextA,
                                    uint64_t contextB, uint32_t* status);
int32_t TDCallRCRefnumComparisonFunc(const TDOMIdImpPtr& id, const QxVariant* a, const QxVariant* b, uint64_t contextA,
                                     uint64_t contextB, uint32_t* status);

// Makes the table of functions for the elements of a collection, from the routines of compiled code. operations: null
// for a collection that has been loaded. Null when memory runs out.
GDataDispatchTable* NewGDataDispatchTable(const TDImpPtr& type, const void* operations);

// The text for a queue or a notifier: its name in that application context.
MgErr RefnumToDisplayText(const TDImpPtr& type, uint32_t refnum, uint64_t context, LStrHandle* text, bool withCounts);

// Refnums that name a resource or a session: texts and saved data contain the name. Values may lie anywhere in packed
// data.
bool UDRefnumDataIsCookie();  // a setting: whether values of user-defined refnums are cookies, or addresses
size_t RefnumNameLength(const TDImp& type, const void* value);
MgErr CopyRefnumName(const TDImp& type, const void* value, LStrHandle* name,
                     int32_t length);  // the length class of the string type
void WriteRefnumName(const TDImp& type, const void* value, QXDataWriter& writer);              // as a long string
// An empty name gives no refnum.
MgErr FindTagRefnum(const TDImpPtr& type, const LStr* name, void* value);

// The sessions of user-defined refnums.
MgErr SessionOfRefnum(const void* value, uint64_t* session);
MgErr PutSessionIntoRefnum(const TDImpPtr& type, uint64_t session, void* value);
// Writes the data that are saved behind the refnum's name, see objmgr/FlattenSessions.cpp, and answers their size.
int32_t GMFlatRefnumData(const TDImpPtr& type, const void* value, QXDataWriter& writer, bool write, size_t nameSize);
// Writes the text that the library saves in place of the name; false for none.
bool GMWriteFlatName(const void* value, QXDataWriter& writer);
MgErr GMFlatRefnumDataUnflatten(const TDImpPtr& type, void* value, QXDataReader& reader);

// The classes of refnums.
bool RefnumServesAs(const TDOMIdImpPtr& id, const TDOMIdImpPtr& ancestor);
// True for IVI classes that can replace each other.
bool HasFlaggedParent(const TDOMIdImpPtr& id, const TDOMIdImpPtr& parent);
MgErr OMGetParentId(const TDOMIdImpPtr& id, TDOMIdImpPtr* parent);  // null for a class without a parent
// Which refnums of the kind can replace each other. 0: all, 1: those of related classes, 2: those of equal names, 3: as
// 2, and descendants can replace their ancestors.
uint32_t RefnumInheritance(const TDOMIdImpPtr& id);

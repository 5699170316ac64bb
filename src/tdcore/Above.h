// What types and typed values ask of the floors above.
#pragma once
#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

class GDataDispatchTable;
class IMDTManagerForTDCore;
class QXDataReader;
class QXDataWriter;
class QxVariant;

// Of measurement data, see tdcore/MDTManager.h. Null until their flavors are made.
IMDTManagerForTDCore* GetMDTManager();

uint32_t EventTypeItem(uint32_t event);  // of the enumeration that old lists of events are converted to
// With all that the value owns.
void AddSizeOfValue(const void* data, const TDImpPtr& type, uint64_t* blocks, uint64_t* bytes);
void DbgPrintQxVariant(const char* prefix, const QxVariant* variant);  // reports it, each line behind the prefix

// Of classes that programs define: their default isn't zeros. References to such values don't count.
bool HoldsClassInstances(const TDImpPtr& type);
// Whether a program can have values of the type now: 1527 when a class is not in memory, 1531 when it is broken.
MgErr TDRContainsUnresolvedForDiagUDClass(const TDImpPtr& type);

// Whether tags, or refnums of one class, match although their types have different user data: 0 when the status that it
// leaves, a comparison result, is the answer.
int32_t TDCallTagBaseComparisonFunc(const TDImpPtr& tag, const QxVariant* a, const QxVariant* b, uint64_t contextA,
                                    uint64_t contextB, uint32_t* status);
int32_t TDCallRCRefnumComparisonFunc(const TDOMIdImpPtr& id, const QxVariant* a, const QxVariant* b, uint64_t contextA,
                                     uint64_t contextB, uint32_t* status);

// What the elements of a collection are handled by: with the routines of compiled code, or null for those that have
// been loaded. Null when memory runs out.
GDataDispatchTable* NewGDataDispatchTable(const TDImpPtr& type, const void* operations);

// What people read for a queue or a notifier: its name in that application context.
MgErr RefnumToDisplayText(const TDImpPtr& type, uint32_t refnum, uint64_t context, LStrHandle* text, bool withCounts);

// Refnums that name a resource or a session: texts and saved data have the name. Values may lie anywhere in packed
// data.
bool UDRefnumDataIsCookie();  // a setting: the values of user-defined ones are cookies, not addresses
size_t RefnumNameLength(const TDImp& type, const void* value);
MgErr CopyRefnumName(const TDImp& type, const void* value, LStrHandle* name,
                     int32_t length);  // the string type's length class
void WriteRefnumName(const TDImp& type, const void* value, QXDataWriter& writer);              // as a long string
MgErr FindTagRefnum(const TDImpPtr& type, const LStr* name, void* value);                      // an empty name: none

// The sessions of user-defined refnums.
MgErr SessionOfRefnum(const void* value, uint64_t* session);
MgErr PutSessionIntoRefnum(const TDImpPtr& type, uint64_t session, void* value);
// What saved data hold of them beside the refnum's name: see objmgr/FlattenSessions.cpp. The size of that.
int32_t GMFlatRefnumData(const TDImpPtr& type, const void* value, QXDataWriter& writer, bool write, size_t nameSize);
bool GMWriteFlatName(const void* value, QXDataWriter& writer);  // what the library saves in its place; false for none
MgErr GMFlatRefnumDataUnflatten(const TDImpPtr& type, void* value, QXDataReader& reader);

// The classes of refnums.
bool RefnumServesAs(const TDOMIdImpPtr& id, const TDOMIdImpPtr& ancestor);
bool HasFlaggedParent(const TDOMIdImpPtr& id, const TDOMIdImpPtr& parent);  // IVI classes that serve for each other
MgErr OMGetParentId(const TDOMIdImpPtr& id, TDOMIdImpPtr* parent);  // null for a class without
// Which classes of its kind serve for each other. 0: all, 1: related ones, 2: those of one name, 3: as 2, and
// descendants for their ancestors.
uint32_t RefnumInheritance(const TDOMIdImpPtr& id);

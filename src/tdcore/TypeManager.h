// The start and end of the type core, and the collection of types that nobody uses any more.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"

class ITDDictionary;
class IServiceObject;

// Types may be made and read while this service runs.
IServiceObject* GetTypeManagerService();

// Drops interned types and attributes that only their dictionaries hold, until nothing more goes. Other threads may use
// types meanwhile.
void GarbageCollectTypes();

void RegisterDictionaryForGC(ITDDictionary* dictionary);  // at most 10
void ClearRegisteredDictionaries();
const std::vector<ITDDictionary*>& GetRegisteredDictionaries();

// Types that refer to themselves through a typedef, as the connector pane of a VI that takes a reference to itself, are
// found again by that typedef.
MgErr InitRecursiveTypes();
void UninitRecursiveTypes();
bool PurgeRecursiveTypes();  // drops those that nothing reaches; true when there were any
MgErr RegisterRecursiveType(const TDImpPtr& type);  // 1 when the type is none
TDImpPtr LookupRecursiveType(const TDTypedefImpPtr& typedefAttr);
bool IsRecursiveTypeReference(const TDImpPtr& type);
TDImpPtr ResolveRecursiveType(const TDImpPtr& type);  // other types answer themselves

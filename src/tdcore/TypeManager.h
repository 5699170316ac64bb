// Starts and stops the type core, and collects unused types.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"

class ITDDictionary;
class IServiceObject;

// Types can be made and read while this service runs.
IServiceObject* GetTypeManagerService();

// Drops all interned types and attributes that only their dictionaries hold. Other threads may use types meanwhile.
void GarbageCollectTypes();

void RegisterDictionaryForGC(ITDDictionary* dictionary);  // at most 10 can be registered
void ClearRegisteredDictionaries();
const std::vector<ITDDictionary*>& GetRegisteredDictionaries();

// Types that refer to themselves through a type definition, such as the connector pane of a VI that takes a reference
// to itself. They are found again by that definition.
MgErr InitRecursiveTypes();
void UninitRecursiveTypes();
bool PurgeRecursiveTypes();  // drops unreachable types; true when there were any
MgErr RegisterRecursiveType(const TDImpPtr& type);  // kErrBadArg for any other type
TDImpPtr LookupRecursiveType(const TDTypedefImpPtr& typedefAttr);
bool IsRecursiveTypeReference(const TDImpPtr& type);
TDImpPtr ResolveRecursiveType(const TDImpPtr& type);  // other types are answered unchanged

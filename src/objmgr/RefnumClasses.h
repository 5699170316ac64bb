// What refnum objects ask about the classes that the object manager keeps.
#pragma once
#include "tdcore/TDImpPtr.h"

class OMClass;
struct RefObject;

const char* OMClassDataName(const OMClass* omClass);
const OMClass* OMFirstParentClass(const OMClass* omClass);  // null when there is none

// Of the class manager for a class name: whether its objects' names are kept in order. True without a manager.
bool OMHasOrderedNames(LStrHandle className);
// Whether the names of a refnum type's objects differ by letter case. False when the type has no class.
bool OMHasCaseSensitiveNames(const TDImpPtr& type);

// Locks of single objects, which spare that of their list. Where the system has no service for them they are disabled.
int32_t CookieTableInit();  // 1 when they are enabled
void CookieTableShutdown();
void CookieTableRegister(RefObject* object, bool isOpen);

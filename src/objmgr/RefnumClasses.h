// Answers questions of refnum objects about the object manager's classes.
#pragma once
#include "tdcore/TDImpPtr.h"

class OMClass;
struct RefObject;

const char* OMClassDataName(const OMClass* omClass);
const OMClass* OMFirstParentClass(const OMClass* omClass);  // null for none

// Whether the names of a class's objects are kept in order. The class manager tells it; true without a manager.
bool OMHasOrderedNames(LStrHandle className);
// Whether the names of a refnum type's objects differ by letter case. False when the type has no class.
bool OMHasCaseSensitiveNames(const TDImpPtr& type);

// Locks for single objects, which would make the lock of a whole list unnecessary. They are disabled where the system
// lacks a service for them.
int32_t CookieTableInit();  // 1 when the locks are enabled
void CookieTableShutdown();
void CookieTableRegister(RefObject* object, bool isOpen);

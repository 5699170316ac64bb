// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "objmgr/RefnumClasses.h"

// There are no classes yet, and no class managers.
const char* OMClassDataName(const OMClass*) { return ""; }
const OMClass* OMFirstParentClass(const OMClass*) { return nullptr; }
bool OMHasOrderedNames(LStrHandle) { return true; }
bool OMHasCaseSensitiveNames(const TDImpPtr&) { return false; }

int32_t CookieTableInit() { return 0; }
void CookieTableShutdown() {}
void CookieTableRegister(RefObject*, bool) {}

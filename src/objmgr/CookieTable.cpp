// Locks for single refnum objects need a service of the system that reads memory which may have been freed. Linux has
// none: so these locks stay disabled, and the mutex of a list guards its objects.
#include "objmgr/RefnumClasses.h"

int32_t CookieTableInit() {
    return 0;
}
void CookieTableShutdown() {}
void CookieTableRegister(RefObject*, bool) {}

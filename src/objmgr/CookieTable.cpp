// Locks of single refnum objects need a service of the system that reads memory which may have gone. Linux has none, so
// they stay disabled, and objects are guarded by the mutex of their list.
#include "objmgr/RefnumClasses.h"

int32_t CookieTableInit() {
    return 0;
}
void CookieTableShutdown() {}
void CookieTableRegister(RefObject*, bool) {}

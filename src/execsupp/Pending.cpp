// Stand-ins for what is not built yet.
#include "execsupp/RegisteredBlocks.h"
#include "execsupp/RsrcObjNames.h"
#include "mgcore/MemoryManager.h"

// There are no such objects yet, so none has a name.
MgErr CopyRsrcObjNameToStr(const void*, LStrHandle* name, uint32_t) {
    return DSDisposeHandleVar(reinterpret_cast<UHandle*>(name));
}

// There is no list of refnum objects yet.
void NewRegisteredBlock(void** block, int32_t) {
    *block = nullptr;
}
int32_t CheckRegisteredBlock(void*, int32_t, int32_t) {
    return -1;
}
int32_t UnregisterBlock(void*) {
    return 0;
}

// Stand-ins for what is not built yet.
#include "execsupp/RsrcObjNames.h"
#include "mgcore/MemoryManager.h"

// There are no such objects yet, so none has a name.
MgErr CopyRsrcObjNameToStr(const void*, LStrHandle* name, uint32_t) {
    return DSDisposeHandleVar(reinterpret_cast<UHandle*>(name));
}

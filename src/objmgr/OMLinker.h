// What classes of refnums would ask of the linker. This engine's links nothing for them: whoever asks for it hears so.
#pragma once
#include "mgcore/MgTypes.h"

class OMQXObjLinkerMgr {  // counted; any thread
public:
    uint32_t AddRef() { return __atomic_add_fetch(&m_refCount, 1, __ATOMIC_RELAXED); }
    uint32_t ObjMgrClassRelease();  // the last one destroys it; both return the new count

private:
    friend OMQXObjLinkerMgr* NewOMLinkerMgr();
    OMQXObjLinkerMgr() = default;
    ~OMQXObjLinkerMgr() = default;
    uint32_t m_refCount = 1;
};
OMQXObjLinkerMgr* NewOMLinkerMgr();  // the caller's; null when memory runs out

MgErr OMLinkerRemoveLinkRef();  // these three answer 1043
MgErr OMLinkerAddLinkRef();
MgErr OMLinkerLinkRefNeedsUpdate();

// The linker's part for classes of refnums. This engine links nothing for them, and the functions say so.
#pragma once
#include "mgcore/MgTypes.h"

class OMQXObjLinkerMgr {  // counted; any thread
public:
    uint32_t AddRef() { return __atomic_add_fetch(&m_refCount, 1, __ATOMIC_RELAXED); }
    uint32_t ObjMgrClassRelease();  // the last release destroys it; both functions return the new count

private:
    friend OMQXObjLinkerMgr* NewOMLinkerMgr();
    OMQXObjLinkerMgr() = default;
    ~OMQXObjLinkerMgr() = default;
    uint32_t m_refCount = 1;
};
OMQXObjLinkerMgr* NewOMLinkerMgr();  // the caller owns it; null when memory runs out

MgErr OMLinkerRemoveLinkRef();  // these three always answer kErrNotServed
MgErr OMLinkerAddLinkRef();
MgErr OMLinkerLinkRefNeedsUpdate();

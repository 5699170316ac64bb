#include "objmgr/OMLinker.h"

#include <new>

#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"

OMQXObjLinkerMgr* NewOMLinkerMgr() {
    return new (std::nothrow) OMQXObjLinkerMgr;
}
uint32_t OMQXObjLinkerMgr::ObjMgrClassRelease() {
    const uint32_t left = __atomic_sub_fetch(&m_refCount, 1, __ATOMIC_ACQ_REL);
    if (!left) delete this;
    return left;
}

static MgErr Refuse(const char* function) {
    DbgMsg(kDWarn) << function << " : This function should never be called in this version of Qarnix.";
    return kErrNotServed;
}
MgErr OMLinkerRemoveLinkRef() {
    return Refuse("OMLinkerRemoveLinkRef");
}
MgErr OMLinkerAddLinkRef() {
    return Refuse("OMLinkerAddLinkRef");
}
MgErr OMLinkerLinkRefNeedsUpdate() {
    return Refuse("OMLinkerLinkRefNeedsUpdate");
}

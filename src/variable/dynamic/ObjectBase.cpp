#include "variable/dynamic/ObjectBase.h"

#include <mutex>

#include "qxrt/Errors.h"
#include "tdcore/SharedTDs.h"
#include "variable/Status.h"
#include "variable/URL.h"

namespace zd::variable::dynamic {

static std::mutex gOpenMutex;
ObjectLock::ObjectLock() {
    gOpenMutex.lock();
}
ObjectLock::~ObjectLock() {
    gOpenMutex.unlock();
}

static void Unsupported(Status* status, uint32_t line) {
    status->SetError(kErrNotByVariable, kEngineComponent, QX_SOURCE_NAME, line);
}

IObject::IObject(std::unique_ptr<URL> url, std::string name, std::string className)
    : m_url(std::move(url)), m_name(std::move(name)), m_className(std::move(className)) {}

void IObject::GetChildren(std::vector<Ptr>*, Status* status) const {
    Unsupported(status, __LINE__);
}
uint32_t IObject::GetAccessCapabilities(Status* status) const {
    Unsupported(status, __LINE__);
    return 0;
}
void IObject::Open(uint32_t, const TDImpPtr&, bool, Status* status) {
    Unsupported(status, __LINE__);
}
void IObject::OpenForNode(uint32_t, const TDImpPtr&, bool, Status* status) {
    Unsupported(status, __LINE__);
}
void IObject::Reopen(uint32_t access, bool readsTime, OpenWait*, Status* status) {
    AddAccess(access, readsTime, status);
}
void IObject::Read(void*, ATime128*, Status* status) {
    Unsupported(status, __LINE__);
}
void IObject::ReadElement(void*, ATime128*, uint8_t*, uint32_t*, Status* status) {
    Unsupported(status, __LINE__);
}
void IObject::Write(const void*, Status* status) {
    Unsupported(status, __LINE__);
}
void IObject::ReadScanned(bool, void*, ATime128*, Status* status) {
    Unsupported(status, __LINE__);
}
void IObject::WriteScanned(bool, const void*, Status* status) {
    Unsupported(status, __LINE__);
}
TDImpPtr IObject::GetDataType(Status* status) const {
    Unsupported(status, __LINE__);
    return GetVoidTDR();
}

void IObject::SetOpened(uint32_t access, const TDImpPtr& type, bool readsTime, Status* status) {
    if (status->IsError()) return;
    m_access = access;
    m_openType = type;
    m_readsTime = readsTime;
    m_isOpen = true;
}
void IObject::AddAccess(uint32_t access, bool readsTime, Status* status) {
    if (status->IsError()) return;
    m_access |= access;
    if (readsTime) m_readsTime = true;
}
void IObject::ResetOpenState(Status*) {
    m_isOpen = m_isExplicit = false;
    m_access = 0;
    m_openType = nullptr;
}

}  // namespace zd::variable::dynamic

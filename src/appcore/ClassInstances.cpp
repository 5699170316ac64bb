#include "qxrt/ClassInstances.h"

#include "mgcore/DebugStream.h"

// Each kind is a case here, which calls a function of the component that makes the object. Those of the data-connection
// client (1 sockets, 8 its threads), of user sessions (2) and of waveforms (3 one, 4 an array) come with their
// components.
void* CreateQXClassInstance(uint32_t kind, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t) {
    constexpr uint32_t kUserSessions = 2;
    if (kind == kUserSessions) DbgMsg(kDWarn) << "UserSessionManager not initialized.";
    return nullptr;
}

#include "qxrt/ClassInstances.h"

#include "mdt/WaveformObjects.h"
#include "mgcore/DebugStream.h"

namespace {

// Of doubles.
void* MakeWaveform(bool isArray) {
    constexpr int16_t kDoubles = 3;
    void* object = nullptr;
    return CreateWaveformObject(kDoubles, isArray, &object) ? nullptr : object;
}

}  // namespace

// Each kind is a case here, which calls a function of the component that makes the object. Those of the data-connection
// client, 1 a socket and 8 its threads, and of user sessions come with their components.
void* CreateQXClassInstance(uint32_t kind, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t) {
    enum Kind : uint32_t { kUserSessions = 2, kWaveform = 3, kWaveforms = 4 };
    switch (kind) {
        case kUserSessions:
            DbgMsg(kDWarn) << "UserSessionManager not initialized.";
            return nullptr;
        case kWaveform:
        case kWaveforms:
            return MakeWaveform(kind == kWaveforms);
        default:
            return nullptr;
    }
}

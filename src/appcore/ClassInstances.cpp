#include "qxrt/ClassInstances.h"

#include "data/WaveformObjects.h"
#include "kelvast/AsyncSocket.h"
#include "kelvast/UserSessionManager.h"

namespace {

// Makes a waveform of doubles, or an array of waveforms.
void* MakeWaveform(bool isArray) {
    constexpr int16_t kDoubles = 3;
    void* object = nullptr;
    return CreateWaveformObject(kDoubles, isArray, &object) ? nullptr : object;
}

}  // namespace

// Makes an object by the number of its kind. Each case calls a function of the component with that class.
void* CreateQXClassInstance(uint32_t kind, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t) {
    enum Kind : uint32_t { kSocket = 1, kUserSessions = 2, kWaveform = 3, kWaveforms = 4, kSocketThreads = 8 };
    switch (kind) {
        case kSocket:
            return NewAsyncSocket();
        case kSocketThreads:
            return NewAsyncSocketThreadProvider();
        case kUserSessions:
            return static_cast<IQXUserSessionManager*>(QXUserSessionManager::Instance());
        case kWaveform:
        case kWaveforms:
            return MakeWaveform(kind == kWaveforms);
        default:
            return nullptr;
    }
}

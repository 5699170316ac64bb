// Windows of a host, in which the engine shows its own. The host hands in a provider, which makes them; the engine
// tells it which of them it uses. For the UI thread.
#pragma once
#include "qxrt/HostWindows.h"

struct _XDisplay;

// The host's, so the order of the functions is fixed. Results below 0 are failures.
class IAssimilatedWindowProvider {
public:
    virtual int32_t QueryInterface(const void* id, void** out) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
    virtual int32_t Initialize(uint64_t argument) = 0;
    virtual int32_t Uninitialize(uint64_t argument) = 0;
    virtual int32_t CreateNativeWindow(_XDisplay* display, uint64_t word1, uint64_t word2, unsigned long* window) = 0;
    virtual int32_t DestroyNativeWindow(_XDisplay* display, unsigned long window) = 0;
    virtual int32_t DetachNativeWindow(_XDisplay* display, unsigned long window) = 0;

protected:
    ~IAssimilatedWindowProvider() = default;
};

int32_t CreateAssimilatedWindow(IAssimilatedWindowProvider* provider, uint64_t word1, uint64_t word2,
                                unsigned long* window);
int32_t DestroyAssimilatedWindow(IAssimilatedWindowProvider* provider, unsigned long window);
void RemoveAssimilatedWindows(const IAssimilatedWindowProvider* provider);  // they are no longer offered

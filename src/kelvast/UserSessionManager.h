// Finds providers of sessions by their names. The libraries for data connections register them, and reach each other's
// providers through it. They get the single object with CreateQXClassInstance.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "wuq_shared/IUnknown.h"

using SessionProvider = HResult (*)(void* first, void* second);

// The order of the virtual functions is given by the libraries. Letter case doesn't count in names.
class IQXUserSessionManager : public IUnknown {
public:
    virtual HResult CallProvider(const IZDStr* name, void* first, void* second) = 0;
    // Replaces an earlier provider of that name.
    virtual HResult RegisterProvider(const IZDStr* name, SessionProvider provider) = 0;
    virtual HResult UnregisterProvider(const IZDStr* name) = 0;  // waits until other threads have left the provider
    virtual ~IQXUserSessionManager() = default;
};

class QXUserSessionManager final : public IQXUserSessionManager {
public:
    static QXUserSessionManager* Instance();

    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    uint32_t AddRef() override { return 1; }  // the object stays as long as the process
    uint32_t Release() override { return 1; }
    HResult CallProvider(const IZDStr* name, void* first, void* second) override;
    HResult RegisterProvider(const IZDStr* name, SessionProvider provider) override;
    HResult UnregisterProvider(const IZDStr* name) override;

private:
    struct Provider {
        std::string name;
        SessionProvider function;
        std::vector<std::thread::id> callers;
    };
    std::vector<std::shared_ptr<Provider>>::iterator Find(const IZDStr* name);

    std::mutex m_mutex;  // not held while a provider runs, since it may call the manager
    std::condition_variable m_callEnded;
    std::vector<std::shared_ptr<Provider>> m_providers;
};

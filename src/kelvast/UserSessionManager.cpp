#include "kelvast/UserSessionManager.h"

#include <algorithm>

#include "mgcore/MGSingleton.h"
#include "mgcore/StringUtils.h"

static std::string NameOf(const IZDStr* name) {
    const int32_t length = name ? name->GetLength() : 0;
    return length > 0 ? std::string(name->GetData(), static_cast<size_t>(length)) : std::string();
}

QXUserSessionManager* QXUserSessionManager::Instance() {
    return &MGSingleton<QXUserSessionManager>();
}

std::vector<std::shared_ptr<QXUserSessionManager::Provider>>::iterator QXUserSessionManager::Find(const IZDStr* name) {
    const std::string wanted = NameOf(name);
    return std::find_if(m_providers.begin(), m_providers.end(),
                        [&](const auto& one) { return StdStringCaseEqual(one->name, wanted); });
}

HResult QXUserSessionManager::CallProvider(const IZDStr* name, void* first, void* second) {
    if (!name || !second) return kHResultBadArg;
    std::unique_lock lock(m_mutex);
    const auto found = Find(name);
    if (found == m_providers.end()) return kHResultFail;
    const std::shared_ptr<Provider> provider = *found;
    const SessionProvider function = provider->function;
    std::vector<std::thread::id>& callers = provider->callers;
    callers.push_back(std::this_thread::get_id());
    lock.unlock();
    const HResult result = function(first, second);
    lock.lock();
    callers.erase(std::find(callers.begin(), callers.end(), std::this_thread::get_id()));
    m_callEnded.notify_all();
    return result;
}

HResult QXUserSessionManager::RegisterProvider(const IZDStr* name, SessionProvider function) {
    if (NameOf(name).empty() || !function) return kHResultBadArg;
    const std::lock_guard lock(m_mutex);
    const auto found = Find(name);
    if (found == m_providers.end())
        m_providers.push_back(std::make_shared<Provider>(Provider{NameOf(name), function, {}}));
    else
        (*found)->function = function;
    return kHResultOK;
}

HResult QXUserSessionManager::UnregisterProvider(const IZDStr* name) {
    if (NameOf(name).empty()) return kHResultBadArg;
    std::unique_lock lock(m_mutex);
    const auto found = Find(name);
    if (found == m_providers.end()) return kHResultFail;
    const std::shared_ptr<Provider> provider = *found;
    m_providers.erase(found);
    const auto isSelf = [self = std::this_thread::get_id()](std::thread::id one) { return one == self; };
    m_callEnded.wait(lock, [&] { return std::all_of(provider->callers.begin(), provider->callers.end(), isSelf); });
    return kHResultOK;
}

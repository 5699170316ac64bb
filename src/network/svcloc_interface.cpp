/*
 * Turns lookups, registrations and removals of named services into requests to a service locator,
 * and lists the names this process has registered so that they can be removed at its end. Each
 * operation hands SvcLocUtil_SendRequest a lambda, which reads the port or updates the list and
 * then calls the caller's callback. The Blocking variants start the same operations and sleep
 * until that callback arrives, which is why they refuse to run on the monitor's thread. The first
 * registration waits for a clean-up of old names, unless that was already done at initialisation.
 */
#include "network/svcloc_interface.h"

#include <strings.h>

#include <algorithm>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "network/ServiceLocatorRequest.h"
#include "network/SplitTimer.h"
#include "network/connect.h"
#include "network/notify.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"

namespace {

// The slash is dropped before escaping, and only one of them: "//a" goes on as "/a".
std::string NameInRequest(const std::string& name) {
    return EscapeForURI(name.starts_with('/') ? name.substr(1) : name);
}

// The names that this process has registered. They are removed when the process ends.
class ManageSLRegisteredQXServices {
public:
    // Removes names that a crashed run may have left. Don't call it on the monitor's thread, which the requests need.
    void EnsureCleaned() {
        const std::lock_guard lock(m_initMutex);
        // The mutex stays locked during the requests, so a second caller waits until the old names
        // are gone before it registers its own. It is not recursive: nothing that CleanUp calls
        // may come back here, and so the removal functions don't call EnsureCleaned.
        if (std::exchange(m_isCleaned, true)) return;
        CleanUp();
    }
    void Finish() {
        const std::lock_guard lock(m_initMutex);
        // Without an earlier clean-up nothing was registered through this interface, and no
        // request is sent. Resetting the flag makes a later registration clean up again.
        if (std::exchange(m_isCleaned, false)) CleanUp();
    }
    MgErr Remember(const std::string& name, bool externally) {
        const std::lock_guard lock(m_listMutex);
        // A name that is already listed keeps its first externally flag. Names are compared as
        // passed, with their slash, so Forget needs the same spelling as Remember.
        if (Find(name) == m_services.end()) m_services.push_back({name, externally});
        return kErrNone;
    }
    MgErr Forget(const std::string& name) {
        const std::lock_guard lock(m_listMutex);
        const auto found = Find(name);
        if (found == m_services.end()) return kErrGeneric;
        m_services.erase(found);
        return kErrNone;
    }

private:
    struct Service {
        std::string name;
        bool rememberedExternally;
    };
    std::vector<Service>::iterator Find(const std::string& name) {
        return std::find_if(m_services.begin(), m_services.end(), [&](const Service& one) { return one.name == name; });
    }
    void CleanUp() {
        // The tree under the application's prefix goes first, because it can hold names of an
        // earlier run that the list doesn't know. The listed names follow one by one, since they
        // may lie outside that prefix. Errors are ignored: the clean-up does what it can.
        const uint32_t timeoutMs = SvcLocUtil_GetTimeout();
        SvcLocUtil_RemoveServiceTreeBlocking(kThisMachine, SvcLocUtil_GetApplicationPrefix(), timeoutMs, true);
        std::vector<Service> left;
        {
            // The list is emptied under the lock, but the requests run without it. Their callbacks
            // call Forget on the monitor's thread, which needs this mutex while the present thread
            // waits for them; holding it would block both. Forget then finds nothing, and its
            // error is ignored.
            const std::lock_guard lock(m_listMutex);
            left.swap(m_services);
        }
        for (const Service& one : left) {
            SvcLocUtil_RemoveServiceBlocking(kThisMachine, one.name, timeoutMs, true);
            if (!one.rememberedExternally)
                DbgMsg(kDPrintf) << "Service \"" << one.name.c_str()
                                 << "\" was unregistered from Service Locator during clean up. User should have "
                                    "explicitly called unregister.";
        }
    }

    std::mutex m_initMutex;  // held during the requests of a clean-up
    bool m_isCleaned = false;
    std::mutex m_listMutex;  // lock it last
    std::vector<Service> m_services;
};
ManageSLRegisteredQXServices gServices;

// Waits for the end of an operation. start gets a callback and its refcon.
template <class Start>
MgErr Blocking(Start start) {
    if (IsNotifyThread()) return kErrGeneric;  // the operation needs this thread, and would never end
    struct Wait {
        std::mutex mutex;
        std::condition_variable ended;
        bool isDone = false;
        MgErr err = kErrNone;
    };
    // Shared, since the callback may still be returning when the wait is over.
    const auto wait = std::make_shared<Wait>();
    // The callback can carry only an integer, so it gets the address of a shared_ptr on the heap,
    // which it takes over and deletes. start must therefore lead to exactly one call: without one
    // the wait below never ends, and a second would use a deleted pointer.
    start(
        [](MgErr err, uint64_t refcon) {
            // Declared before the lock, so that the mutex is unlocked before this reference,
            // possibly the last one, is given up.
            const std::unique_ptr<std::shared_ptr<Wait>> owner(reinterpret_cast<std::shared_ptr<Wait>*>(refcon));
            const std::lock_guard lock((*owner)->mutex);
            (*owner)->err = err;
            (*owner)->isDone = true;
            (*owner)->ended.notify_one();
        },
        reinterpret_cast<uint64_t>(new std::shared_ptr<Wait>(wait)));
    std::unique_lock lock(wait->mutex);
    // The callback may already have run inside start, as it does for an empty name; the predicate
    // then ends the wait at once. There is no time limit here: the request's own must end it.
    wait->ended.wait(lock, [&] { return wait->isDone; });
    return wait->err;
}

void Call(ServiceCallback callback, MgErr err, uint64_t refcon) {
    if (callback) callback(err, refcon);
}
// When this answers true the callback has had its error, so the callers return 0, which means that
// no further call will come.
bool RefusesName(const std::string& name, ServiceCallback callback, uint64_t refcon) {
    if (!name.empty()) return false;
    DbgMsg(kDWarn) << "DuplicateServiceName : invalid CStr service name";
    Call(callback, kErrBadArg, refcon);
    return true;
}

// The first line "port=<number>" or "mapping=<number>", in any case.
bool FindPort(const std::string& body, uint16_t* port) {
    for (size_t at = 0; at < body.size();) {
        // A last line without a line end gives npos, which min turns into the body's size; at then
        // passes the size and ends the loop. In "Host=x\r\nPort=3363\r\n" the first line ends at
        // 6, the next starts at 8, and its digits start 5 further on.
        const size_t end = std::min(body.find("\r\n", at), body.size());
        const std::string line = body.substr(at, end - at);
        at = end + 2;
        const size_t start = !strncasecmp(line.c_str(), "port=", 5)      ? 5
                             : !strncasecmp(line.c_str(), "mapping=", 8) ? 8
                                                                         : 0;
        const std::string digits = line.substr(start);
        // start is 0 for a line with neither key. The limit of five digits keeps stoi from
        // overflowing; 70000 still passes here and is refused by the comparison with UINT16_MAX. A
        // refused line doesn't end the search, so a later one can still supply the port.
        if (!start || digits.empty() || digits.size() > 5 ||
            digits.find_first_not_of("0123456789") != std::string::npos)
            continue;
        const int number = std::stoi(digits);
        if (number > UINT16_MAX) continue;
        *port = static_cast<uint16_t>(number);
        return true;
    }
    return false;
}

// The locator's answer to clients that ask for the service.
std::string RegistrationText(uint16_t port) {
    // The length must count the line end too: port 3363 gives "Port=3363\r\n", which is 11 bytes.
    // FindPort accepts this form of line.
    const std::string body = "Port=" + std::to_string(port) + "\r\n";
    return "HTTP/1.0 200 OK\r\nServer: Service Locator\r\nPragma: no-cache\r\nConnection: Close\r\nContent-Length: " +
           std::to_string(body.size()) + "\r\nContent-Type: text/html\r\n\r\n" + body;
}

class ServLocInterfaceService final : public RefcountedServiceObject_T<ServLocInterfaceService> {
    const char* GetName() const override { return "ServLocInterface"; }
    MgErr Initialize() override {
        // With the setting on, start-up sends no requests, and the first name to be registered or
        // remembered pays for the clean-up.
        if (!GetSetting("ServiceLocator.LazyInit")) gServices.EnsureCleaned();
        return kErrNone;
    }
    MgErr Uninitialize() override {
        gServices.Finish();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetServLocInterfaceService() {
    return ServLocInterfaceService::Instance();
}

int32_t SvcLocUtil_GetServicePort(uint32_t locator, const std::string& name, uint16_t* port, uint32_t timeoutMs,
                                  ServiceCallback callback, uint64_t refcon, uint32_t* connectionOut) {
    if (RefusesName(name, callback, refcon)) return 0;
    return SvcLocUtil_SendRequest(locator, NameInRequest(name), "", StartSplitTimer(timeoutMs), false, connectionOut,
                                  [=](MgErr err, const std::string& body) {
                                      // *port is written before the callback runs, so the callback
                                      // may read it, and it becomes 0 on failure. The lambda holds
                                      // only the pointer: the variable must live until the
                                      // callback has been called.
                                      uint16_t found = 0;
                                      if (!err && !FindPort(body, &found)) err = kErrNoPortOfService;
                                      if (port) *port = found;
                                      Call(callback, err, refcon);
                                  });
}

int32_t SvcLocUtil_RegisterService(uint32_t locator, const std::string& name, uint16_t port, uint32_t timeoutMs,
                                   ServiceCallback callback, uint64_t refcon, uint32_t* connectionOut) {
    if (RefusesName(name, callback, refcon)) return 0;
    // This must come before the request, because the clean-up deletes everything under the
    // application's prefix and could take the new name with it.
    gServices.EnsureCleaned();
    return SvcLocUtil_SendRequest(locator, "publish", NameInRequest(name) + "=" + EscapeForURI(RegistrationText(port)),
                                  StartSplitTimer(timeoutMs), false, connectionOut, [=](MgErr err, const std::string&) {
                                      // Only a name that the locator accepted is listed. It is
                                      // kept unescaped, since CleanUp passes it to the removal,
                                      // which escapes it again.
                                      Call(callback, err ? err : gServices.Remember(name, false), refcon);
                                  });
}

int32_t SvcLocUtil_RemoveService(uint32_t locator, const std::string& name, uint32_t timeoutMs,
                                 ServiceCallback callback, uint64_t refcon, bool ignoreResponse,
                                 uint32_t* connectionOut) {
    if (RefusesName(name, callback, refcon)) return 0;
    // After a failed request the name stays in the list, so the clean-up at the end tries it once
    // more.
    return SvcLocUtil_SendRequest(
        locator, "delete", NameInRequest(name), StartSplitTimer(timeoutMs), ignoreResponse, connectionOut,
        [=](MgErr err, const std::string&) { Call(callback, err ? err : gServices.Forget(name), refcon); });
}

int32_t SvcLocUtil_RemoveServiceTree(uint32_t locator, const std::string& name, uint32_t timeoutMs,
                                     ServiceCallback callback, uint64_t refcon, bool ignoreResponse,
                                     uint32_t* connectionOut) {
    if (RefusesName(name, callback, refcon)) return 0;
    // The list is left alone: registered names below this one stay in it until they are forgotten
    // singly or by a clean-up.
    return SvcLocUtil_SendRequest(locator, "deletetree", NameInRequest(name), StartSplitTimer(timeoutMs),
                                  ignoreResponse, connectionOut,
                                  [=](MgErr err, const std::string&) { Call(callback, err, refcon); });
}

MgErr SvcLocUtil_GetServicePortBlocking(uint32_t locator, const std::string& name, uint16_t* port, uint32_t timeoutMs) {
    // Capturing by reference is enough, as Blocking runs this lambda before it returns. It also
    // keeps the caller waiting until the callback, so port may point to a local variable.
    return Blocking([&](ServiceCallback callback, uint64_t refcon) {
        SvcLocUtil_GetServicePort(locator, name, port, timeoutMs, callback, refcon, nullptr);
    });
}
MgErr SvcLocUtil_RegisterServiceBlocking(uint32_t locator, const std::string& name, uint16_t port, uint32_t timeoutMs) {
    return Blocking([&](ServiceCallback callback, uint64_t refcon) {
        SvcLocUtil_RegisterService(locator, name, port, timeoutMs, callback, refcon, nullptr);
    });
}
MgErr SvcLocUtil_RemoveServiceBlocking(uint32_t locator, const std::string& name, uint32_t timeoutMs,
                                       bool ignoreResponse) {
    return Blocking([&](ServiceCallback callback, uint64_t refcon) {
        SvcLocUtil_RemoveService(locator, name, timeoutMs, callback, refcon, ignoreResponse, nullptr);
    });
}
MgErr SvcLocUtil_RemoveServiceTreeBlocking(uint32_t locator, const std::string& name, uint32_t timeoutMs,
                                           bool ignoreResponse) {
    return Blocking([&](ServiceCallback callback, uint64_t refcon) {
        SvcLocUtil_RemoveServiceTree(locator, name, timeoutMs, callback, refcon, ignoreResponse, nullptr);
    });
}

uint32_t SvcLocUtil_GetTimeout() {
    return static_cast<uint32_t>(GetSetting("serviceLocatorTimeout"));
}

const std::string& SvcLocUtil_GetApplicationPrefix() {
    // Worked out once, at the first call. A program called Tool gets a prefix ending in
    // "Tool/22.0"; a path that can't be found, or the engine's own name in any case, gets the
    // substitute name. CleanUp removes the whole tree below this prefix, so it must not become
    // more general.
    static const std::string prefix = [] {
        PathRef program;
        std::string name = FAppExePath(&program) ? std::string() : program.ElementName();
        if (name.empty() || !strcasecmp(name.c_str(), "Qarnix")) name = "QarnixBuiltApp";
        return ("Zuldan/Qarnix/" + name + "/22.0").substr(0, 255);
    }();
    return prefix;
}

MgErr ServLocRememberRegisteredServiceName(const char* name) {
    if (!name) return kErrBadArg;
    // No request is sent for the name itself, which the caller has registered by other means. It
    // is marked as external, so the clean-up removes it without the message about a missing
    // unregister.
    gServices.EnsureCleaned();
    return gServices.Remember(name, true);
}
MgErr ServLocForgetRegisteredServiceName(const char* name) {
    return name ? gServices.Forget(name) : MgErr{kErrBadArg};
}

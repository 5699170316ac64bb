// Looking up the session of a refnum, as each node of a program does.
#include <filesystem>
#include <memory>
#include <shared_mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "../../tests/TestApp.h"
#include "Bench.h"
#include "data/TDComponentService.h"
#include "execsupp/RefObjList.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "objmgr/ObjectManager.h"
#include "qxrt/Sessions.h"

namespace {

constexpr int32_t kThreads = 8, kSessions = 100, kLookUps = 100000;

// Registers 100 sessions and keeps the same pairs of refnum and session in a plain map, so that
// both ways of looking up answer the same questions.
struct OpenSessions {
    OpenSessions() {
        // The path starts from the running program, not from the current folder: a program in
        // /b/bench gets /b/bench/../standins/qxrt.
        MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../standins/qxrt").c_str());
        GetTDComponentService()->Acquire();
        GetRefObjListService()->Acquire();
        GetObjMgrService()->Acquire();
        // The sessions are numbered from 1 to 100, so none of them equals the 0 that the timed
        // lookup starts with.
        for (int32_t i = 0; i < kSessions; i++) {
            LStrHandle name = StdStringToLStrHandle("session " + std::to_string(i));
            LStrHandle className = StdStringToLStrHandle("Camera"), tagName = StdStringToLStrHandle("Cam");
            RefObject* refnum = nullptr;
            UDRegisterSesnKind(&name, static_cast<uint64_t>(i) + 1, &className, &tagName, 21, &refnum,
                               static_cast<uint32_t>(kSesnCleanupNever), nullptr, 1, nullptr, nullptr);
            refnums.push_back(refnum);
            plain[refnum] = static_cast<uint64_t>(i) + 1;
        }
    }
    // Releases the services in reverse order, and takes back the path only when they have been
    // released.
    ~OpenSessions() {
        GetObjMgrService()->Release();
        GetRefObjListService()->Release();
        GetTDComponentService()->Release();
        MGSetAppPath(nullptr);
    }
    // Each thread starts one refnum further on: thread 3 begins with number 3 and is back at 0
    // when i is 97. So the threads share all refnums without starting on the same one. The
    // thread's number is captured by value, since the loop changes it; the rest is captured by
    // reference, which holds because of the join.
    template <class LookUp>
    void OnThreads(LookUp lookUp) const {
        std::vector<std::thread> threads;
        for (int32_t t = 0; t < kThreads; t++)
            threads.emplace_back([&, t] {
                for (int32_t i = 0; i < kLookUps; i++) Keep(lookUp(refnums[static_cast<size_t>((i + t) % kSessions)]));
            });
        for (std::thread& thread : threads) thread.join();
    }
    const TestApp app;
    std::vector<RefObject*> refnums;
    // Filled by the constructor and only read afterwards, so a shared lock is enough for the
    // lookups.
    std::unordered_map<RefObject*, uint64_t> plain;
    mutable std::shared_mutex mutex;
};

}  // namespace

BENCH(FindSession, "eight threads look up 100,000 sessions each") {
    // Both timed bodies hold a copy of this pointer, and the sessions stay open until the last
    // copy is gone.
    const auto sessions = std::make_shared<OpenSessions>();
    bench.Ours([=] {
        sessions->OnThreads([](RefObject* refnum) {
            uint64_t session = 0;
            GMCookieToSesn(refnum, &session, nullptr);
            return session;
        });
    });
    bench.Against("an unordered_map under a shared_mutex", [=] {
        sessions->OnThreads([&](RefObject* refnum) {
            const std::shared_lock lock(sessions->mutex);
            return sessions->plain.find(refnum)->second;
        });
    });
}

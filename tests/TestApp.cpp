// Every test starts with an application and with paths, as all code of the engine does; a test may bring its own
// application.
#include "TestApp.h"

#include <dlfcn.h>
#include <link.h>

#include <cstdlib>
#include <cstring>

#include "mgcore/PathManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"

namespace {

class AppForEveryTest : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        static TestApp app;
        MGSetApp(&app);
        setenv("LC_ALL", "C", 1);  // the paths' service adopts the environment's locale
        static const MgErr pathsStarted = GetPathManagerService()->Acquire();
        ASSERT_EQ(kErrNone, pathsStarted);
        SetSetting("BrokenVI.DisableLogging", 1);  // its file lies where all users look
    }
};

const bool gListening = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new AppForEveryTest);
    return true;
}();

}  // namespace

// The software driver of OpenGL never frees its table of the processor's caches. It isn't unloaded, or that table
// would count as lost.
extern "C" __attribute__((visibility("default"))) int dlclose(void* library) {
    static const auto close = reinterpret_cast<int (*)(void*)>(dlsym(RTLD_NEXT, "dlclose"));
    link_map* map = nullptr;
    const bool isKept = !dlinfo(library, RTLD_DI_LINKMAP, &map) && std::strstr(map->l_name, "_dri.so");
    return isKept ? 0 : close(library);
}

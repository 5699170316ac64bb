// Every test starts with an application and with paths, as all code of the engine does; a test may bring its own
// application.
#include "TestApp.h"

#include <cstdlib>

#include "mgcore/LazyConfigValue.h"
#include "mgcore/PathManager.h"
#include "mgcore/ServiceRegistry.h"

namespace {

class AppForEveryTest : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        static TestApp app;
        MGSetApp(&app);
        setenv("LC_ALL", "C", 1);  // the paths' service adopts the environment's locale
        static const MgErr pathsStarted = GetPathManagerService()->Acquire();
        ASSERT_EQ(kErrNone, pathsStarted);
        FindLazyConfigValue("BrokenVI.DisableLogging")->SetValue(1);  // its file lies where all users look
    }
};

const bool gListening = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new AppForEveryTest);
    return true;
}();

}  // namespace

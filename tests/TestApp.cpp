// Every test starts with an application, as all code of the engine does; a test may bring its own.
#include "TestApp.h"

namespace {

class AppForEveryTest : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        static TestApp app;
        MGSetApp(&app);
    }
};

const bool gListening = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new AppForEveryTest);
    return true;
}();

}  // namespace

#include "project/DeferAddSpecialDependencies.h"

#include "DebugCapture.h"
#include "project/IProject.h"

namespace {

// Counts as projects do, and tells what it is asked.
class TestProject final : public IProject {
public:
    uint32_t DeferSpecialDependencies(void*, bool begin, bool skip) override {
        if (begin) return ++m_open;
        if (m_open == 1 && !skip) runs++;
        return --m_open;
    }
    uint32_t runs = 0, m_open = 0;
};

TEST(DeferAddSpecialDependenciesTest, TheOutermostScopeStartsTheWork) {
    TestProject project;
    int target;
    {
        DeferAddSpecialDependencies outer(&target, &project, false);
        { const DeferAddSpecialDependencies inner(&target, &project, false); }
        EXPECT_EQ(0u, project.runs);
        EXPECT_EQ(1u, project.m_open);
        outer.End();
        EXPECT_EQ(1u, project.runs);
    }
    { const DeferAddSpecialDependencies skipping(&target, &project, true); }
    { const DeferAddSpecialDependencies nothing(nullptr, &project, false); }
    EXPECT_EQ(1u, project.runs);
    EXPECT_EQ(0u, project.m_open);
    EXPECT_FALSE(IsDeferralSwitchedOff());
}

TEST(DeferAddSpecialDependenciesTest, NeedsAProject) {
    const DebugCapture debug;
    int target;
    { const DeferAddSpecialDependencies scope(&target, nullptr, false); }
    EXPECT_TRUE(debug.Has(kDWarn, "DeferSpecialDependencies needs IProject"));
}

}  // namespace

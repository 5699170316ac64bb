// The engine's own texts, which the test's application has as long as this lives.
#pragma once
#include <filesystem>
#include <utility>

#include "TestApp.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"

// While it lives, MGApp(), which must be a TestApp, holds an open resource file found beside the
// running executable. The destructor zeroes that field, closes the file and only then releases the
// resource manager that was acquired first.
class AppTexts {
public:
    AppTexts() {
        EXPECT_EQ(0, GetResourceManagerService()->Acquire());
        PathRef path(std::filesystem::read_symlink("/proc/self/exe").parent_path() / "standins/qxapp.rsc",
                     PathRefFormatUnix());
        EXPECT_EQ(0, ROpenFile(&path, 1, &m_app.resFile, nullptr, nullptr));
    }
    ~AppTexts() {
        EXPECT_EQ(0, RCloseFile(std::exchange(m_app.resFile, 0)));
        EXPECT_EQ(0, GetResourceManagerService()->Release());
    }

private:
    TestApp& m_app = static_cast<TestApp&>(*MGApp());
};

// A project with all that an installed engine has: its modules, contexts and settings.
#pragma once
#include <gtest/gtest.h>

#include "TempFolder.h"
#include "XServer.h"
#include "appcore/EngineCore.h"
#include "project/Project.h"
#include "windows/EventQueue.h"
#include "windows/MainLoop.h"

class InstalledProjectTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartXServer());
        ASSERT_EQ(0, StartEngineCore(0, nullptr, settingsFile.empty() ? nullptr : settingsFile.c_str()));
    }
    void TearDown() override { StopEngineCore(); }
    static void Pump() {
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    static void PumpThrice() {  // projects close in turns of their own
        for (int32_t i = 0; i < 3; i++) Pump();
    }
    CProject* Open(const std::string& items, MgErr expected = kErrNone) {
        folder.Write("Lab.qxproj",
                     "<?xml version='1.0' encoding='UTF-8'?>\n<Project Type=\"Project\" QXVersion=\"22308000\">" +
                         items + "</Project>");
        MgErr err = kErrNone;
        CProject* const project =
            CProject::LoadProjectFromPath(PathRef(folder / "Lab.qxproj", PathRefFormatUnix()), 1, &err);
        EXPECT_EQ(err, expected);
        return project;
    }
    TempFolder folder;
    std::string settingsFile;  // that the engine starts with; empty: none
};

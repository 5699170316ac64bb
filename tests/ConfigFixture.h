// A settings file of a test's own, and the services that read it.
#pragma once
#include <unistd.h>

#include "TempFolder.h"
#include "TestApp.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/CoreServices.h"
#include "mgcore/ServiceRegistry.h"

class ConfigTest : public testing::Test {
protected:
    ConfigTest() {
        SetPrefFilePath((folder / "test.conf").c_str());
        EXPECT_EQ(0, StartCoreServices());
        EXPECT_EQ(0, GetConfigManagerService()->Acquire());
        EXPECT_EQ(0, GetConfigCoreTypesService()->Acquire());
    }
    ~ConfigTest() override {
        GetConfigCoreTypesService()->Release();
        GetConfigManagerService()->Release();
        StopCoreServices();
        SetPrefFilePath(nullptr);
    }
    // Reading looks once a second whether there is a file by now, removing does always.
    void Put(const std::string& text) {
        const bool isNew = access((folder / "test.conf").c_str(), F_OK) != 0;
        folder.Write("test.conf", text);
        if (isNew) Config().Remove(0, std::string("no setting"), false);
    }
    std::string Text() { return folder.Read("test.conf"); }
    ConfigManager& Config() { return *CfgGetConfigManager(); }

    TestApp app;
    TempFolder folder;
};

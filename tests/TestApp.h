// An application for the managers under test: installed as long as it lives, with answers that a test may set.
#pragma once
#include "mgcore/MGAppInterface.h"

// The public fields are read at each question, so a change counts from the next one on. The
// destructor leaves no application installed, not the one before it; therefore the listener in
// TestApp.cpp installs its own again whenever a test starts.
class TestApp final : public MGAppInterface {
public:
    TestApp() { MGSetApp(this); }
    ~TestApp() override { MGSetApp(nullptr); }

    const char* appName = "test";
    // GetAppEditorVersion follows this field, while GetAppAPIVersion keeps the same number
    // whatever a test puts here.
    uint32_t editorVersion = 0x22308000;  // a release
    bool realTime = false;
    bool topLevel = false;
    uint32_t resFile = 0;

    const char* GetProductName() const override { return "test"; }
    const char* GetProductPrefix() const override { return "test"; }
    uint32_t GetAppAPIVersion() const override { return 0x22308000; }
    uint32_t GetAppEditorVersion() const override { return editorVersion; }
    const char* GetVersionString() const override { return "22.3"; }
    const char* GetBaseVersionString() const override { return "22.3"; }
    const char* GetVersionYear() const override { return ""; }
    const char* GetReleaseYear() const override { return ""; }
    // Both names follow appName; the product's name and prefix stay "test".
    const char* GetSecondAppName() const override { return appName; }
    const char* GetAppName() const override { return appName; }
    const char* GetAppModDate() const override { return ""; }
    bool IsTopLevel() const override { return topLevel; }
    bool IsBoundApp() const override { return false; }
    bool IsRunTime() const override { return true; }
    bool IsFullFeatureRunTime() const override { return true; }
    bool IsRealTime() const override { return realTime; }
    bool QueryFlagReserved() const override { return false; }
    bool UsesConfiguredAppPath() const override { return false; }
    // Leaves the caller's string as it was, so the error is the whole answer.
    MgErr GetAppString(int32_t, PStr, ConstPStr) override { return kErrNotSupported; }
    char* GetLanguage() override { return m_empty; }
    const char* GetEmptyString() override { return m_empty; }
    void SendPendingRTMessages() override {}
    bool HasPendingRTWork() override { return false; }
    void RunUIExecQueue(int32_t) override {}
    int32_t GetUIExecIdleState() override { return 0; }
    bool HasPendingNetworkWork() override { return false; }
    void DoPendingNetworkWork() override {}
    uint32_t GetAppResFile() override { return resFile; }
    MgErr QueryStatusReserved() override { return kErrNone; }
    void* GetAppSettingsWord() override { return nullptr; }

private:
    // GetLanguage hands this out as a char* that isn't const, so it has to be an array of the
    // object's own and can't be a literal.
    char m_empty[1] = {};
};

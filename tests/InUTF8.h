// Runs a test in a locale with characters of several bytes, where fonts of this machine draw with smooth edges.
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>

#include "QXManager/support.h"
#include "mgcore/ServiceRegistry.h"

template <class Test>
struct InUTF8 : Test {
    void SetUp() override {
        setenv("LC_ALL", "C.utf8", 1);
        ASSERT_EQ(kErrNone, StartService(GetSupportManagerService()));
        Test::SetUp();
    }
    void TearDown() override {
        Test::TearDown();
        GetSupportManagerService()->Release();
        setenv("LC_ALL", "C", 1);
        EXPECT_EQ(kErrNone, StartService(GetSupportManagerService()));  // other tests draw and type as before
        GetSupportManagerService()->Release();
        unsetenv("LC_ALL");
    }
};

// Menus of the application with its texts.
#pragma once
#include "../AppTexts.h"
#include "../windows/WindowsFixture.h"
#include "panelmenus/MenuDefinitions.h"
#include "windows/Input.h"

class MenuTextsTest : public WindowsFixture {
protected:
    void SetUp() override {
        WindowsFixture::SetUp();
        ASSERT_TRUE(WStartUserInterface());
        ShutDownQXMenuMgr();  // other tests have menus without texts
    }
    void TearDown() override {
        ShutDownQXMenuMgr();
        WindowsFixture::TearDown();
    }
    TestApp m_app;
    AppTexts m_texts;
};

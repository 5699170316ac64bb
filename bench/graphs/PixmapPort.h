// Makes a pixmap the current port during its life. False without a display.
#pragma once
#include <optional>

#include "../../tests/TestApp.h"
#include "QXManager/Images.h"
#include "mgcore/ServiceRegistry.h"
#include "windows/MainLoop.h"
#include "windows/WindowManager.h"
#include "windows/Windows.h"

class PixmapPort {
public:
    static constexpr int16_t kSize = 1000;
    // Both services are acquired before the first return, so the destructor can release them
    // however far the constructor came. Without a user interface m_window stays null and m_isOpen
    // false, and the other steps are skipped there too.
    explicit PixmapPort(int16_t width = kSize, int16_t height = kSize) {
        GetMainLoopService()->Acquire();
        GetWindowManagerService()->Acquire();
        const Rect bounds = {0, 0, height, width};
        if (!WStartUserInterface()) return;
        m_window = WCreateEx(kCloseBoxStyle, nullptr, nullptr, &bounds, 0, 1, 0, 0);
        // ICreatePixmap answers zero on success, hence the negation.
        m_isOpen = m_window && !ICreatePixmap(m_window, &bounds, -1, &m_image, 0);
        if (!m_isOpen) return;
        m_setup.emplace(m_window);
        IOpen(m_image, &m_saved);
    }
    ~PixmapPort() {
        // Undoes the constructor backwards: the saved port comes back before the image's window is
        // destroyed.
        if (m_isOpen) IClose(m_image, &m_saved);
        m_setup.reset();
        if (m_window) WDestroy(m_window);
        GetWindowManagerService()->Release();
        GetMainLoopService()->Release();
    }
    explicit operator bool() const { return m_isOpen; }

private:
    // The first member, so it outlives the releases in the destructor.
    const TestApp m_app;
    WindHandle m_window = nullptr;
    std::optional<WSetupScope> m_setup;
    int32_t m_image = 0;
    IPortSave m_saved = {};
    bool m_isOpen = false;
};

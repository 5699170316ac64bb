/*
 * Calls WWWOpenURLInBrowser on a FakeDesktop and checks its result code and the page that was
 * opened, in which the address must be escaped for HTML.
 */
#include "windows/Desktop.h"

#include <gtest/gtest.h>

#include <chrono>

#include "DebugCapture.h"
#include "FakeDesktop.h"

namespace {

TEST(DesktopTest, PagesOpenInTheUsersBrowser) {
    const FakeDesktop desktop;
    EXPECT_EQ(0, WWWOpenURLInBrowser("https://example.com/?a=1&b=\"'$(touch x)<c>"));
    const std::string page = desktop.OpenedPage();
    EXPECT_NE(std::string::npos,
              page.find("content=\"0; url=https://example.com/?a=1&amp;b=&quot;'$(touch x)&lt;c&gt;\">"))
        << page;
    EXPECT_EQ(1, WWWOpenURLInBrowser(nullptr));
}

TEST(DesktopTest, DoesNotWaitUntilTheBrowserIsClosed) {
    // The command outlives the limit below, 60 seconds against 50, so a call that waits for it to
    // end fails the check.
    const FakeDesktop desktop("exec sleep 60");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(0, WWWOpenURLInBrowser("x"));
    EXPECT_GT(std::chrono::seconds(50), std::chrono::steady_clock::now() - start);
}

TEST(DesktopTest, SaysWhenThereIsNoBrowser) {
    const FakeDesktop desktop("exit 3");
    const DebugCapture messages;
    EXPECT_EQ(53, WWWOpenURLInBrowser("x"));
}

}  // namespace

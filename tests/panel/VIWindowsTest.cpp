#include "panel/VIWindows.h"

#include <thread>

#include "panel/EventPanel.h"

namespace {

class VIWindowsThreadTest : public EventPanelTest {};

TEST_F(VIWindowsThreadTest, InputWaitsWhileAProgramNeedsThePanelAsItIs) {
    EXPECT_EQ(Panel(), HeapFromWindow(window));
    EXPECT_EQ(nullptr, HeapFromWindow(nullptr));
    EventStructure events(Header(), {{1, 0, kKeyDownEvent, kOfVI, 0}, {2, 0, kKeyUpEvent, kOfVI, 0}});
    DeferPanelEvents(&program->vi);
    DeferPanelEvents(&program->vi);
    Send(weKey, 'a', 27);
    Send(weKeyUp, 'a', 27);
    EXPECT_EQ(1u, EndDeferPanelEvents(&program->vi));
    WindowsFixture::Pump();
    EXPECT_EQ(-43, events.Take());
    std::thread([&] { EXPECT_EQ(0u, EndDeferPanelEvents(&program->vi)); }).join();
    Send(weKey, 'b', 27);  // keeps its place behind the others
    WindowsFixture::Pump();
    for (const int32_t which : {1, 2, 1}) EXPECT_EQ(which, events.TakeAndFinish());
    EXPECT_EQ(0u, EndDeferPanelEvents(&program->vi)) << "there was no begin";
    Send(weKey, 'c', 27);
    EXPECT_EQ(1, events.TakeAndFinish());
    events.Stop();
    EndProgram();
}

}  // namespace

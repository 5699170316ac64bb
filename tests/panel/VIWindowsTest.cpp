/*
 * Checks two things about a VI's window: input that arrives while a program has deferred its
 * panel's events is kept and later delivered in order, and long titles are never cut inside a
 * letter.
 */
#include "panel/VIWindows.h"

#include <clocale>
#include <thread>

#include "Texts.h"
#include "heapobjs/PropCall.h"
#include "panel/EventPanel.h"
#include "qxrt/References.h"
#include "server/References.h"
#include "server/VIProperties.h"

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
    // Deferrals are counted. After two begins this end leaves one, so both keys are still held
    // back and Take finds nothing.
    EXPECT_EQ(1u, EndDeferPanelEvents(&program->vi));
    WindowsFixture::Pump();
    EXPECT_EQ(-43, events.Take());
    // The last end may come from another thread, and the waiting events must still reach the
    // program.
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

// The window manager would show a title with half a letter byte by byte.
TEST_F(VIWindowsThreadTest, LongTitlesEndWithAWholeLetter) {
    // Copied, because a later setlocale may overwrite the string it returned.
    const std::string before = std::setlocale(LC_CTYPE, nullptr);
    ASSERT_TRUE(std::setlocale(LC_CTYPE, "C.UTF-8"));
    // The euro sign takes 3 bytes in UTF-8, here bytes 255 to 257, so a cut after 255 or 256 would
    // split it.
    const std::string start(254, 'x');
    const Diagram ends = [](DSHeader*, QE*, int64_t) { return int64_t{kEndOfDiagram}; };
    const LoadedVI named(ends, {}, {}, {}, (start + "€.vi").c_str());
    EXPECT_EQ(start, BuildVIWindowTitle(named.vi));

    OpenRequest open;
    ASSERT_EQ(0, OpenVIRefCore(program->vi, open));
    LongText title(start + "€");
    PropEntry entry;
    entry.flags = 0;
    entry.id = 553;
    entry.type = GetStringTDR();
    entry.data = title.Var();
    EXPECT_EQ(0, AccessVIProperty(*open.ref, entry));
    EXPECT_EQ(start, BuildVIWindowTitle(program->vi));
    EXPECT_EQ(0, VIRefRelease(open.ref->refnum));
    std::setlocale(LC_CTYPE, before.c_str());
    EndProgram();
}

}  // namespace

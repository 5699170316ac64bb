/*
 * Runs the real blinking of Booleans on an open panel and watches the draw state that
 * ObjBlinkDrawState reports while events are pumped.
 */
#include "heapobjs/Blinking.h"

#include "heapobjs/ObjectDrawing.h"
#include "panel/BooleansOnPanel.h"

namespace {

class BlinkingThreadTest : public BooleansOnPanelTest {
protected:
    int32_t State(int i) const { return ObjBlinkDrawState(booleans[i], kDrawAll); }
    bool Becomes(int32_t state) const {
        return WindowsFixture::PumpUntil([&] { return State(1) == state; });
    }
};

TEST_F(BlinkingThreadTest, OneThatBlinksIsHighlightedInTurn) {
    SetObjBlink(booleans[1], true);
    // A second request must not upset the blinking or need a second stop.
    SetObjBlink(booleans[1], true);
    EXPECT_TRUE(ObjIsBlinking(booleans[1]));
    EXPECT_FALSE(ObjIsBlinking(booleans[0]));
    EXPECT_TRUE(Becomes(kDrawBlinkOn));
    EXPECT_EQ(kDrawAll, State(0));
    EXPECT_TRUE(Becomes(kDrawAll));
    EXPECT_TRUE(Becomes(kDrawBlinkOn));
    SetObjBlink(booleans[1], false);
    // Read without pumping: stopping takes effect at once.
    EXPECT_EQ(kDrawAll, State(1));
}

TEST_F(BlinkingThreadTest, APanelMayGoWhileItBlinks) {
    SetObjBlink(booleans[1], true);
    EXPECT_TRUE(Becomes(kDrawBlinkOn));
    vi.reset();
    const uint32_t start = MilliSecs();
    // Pumps on for 1.1 seconds, so that a blink still due would meet the destroyed panel.
    WindowsFixture::PumpUntil([start] { return MilliSecs() - start > 1100; });
}

}  // namespace

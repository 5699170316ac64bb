/*
 * Sends made-up mouse events through DoMouse to a panel with one object, and checks which tool the
 * object is shown, which action comes back and whether that action is then carried out. Recorder
 * answers Mouse with s_action and writes both of its calls into s_log, so an expected string reads
 * as the course of one event: tool kind, event code, then the action done. Both statics are shared
 * by all Recorders, so Get sets them anew before each event.
 */
#include "actions/MouseDispatch.h"

#include <memory>

#include "ConfigFixture.h"
#include "actions/PanelClick.h"
#include "heapobjs/PanelState.h"
#include "mgcore/Settings.h"
#include "undo/Transactions.h"
#include "vi/VIFactory.h"

namespace {

// Answers the action that the test wants, and notes what it gets.
struct Recorder final : DDO {
    static inline uint32_t s_action;
    static inline std::string s_log;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override {
        if (!DPtInRect(PackPoint(tool.where), &bounds)) return 0;
        InitDoitRec(at, this, FourCC("DDO "), kObjectItself, 0);
        s_log += std::to_string(tool.kind) + "/" + std::to_string(record.event.what) + " ";
        return s_action;
    }
    uint32_t Doit(DoitStep, uint32_t action, ActionRecord& record) override {
        // An action that runs outside a transaction is logged with "plainly", as 148 is below.
        const bool inTransaction = bool(HeapGetVI(heap)->flags3 & vi3InTransaction);
        s_log += "do " + std::to_string(action) + (inTransaction ? " " : " plainly ");
        if (record.scroll.vertical) s_log += "by " + std::to_string(record.scroll.vertical) + " ";
        return 0;
    }
};
constexpr int32_t kRecorderClass = 397;
HeapClassRegistration<Recorder> gRecorderClass(kRecorderClass, "Recorder", kDDOClass, "DDO ");

struct MouseDispatchTest : ConfigTest {
    std::string Get(int32_t code, uint32_t answer, bool eventsOnly = false, float wheel = 0) {
        WEvent event = {};
        event.what = code;
        event.input.where = {15, 15};
        event.input.wheelDelta = wheel;
        Recorder::s_action = answer;
        Recorder::s_log.clear();
        EXPECT_EQ(answer, DoMouse(&event, vi->GetFPHeap(), eventsOnly));
        // The caller's event keeps its code even where the object was shown another one, as with
        // the popup click in the last test.
        EXPECT_EQ(code, event.what);
        return Recorder::s_log;
    }
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    // Must stay below vi, because members are initialised in this order and the panel is built in
    // that VI.
    Recorder* object = AddToPane<Recorder>(MakePanel(*vi), kRecorderClass, {10, 10, 20, 20});
};

TEST_F(MouseDispatchTest, ObjectsSeeWhatTheMouseDoesAndGetTheActionThatTheyChoose) {
    EXPECT_EQ("2/1 do 80 ", Get(weMouseDown, kButtonAction));
    // With eventsOnly the chosen action is still returned but not carried out, so no "do" follows.
    EXPECT_EQ("2/1 ", Get(weMouseDown, kButtonAction, true));
    EXPECT_EQ("2/1 do 148 plainly ", Get(weMouseDownRepost, kPlainAction));
    EXPECT_EQ("3/4 ", Get(weMouseMove, kIdleAction));
    EXPECT_EQ("3/2 ", Get(weMouseUp, kNoAction));
    EXPECT_EQ("0/22 do 22 ", Get(wePopupClick, kPopUpClickAction));
    EXPECT_EQ("26/53 do 166 by 3 ", Get(weMouseWheel, kWheelAction, false, 3));
    EXPECT_EQ("2/1 ", Get(weMouseDown, 999)) << "nothing that there is";
}

TEST_F(MouseDispatchTest, AProgramMayHaveNoShortcutMenus) {
    SetSetting("suppressPopups", 1);
    // The popup click reaches the object as a plain press: tool 2 and event 1, where it was 0 and
    // 22 before.
    EXPECT_EQ("2/1 do 80 ", Get(wePopupClick, kButtonAction));
    SetSetting("suppressPopups", 0);
}

}  // namespace

#include "controls/Boolean.h"

#include "actions/EventContexts.h"
#include "actions/RunningPanel.h"
#include "heapobjs/MultiCosmetic.h"
#include "panel/TrackedObject.h"
#include "windows/TrackingLoop.h"

namespace {

// A program that waits for the one Boolean of its panel, which lies at (20, 10) to (80, 30).
class BooleanThreadTest : public RunningPanelTest {
protected:
    void SetUp() override {
        RunningPanelTest::SetUp();
        const Rect place = {10, 20, 30, 80};
        boolean = AddControl<StdBool>(MakeFullPanel(program->vi), kBooleanClass, GetBooleanTDR(), place);
        face = AddPart<MultiCosmetic>(boolean, kMultiCosmeticClass, kButtonPart, place);
        window = Open();
    }
    bool Value() const { return *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) != 0; }
    uint32_t Send(int32_t event, Point where) {
        NewDoEventContext context;
        const DoitStep at = context.First();
        InitDoitRec(at, boolean, FourCC("DDO "), kPartByIndex, 0);
        InitDoitRec(at.Next(), face, FourCC("COSM"), kObjectItself, 0);
        ActionRecord record;
        record.event.what = event;
        record.where = where;
        return boolean->Doit(at, kTrackAction, record);
    }

    StdBool* boolean = nullptr;
    MultiCosmetic* face = nullptr;
    WindHandle window = nullptr;
};

TEST_F(BooleanThreadTest, AClickEndsAProgramThatWaitsForIt) {
    ASSERT_EQ(0, program->vi.Execution().Go());
    ::Click(window, 5, 5);
    AddPart<Cosmetic>(boolean, kCosmeticClass, kLabelPart, {0, 20, 9, 80});
    boolean->bounds.top = 0;
    ::Click(window, 25, 5);  // its name
    WindowsFixture::Pump();
    EXPECT_FALSE(WIsTracking());
    EXPECT_TRUE(Runs());
    EXPECT_FALSE(Value());
    ::Click(window, 25, 15);
    EXPECT_TRUE(Ends());
    EXPECT_TRUE(Value());
}

TEST_F(BooleanThreadTest, ItsActionSaysWhenAClickChangesTheValue) {
    constexpr Point kInside = {15, 25}, kOutside = {15, 90};
    const struct {
        uint32_t action;
        Point released;
        bool whileDown, afterwards;
    } cases[] = {
        {0, kInside, true, true},
        {StdBool::kOnRelease, kInside, false, true},
        {StdBool::kOnRelease, kOutside, false, false},
        {StdBool::kBackOnRelease, kInside, true, false},
        {StdBool::kBackOnRelease | StdBool::kLatches, kInside, true, true},
    };
    for (const auto& c : cases) {
        boolean->objFlags = c.action;
        *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) = 0;
        const uint32_t reply = Send(weMouseDown, kInside);
        EXPECT_EQ(c.whileDown, Value()) << c.action;
        EXPECT_EQ(c.action != 0, (reply & kReplyTrackOn) != 0) << c.action;
        EXPECT_EQ(c.action != 0, IsBoolTracked(boolean));
        if (c.action) {
            EXPECT_TRUE(Send(weMouseMove, c.released) & kReplyTrackOn);
            EXPECT_FALSE(Send(weMouseUp, c.released) & kReplyTrackOn);
        }
        EXPECT_EQ(c.afterwards, Value()) << c.action;
        SetTrackedObj(nullptr);
    }
}

TEST_F(BooleanThreadTest, DisabledAndIndicatingOnesTakeNoClicks) {
    for (const uint32_t flag : {kObjDisabled, kObjGreyed, kObjIndicator, kObjHidden}) {
        boolean->objFlags = flag;
        ::Click(window, 25, 15);
        WindowsFixture::Pump();
        EXPECT_FALSE(Value()) << flag;
    }
}

}  // namespace

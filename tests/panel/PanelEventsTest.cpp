#include "events/PanelEvents.h"

#include "actions/RunningPanel.h"
#include "controls/Boolean.h"
#include "heapobjs/MultiCosmetic.h"
#include "qxrt/Events.h"
#include "qxrt/Occurrences.h"

namespace {

// A program with a Boolean on its panel, and an event structure that has a case for each change of its value.
class PanelEventsThreadTest : public RunningPanelTest {
protected:
    void SetUp() override {
        RunningPanelTest::SetUp();
        const Rect place = {10, 20, 30, 80};
        boolean = AddControl<StdBool>(MakeFullPanel(program->vi), kBooleanClass, GetBooleanTDR(), place);
        AddPart<MultiCosmetic>(boolean, kMultiCosmeticClass, kButtonPart, place);
        window = Open();
        const uint32_t cases[] = {1, 0, 7, 3, 0, kSourceInterface, kValueChangeEvent, kOfControl, boolean->uid,
                                  0, 0, 0, 0, 0};
        node.cases = DSNewHClr(sizeof cases);
        std::memcpy(*node.cases, cases, sizeof cases);
        ASSERT_EQ(0, EventNodeRTInit(Header(), Info(), &queue, nullptr, 1));
    }
    void TearDown() override {
        EXPECT_EQ(0, EventNodeRTInit(Header(), Info(), &queue, nullptr, 0));
        DeallocOccur(node.wakeUp);
        DSDisposeHandle(node.cases);
        RunningPanelTest::TearDown();
    }
    DSHeader* Header() const { return program->vi.Execution().DataBlock()->Header(); }
    const EventNodeInfo* Info() const { return reinterpret_cast<const EventNodeInfo*>(&node); }
    int32_t Take() {
        return GetEventRTData(Header(), Info(), queue, reinterpret_cast<EventNodeRecord*>(&record), 0, 0, 0, 0);
    }

    struct {
        MagicCookie wakeUp = AllocOccur();
        uint32_t reserved = 0;
        UHandle cases = nullptr;
    } node;
    struct {
        void* unused;
        EventD* event;
        uint32_t unused2[10];
    } record = {};
    uint32_t queue = 0;
    StdBool* boolean = nullptr;
    WindHandle window = nullptr;
};

TEST_F(PanelEventsThreadTest, AClickRunsTheCaseForTheNewValue) {
    ASSERT_EQ(0, program->vi.Execution().Go());
    ::Click(window, 25, 15);
    EXPECT_TRUE(Ends());
    ASSERT_EQ(7, Take());
    const auto* const event = static_cast<const ValueChangedD*>(record.event);
    EXPECT_EQ(program->vi.GetFPHeap(), event->heap);
    EXPECT_EQ(0, *static_cast<const uint8_t*>(event->oldValue));
    EXPECT_EQ(1, *static_cast<const uint8_t*>(event->newValue));
    EventNodeDoneProcessing(queue, record.event, nullptr, 0, 0, 0, 0, nullptr, 0, 0);
    EXPECT_EQ(-43, Take()) << "once";
    ::Click(window, 25, 15);
    WindowsFixture::Pump();
    EXPECT_EQ(-43, Take()) << "nothing runs any more";
}

TEST_F(PanelEventsThreadTest, NobodyWaitsForAPanelThatHasGone) {
    const EventSource source = EventsOfControl(boolean);
    EXPECT_TRUE(IsEventRegistered(source, kValueChangeEvent));
    program->vi.SetFPHeap(nullptr);
    EXPECT_FALSE(IsEventRegistered(source, kValueChangeEvent));
}

}  // namespace

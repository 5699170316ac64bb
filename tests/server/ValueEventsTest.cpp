/*
 * Checks which writes to the controls of a panel raise value change events, for whom, and with
 * which old and new values. The fixture's Write gets a refnum for a control and sends a request
 * with one property through the application, as a program would. An EventStructure that waits for
 * the uids of some controls then answers with the number of the case that an event belongs to, or
 * with -43 if there is none. An event that was taken must be finished before the next one. For
 * clusters, radio buttons and arrays one write may raise several events, whose order is checked as
 * well.
 */
#include "Texts.h"
#include "controls/ArrayOfClusters.h"
#include "controls/RadioCluster.h"
#include "controls/String.h"
#include "heapobjs/Above.h"
#include "heapobjs/ClusterPane.h"
#include "heapobjs/PropCall.h"
#include "mgcore/StringUtils.h"
#include "panel/EventPanel.h"
#include "panel/TextOnPanel.h"
#include "panelmenus/WindowMenus.h"
#include "server/Application.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"

namespace {

class ValueEventsThreadTest : public EventPanelTest {
protected:
    void SetUp() override {
        // A fatal failure in the base's SetUp only returns from there, so it must be passed on;
        // the steps below need what it has made.
        ASSERT_NO_FATAL_FAILURE(EventPanelTest::SetUp());
        table = std::make_unique<OpenTable>();
        GetObjInfoTableIdx();
    }
    void TearDown() override {
        // In the reverse order of SetUp: the index goes while the table is still open, and the
        // panel last.
        DisposeObjInfoTableIdx();
        table.reset();
        EventPanelTest::TearDown();
    }
    // Without a control it writes the fixture's own boolean. The address of the parameter is
    // enough, as the request is done before this returns.
    void Write(uint32_t id, uint8_t value, BasicObject* control = nullptr) {
        Write(id, GetBooleanTDR(), &value, control);
    }
    void Write(uint32_t id, const TDImpPtr& type, void* value, BasicObject* control) {
        uint32_t refnum = 0;
        ASSERT_EQ(0, GetObjRefnum(control ? control : boolean, 0, -1, 0, nullptr, &refnum));
        PropEntry entry;
        // Without kRead the entry is a write, so data is where the new value is taken from.
        entry.flags = 0;
        entry.id = id;
        entry.type = type;
        entry.data = value;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        ThisApp application(0);
        EXPECT_EQ(0, application.ObjAttrVector(*ResolveQXObjRef(refnum), request));
    }
    std::unique_ptr<OpenTable> table;
};

TEST_F(ValueEventsThreadTest, OnlySignallingWritesRaiseEvents) {
    constexpr uint32_t kValue = 0x6332012, kSignalValue = 0x6332024;
    // Each case has the number that Take answers for it, here 7, and the uid of the control whose
    // changes it waits for.
    EventStructure events(Header(), {{7, 0, kValueChangeEvent, kOfControl, boolean->uid}});
    // The values are read through pointers in the event, so this must be done before Done()
    // finishes it. The second Take shows that one write raised no more than one event.
    const auto expect = [&](int before, int now) {
        ASSERT_EQ(7, events.Take());
        EXPECT_EQ(before, *static_cast<const uint8_t*>(events.Event<ValueChangedD>().oldValue));
        EXPECT_EQ(now, *static_cast<const uint8_t*>(events.Event<ValueChangedD>().newValue));
        events.Done();
        EXPECT_EQ(-43, events.Take()) << "once";
    };
    // A signalling write tells even if nothing changes: the boolean was 0 and is written 0.
    Write(kSignalValue, 0);
    expect(0, 0);
    Write(kValue, 1);
    EXPECT_EQ(-43, events.Take());
    EXPECT_TRUE(Ends()) << "the program has the new value";
    // The new value has ended the run, so another is started for the next event to be heard.
    ASSERT_EQ(0, program->vi.Execution().Go());
    Write(kSignalValue, 0);
    // The old value is the 1 that was written silently, not the one that the last event told.
    expect(1, 0);
    EndProgram();
}

// Otherwise each button of the panel, also the one that ends it, seems to be pressed.
TEST_F(ValueEventsThreadTest, DefaultsOfAPanelRaiseThemOnlyForWhatItsUserChanges) {
    constexpr uint32_t kValue = 0x6332012;
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const other = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {40, 20, 60, 80});
    EventStructure events(Header(), {{7, 0, kValueChangeEvent, kOfControl, boolean->uid},
                                     {8, 0, kValueChangeEvent, kOfControl, other->uid}});
    for (const bool byUser : {false, true}) {
        // The silent write makes other differ from its default again, as the round before has put
        // it back to 0. The fixture's boolean keeps its default, so case 7 isn't raised in either
        // round.
        Write(kValue, 1, other);
        RevertPanelToDefaults(Panel(), byUser);
        EXPECT_EQ(0, *static_cast<const uint8_t*>(other->owner->DataPtr(other, 0)));
        EXPECT_EQ(byUser ? 8 : -43, events.TakeAndFinish());
        EXPECT_EQ(-43, events.Take());
    }
    EndProgram();
}

// Else one that answers events by writing texts would have no end of them.
TEST_F(ValueEventsThreadTest, TextsThatProgramsWriteRaiseNone) {
    constexpr uint32_t kText = 0x632D800;
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const string = AddControl<StdString>(panel, kStringClass, GetStringTDR(), {40, 20, 60, 80});
    Label* const text = AddText(string, kTextPart, {40, 20, 60, 80});
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, string->uid}});
    const LongText written("new");
    LStrHandle value = written.Get();
    // What is written is the label that shows the text, not the string control. The control's data
    // must follow all the same, as the next check shows.
    Write(kText, GetStringTDR(), &value, text);
    EXPECT_EQ("new", LStrHandleToStdString(*static_cast<LStrHandle*>(string->owner->DataPtr(string, 0))));
    EXPECT_EQ(-43, events.Take());
    EndProgram();
}

// Whoever waits for the cluster hears of it, too.
TEST_F(ValueEventsThreadTest, ElementsOfClustersAreWrittenByThemselves) {
    constexpr uint32_t kValue = 0x6332012, kSignalValue = 0x6332024;
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    const TDImpPtr type = (MakeClusterTD() << GetBooleanTDR() << GetBooleanTDR()).Canonical();
    auto* const cluster = AddControl<StdCluster>(panel, kClusterClass, type, {40, 20, 90, 80});
    Pane* const pane = GivePane(cluster);
    StdBool* elements[2];
    // The elements are added in the order of the cluster's type, so elements[0] is byte 0 of its
    // value and elements[1] is byte 1.
    for (StdBool*& element : elements) {
        element = AddToPane<StdBool>(pane, kBooleanClass, {0, 0, 20, 20});
        element->typeDesc = boolean->typeDesc;
        EXPECT_EQ(0, ObjListInsert(&cluster->ddoList, element, ObjList::kAtEnd));
    }
    // Nobody waits for elements[0], so a signalling write to it would raise only the cluster's
    // case 2.
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, elements[1]->uid},
                                     {2, 0, kValueChangeEvent, kOfControl, cluster->uid}});
    const auto* const value = static_cast<const uint8_t*>(cluster->owner->DataPtr(cluster, 0));
    Write(kValue, 1, elements[0]);
    EXPECT_EQ(1, value[0]);
    EXPECT_EQ(-43, events.Take());
    Write(kSignalValue, 1, elements[1]);
    EXPECT_EQ(1, value[1]);
    // The element's own event comes first, then that of the cluster around it, then nothing.
    for (const int32_t expected : {1, 2, -43}) EXPECT_EQ(expected, events.TakeAndFinish());
    // The cluster now holds {1, 1}. Writing {0, 1} changes only the first element, but the second,
    // which stays 1, raises its event too.
    uint8_t whole[] = {0, 1};
    Write(kSignalValue, type, whole, cluster);
    for (const int32_t expected : {1, 2, -43})
        EXPECT_EQ(expected, events.TakeAndFinish()) << "also the element that keeps its value";
    EndProgram();
}

TEST_F(ValueEventsThreadTest, ARadioButtonThatIsSignalledTellsAlsoWhenItStaysAsItIs) {
    constexpr uint32_t kSignalValue = 0x6332024;
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    // The value of the cluster is one number, which tells the button that is pressed, while each
    // button is written as a boolean.
    auto* const cluster = AddControl<RadioCluster>(panel, kRadioButtonsClass, GetUInt16TDR(), {40, 20, 90, 80});
    Pane* const pane = GivePane(cluster);
    StdBool* buttons[2];
    for (StdBool*& button : buttons) {
        button = AddToPane<StdBool>(pane, kBooleanClass, {0, 0, 20, 20});
        button->typeDesc = boolean->typeDesc;
        EXPECT_EQ(0, ObjListInsert(&cluster->ddoList, button, ObjList::kAtEnd));
    }
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, buttons[0]->uid},
                                     {2, 0, kValueChangeEvent, kOfControl, buttons[1]->uid},
                                     {3, 0, kValueChangeEvent, kOfControl, cluster->uid}});
    // The first two cases change nothing, as button 0 is down and button 1 is up already: only the
    // signalled button and the cluster tell. Pressing button 1 also lets button 0 go, so in the
    // last case all three tell, the buttons in their order and the cluster at the end.
    const struct {
        int32_t button;
        uint8_t presses;
        std::vector<int32_t> expected;
    } kCases[] = {{0, 1, {1, 3, -43}}, {1, 0, {2, 3, -43}}, {1, 1, {1, 2, 3, -43}}};
    for (const auto& c : kCases) {
        Write(kSignalValue, c.presses, buttons[c.button]);
        for (const int32_t expected : c.expected)
            EXPECT_EQ(expected, events.TakeAndFinish()) << c.button << ' ' << int(c.presses);
    }
    EndProgram();
}

// Whoever waits for the element or for what is in it hears of it, once, unless the whole array was written.
TEST_F(ValueEventsThreadTest, ElementsOfArraysAreWrittenByThemselves) {
    constexpr uint32_t kSignalValue = 0x6332024;
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    const TDImpPtr element = (MakeClusterTD() << GetInt32TDR()).Canonical();
    IndexArray* const array = AddArrayOfClusters(panel, element, {40, 20, 60, 80}, 1);
    auto* const number = AddToClusters<DDO>(array, kNumericClass, GetInt32TDR(), {0, 0, 20, 40});
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, number->uid},
                                     {2, 0, kValueChangeEvent, kOfControl, array->element->uid},
                                     {3, 0, kValueChangeEvent, kOfControl, array->uid}});
    QXLocalValue whole(ObjGetTDR(array));
    // Two clusters, of which the first holds 7 and the second keeps 0; the cases below start from
    // this.
    ASSERT_EQ(0, whole.SetArraySize(2));
    QXDataPtr(whole.Element(0).Element(0)).SetInt32(7);
    Write(kSignalValue, whole.type, whole.data, array);
    // Writing the whole array tells only who waits for the array, not those who wait for its
    // element or for the number.
    for (const int32_t expected : {3, -43}) EXPECT_EQ(expected, events.TakeAndFinish());
    // Traced from {7, 0}: index 1 goes from 0 to 5, and is told again when 5 is written over 5;
    // index 0 still has its 7. Indices 2 and 5 lie behind the end, so the array grows, and their
    // old value is the default 0.
    const struct {
        int32_t index, before, now;
    } kCases[] = {{1, 0, 5}, {1, 5, 5}, {0, 7, 8}, {2, 0, 0}, {5, 0, 9}};  // the last two are new
    for (const auto& c : kCases) {
        // There is one number control for all elements. The index that the array shows first
        // decides which of them a write to it changes.
        array->SetFirstIndices({c.index});
        int32_t value = c.now;
        Write(kSignalValue, GetInt32TDR(), &value, number);
        ASSERT_EQ(1, events.Take()) << c.index;
        EXPECT_EQ(c.before, *static_cast<const int32_t*>(events.Event<ValueChangedD>().oldValue));
        EXPECT_EQ(c.now, *static_cast<const int32_t*>(events.Event<ValueChangedD>().newValue));
        events.Done();
        // The number's own event was taken above; the cluster that holds it and the array follow,
        // from the inside out.
        for (const int32_t expected : {2, 3, -43}) EXPECT_EQ(expected, events.TakeAndFinish()) << c.index;
    }
    EndProgram();
}

}  // namespace

// Programs hear of what their users do on other machines.
#include <optional>

#include "controls/Array.h"
#include "controls/Boolean.h"
#include "controls/TypeDef.h"
#include "events/Above.h"
#include "events/EventRecords.h"
#include "events/FlatEvents.h"
#include "execsupp/TextResults.h"
#include "menus/Menus.h"
#include "mgcore/StringUtils.h"
#include "panel/EventPanel.h"
#include "panel/PanelLocks.h"
#include "panelmenus/Above.h"
#include "panelmenus/MenuPrimitives.h"
#include "panelmenus/MenuRefs.h"
#include "panelmenus/RunTimeMenus.h"
#include "protocols/PanelControl.h"
#include "protocols/ServedPanels.h"
#include "tdcore/TDArray.h"
#include "typedesc/Table.h"

namespace {

// Delivers what a viewer's user does as flattened events, and checks what an EventStructure in the
// served program takes from it and what the viewer is told in return. A test attaches a viewer,
// gives him control, and makes a structure from numbered cases, for which the viewer is sent
// registrations. The event then travels as an FPEvent, Take returns the number of the case that it
// fits, and Done ends the handling, which for a question also sends the viewer its answer. Tests
// that change menus or global limits put them back at their end.
class ViewerEventsThreadTest : public ServedPanelsThreadTest {
protected:
    // The program takes what the viewer says has happened there. less: so many bytes of it are missing.
    static void Happens(PanelViewer& viewer, uint32_t viKey, Event& event, EventStructure* events, int64_t less = 0,
                        uint16_t source = 0) {
        // The event crosses in its flat form, as it would from a real viewer, so the program sees
        // only what survives flattening and not the object made by the test.
        std::string bytes;
        ASSERT_EQ(0, FlattenEvent(event, &bytes));
        auto message = std::make_shared<FPEvent>();
        message->source = source;
        message->object = event.Data().uid;
        message->event = event.Data().type;
        // The bytes are cut from the end, where a value change has its new value. less may not
        // exceed the size of the flat event.
        message->data.assign(bytes.begin(), bytes.end() - less);
        viewer.Send(kFPClientEventOccur, viKey, message);
        int32_t taken = -1;
        // Take gives a negative number as long as nothing has arrived, so pumping goes on until
        // some case is met.
        EXPECT_TRUE(PumpFor([&] { return (taken = events->Take()) >= 0; }));
        // Callers must give the awaited case the number 7. A failure here leaves only this helper,
        // and the test itself goes on.
        ASSERT_EQ(7, taken);
    }
    OpenTable table;
};

// A click there is a question to the program, which refuses it.
TEST_F(ViewerEventsThreadTest, ProgramsHearOfWhatHappensElsewhere) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    DSHeader* const program = vi->Execution().DataBlock()->Header();
    // Optional, so that it can be made inside the block after the other structure and still
    // outlive it.
    std::optional<EventStructure> stays;  // and doesn't lock the panel
    uint16_t locks = 0;
    {
        // A case lists its number, its flags, the event, the kind of source and the object. Both
        // structures want the same question, but only this one locks the panel.
        EventStructure events(program, {{7, kLocksPanel, kMouseDownQuestion, kOfControl, kNumber}});
        stays.emplace(program, std::vector<KnownCase>{{7, 0, kMouseDownQuestion, kOfControl, kNumber}});
        const auto wanted = Next<FPEventRegistration>(viewer, kFPServerEventRegister);
        EXPECT_EQ(kNumber, wanted.object);
        EXPECT_TRUE(wanted.more);
        // Kept beyond the block, because the late event below must name this registration after
        // its structure has gone.
        locks = wanted.source;
        const EventSource source{vi->GetFPHeap(), kNumber, kOfControl};
        EventOf<MouseEventD> down(MakeEventD(source, kMouseDownQuestion), Point{3, 4}, 1u, 0u);
        Happens(viewer, viKey, down, &events, 0, locks);
        EXPECT_EQ(3, events.Event<MouseEventD>().where.v);
        // This second lock is held across Done, so the panel is still locked here when the viewer
        // gets his answer, and is let go only after pumping.
        PanelLock own(LockPanelForEvent(vi->GetFPHeap()));  // for an event that the program has raised itself
        events.Done(true);
        const auto answer = Next<FPFilteredEvent>(viewer, kFPServerEventDoneProcessingFilter);
        // Done(true) reaches the viewer as result 1, while a plain Done() gives 0, as the shortcut
        // menu test shows.
        EXPECT_EQ(kMouseDownQuestion, answer.event);
        EXPECT_EQ(1u, answer.result);
        Pump();
        own = {};
        // The unlock must carry the number of the viewer's latest request, by which he can tell
        // whether it covers all that he has sent.
        const uint32_t last = viewer.connection->lastNumber;
        EXPECT_EQ(last, viewer.ReadUntil(kFPServerEventUnlock).requestNumber) << "he may have done more since";
    }
    // Leaving the block destroys the locking structure, and the viewer is told so although the
    // other one still wants this event.
    EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventUnregister).object);
    auto late = std::make_shared<FPEvent>();  // was on its way
    late->source = locks;
    late->object = kNumber;
    late->event = kMouseDownEvent;
    // No structure stands behind this source any more. The viewer must get his unlock all the
    // same, or he would go on waiting for it.
    viewer.Send(kFPClientEventOccur, viKey, late);
    EXPECT_EQ(kFPServerEventUnlock, viewer.ReadUntil(kFPServerEventUnlock).opCode);
}

// He doesn't know yet that the program has disabled the control. What he let go has gone back there, and is heard.
TEST_F(ViewerEventsThreadTest, ProgramsDontHearOfValuesThatTheyRefuse) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kValueChangeEvent, kOfControl, kNumber}});
    // Set only on this side and after control was given, so the viewer's events still come as if
    // the control were enabled.
    HeapUIDToObj(vi->GetFPHeap(), kNumber)->objFlags |= kObjDisabled;
    const int32_t before = 0;
    // 57 differs from the value before and 0 equals it. Both are sent in this order, and the first
    // that the program takes must be the 0, so the 57 was dropped and not merely late.
    for (const int32_t now : {57, 0}) {
        EventOf<ValueChangedD> change(MakeEventD({vi->GetFPHeap(), kNumber, kOfControl}, kValueChangeEvent), &before,
                                      &now, GetInt32TDR());
        std::string bytes;
        ASSERT_EQ(0, FlattenEvent(change, &bytes));
        auto message = std::make_shared<FPEvent>();
        message->object = kNumber;
        message->event = kValueChangeEvent;
        message->data.assign(bytes.begin(), bytes.end());
        viewer.Send(kFPClientEventOccur, viKey, message);
    }
    // Happens isn't used here, since it waits after each event and the first of these never
    // arrives at the program.
    EXPECT_TRUE(PumpFor([&] { return events.Take() == 7; }));
    EXPECT_EQ(0, *static_cast<const int32_t*>(events.Event<ValueChangedD>().newValue));
    events.Done();
}

// Else the viewer takes the next answer for that to his first question, and each key or click comes one too late.
TEST_F(ViewerEventsThreadTest, QuestionsAreAnsweredAlsoWhenTheProgramEndsMeanwhile) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    std::string bytes;
    EventOf<MouseEventD> down(MakeEventD({vi->GetFPHeap(), kNumber, kOfControl}, kMouseDownQuestion), Point{3, 4}, 1u,
                              0u);
    ASSERT_EQ(0, FlattenEvent(down, &bytes));
    // The case locks the panel, and the first round needs that to see that the question has
    // arrived.
    EventStructure events(vi->Execution().DataBlock()->Header(),
                          {{7, kLocksPanel, kMouseDownQuestion, kOfControl, kNumber}});
    EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    // The first round stops the structure while the question is pending. In the second it has been
    // stopped already when the question comes.
    for (const bool runs : {true, false}) {  // when the question comes
        auto question = std::make_shared<FPEvent>();
        question->object = kNumber;
        question->event = kMouseDownQuestion;
        question->data.assign(bytes.begin(), bytes.end());
        viewer.Send(kFPClientEventOccur, viKey, question);
        // Only the first round can wait for the lock. In the second nobody takes the question, so
        // the panel wouldn't become locked.
        EXPECT_TRUE(!runs || PumpFor([&] { return IsPanelLocked(vi->GetFPHeap()); }));
        events.Stop();
        const auto answer = Next<FPFilteredEvent>(viewer, kFPServerEventDoneProcessingFilter);
        EXPECT_EQ(kMouseDownQuestion, answer.event) << runs;
        // Both rounds give the same result as Done(true): a question that nobody decides counts as
        // refused.
        EXPECT_EQ(1u, answer.result) << runs;
    }
}

// Who loses control forgets what programs want to hear of.
TEST_F(ViewerEventsThreadTest, ProgramsHearOfEventsAgainWhenControlComesBack) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    // Made before anyone has control and kept through both rounds, so the registrations below come
    // from the change of control and not from a new structure.
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kMouseDownQuestion, kOfControl, kNumber}});
    // The second round shows that giving up control leaves nothing behind that would keep the
    // registration from being sent again.
    for (int round = 0; round < 2; round++) {
        viewer.Send(kFPClientRequestControllerPriv, viKey);
        EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object) << round;
        EXPECT_EQ(2u, Answer(viewer));
        viewer.Send(kFPClientRelinquishControllerPriv, viKey);
        EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventUnregister).object) << round;
    }
}

// Each side has references of its own to the control that has the keys.
TEST_F(ViewerEventsThreadTest, KeysFromElsewhereNameTheControlHere) {
    constexpr uint32_t kThere = 12345;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kKeyDownQuestion, kOfControl, kNumber}});
    EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    const EventSource source{vi->GetFPHeap(), kNumber, kOfControl};
    EventOf<KeyDownD> key(MakeEventD(source, kKeyDownQuestion), InputEvent{}, kThere);
    Happens(viewer, viKey, key, &events);
    // The viewer sent 12345, but the program must read the reference that is valid here for the
    // same control.
    EXPECT_EQ(RefOfPanelObject(vi, kNumber), events.Event<KeyDownD>().focus);
    events.Done();
    const auto answer = Next<FPFilteredEvent>(viewer, kFPServerEventDoneProcessingFilter);
    // The answer holds flat bytes too. An event is built from them again to read the focus, which
    // must be the viewer's 12345 and not the reference used here.
    const EventPtr back =
        GenerateEvent(source, kKeyDownQuestion, std::string(answer.data.begin(), answer.data.end()), {}, -1);
    ASSERT_TRUE(back);
    EXPECT_EQ(kThere, static_cast<KeyDownD&>(back->Data()).focus);
}

// A viewer could name the menu of another program.
TEST_F(ViewerEventsThreadTest, EventsFromElsewhereLeadToTheMenuOfTheirPanel) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kUserMenuSelectionEvent, kOfVI, 0}});
    EXPECT_EQ(0u, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    // 12345 stands for a menu reference that means nothing here. The texts are given with their
    // lengths, 4 and 9.
    EventOf<MenuSelectedD> chosen(MakeEventD({vi->GetFPHeap(), 0, kOfVI}, kUserMenuSelectionEvent), 12345u,
                                  EventText("Open", 4), EventText("File:Open", 9));
    Happens(viewer, viKey, chosen, &events);
    uint32_t menu = 0;
    EXPECT_EQ(0, RTMGetCurVIsMenu(vi, &menu));
    // Without this check two zeros would pass as the same menu.
    EXPECT_NE(0u, menu);
    EXPECT_EQ(menu, events.Event<MenuSelectedD>().menu);
    events.Done();
    CleanUpRTMenus();
}

// A machine may move for as long as the mouse is down.
TEST_F(ViewerEventsThreadTest, ProgramsHearThatALostViewerHasReleasedTheMouse) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    // The numbers tell the releases apart: 8 is the one on the control, 9 the one on the whole
    // panel. Neither is sent by the viewer in this test.
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kMouseDownEvent, kOfControl, kNumber},
                                                                  {8, 0, kMouseUpEvent, kOfControl, kNumber},
                                                                  {9, 0, kMouseUpEvent, kOfVI, 0}});
    const EventSource source{vi->GetFPHeap(), kNumber, kOfControl};
    EventOf<MouseEventD> down(MakeEventD(source, kMouseDownEvent), Point{3, 4}, 1u, 0u);
    // Control is first taken back from a viewer who stays connected, then lost by hanging up.
    // Hanging up has to come last, as the viewer can't take control again afterwards.
    for (const bool isThere : {true, false}) {
        TakeControl(viewer, viKey);
        Happens(viewer, viKey, down, &events);
        // The press is finished before control is lost, so the releases that follow come from the
        // loss alone.
        events.Done();
        if (isThere)
            FPServerTakeBackControl(*vi, false, true);
        else
            viewer.HangUp();
        EXPECT_TRUE(PumpFor([&] { return !GetFirstRemoteFPObserver(vi); }));
        EXPECT_EQ(9, events.TakeAndFinish()) << "the panel first";
        EXPECT_EQ(8, events.TakeAndFinish());
        // A negative number means that nothing is left: each loss gives one release for the panel
        // and one for the control, and no second pair.
        EXPECT_GT(0, events.TakeAndFinish());
    }
}

// Else a click that he has taken back would be carried out when he leaves.
TEST_F(ViewerEventsThreadTest, ViewersAlsoTellOfReleasesBesideTheControl) {
    PanelViewer viewer(PumpFor);
    TakeControl(viewer, Attach(viewer));
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kMouseUpEvent, kOfControl, kNumber}});
    EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    // One case leads to two registrations, the first for the control and the second for object 0,
    // which is the panel.
    const auto beside = Next<FPEventRegistration>(viewer, kFPServerEventRegister);
    EXPECT_EQ(0u, beside.object);
    EXPECT_EQ(kMouseUpEvent, beside.event);
}

// The program changes it by a reference that stands for it; the viewer knows his menu by his own.
TEST_F(ViewerEventsThreadTest, ProgramsAddToTheShortcutMenuOfAViewer) {
    constexpr uint32_t kThere = 12345;
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    EventStructure events(vi->Execution().DataBlock()->Header(),
                          {{7, 0, kShortcutMenuActivationQuestion, kOfControl, kNumber}});
    EXPECT_EQ(kNumber, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    const EventSource source{vi->GetFPHeap(), kNumber, kOfControl};
    EventOf<PopUpActivationD> asked(MakeEventD(source, kShortcutMenuActivationQuestion), kThere, Point{3, 4}, 1u);
    Happens(viewer, viKey, asked, &events);
    const uint32_t menu = events.Event<PopUpActivationD>().menu;
    // The program didn't get the viewer's 12345 but a reference that works with the menu functions
    // here.
    ASSERT_TRUE(IsMenuRef(menu));

    const AutoDSHandle<LStrHandle> name(StdStringToLStrHandle("More"));
    InsertMenuItemsBlock block = {};
    block.menu = menu;
    block.kind = kOneMenuItem;
    // Name and tag share one handle, so the new item has "More" for both. The handle is freed by
    // name and not by the block.
    block.names = block.tags = reinterpret_cast<UHandle>(name.Get());
    block.after = kAfterMenuPosition;
    InsertMenuItems(&block);
    EXPECT_EQ(0, block.err);
    const auto told = Next<FPMenuInsertion>(viewer, kFPServerRTMInsertMenuItem);
    // On the way back the reference is exchanged again, so the viewer finds his own menu.
    EXPECT_EQ(kThere, told.menu);

    events.Done();
    const auto answer = Next<FPFilteredEvent>(viewer, kFPServerEventDoneProcessingFilter);
    EXPECT_EQ(0u, answer.result);
    // The reference lives only as long as the event is handled. After Done a program can't use it
    // any more.
    EXPECT_FALSE(IsMenuRef(menu));
    DisposeMenuRefs();

    // He changes that menu, and no other one.
    BaseMenu* own = nullptr;
    ASSERT_EQ(0, NewListMenu(&own, nullptr, 0));
    uint32_t ref = 0;
    // Tied to the panel of vi, which is what makes the two calls of ApplyMenuChange below differ.
    ASSERT_EQ(0, NewPopUpMenuRef(own, 0, vi->GetFPHeap(), nullptr, &ref));
    // The message has these two numbers in the opposite order, so arguments[1] comes before
    // arguments[0].
    MenuChange change{MenuChange::kInsertion, int32_t(told.arguments[1]), int32_t(told.arguments[0]), 1};
    change.items.assign(told.items.begin(), told.items.end());
    change.menu = ref;
    const LoadedVI other(nullptr);
    // The same change with the same reference does nothing when it comes in the name of another
    // VI: the menu still has 0 items. For vi it then has 1.
    ApplyMenuChange(other.vi, change);
    EXPECT_EQ(0, MenuCountItems(own));
    ApplyMenuChange(*vi, change);
    EXPECT_EQ(1, MenuCountItems(own));
    // The reference goes before the menu that it names.
    MenuRefRelease(ref);
    DisposeMenu(own);
    DisposeMenuRefs();
}

// Also of controls that lie in others.
TEST_F(ViewerEventsThreadTest, ProgramsHearOfValuesInTypeDefinitions) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
    auto* const definition = AddControl<TypeDef>(panel, kTypeDefClass, GetBooleanTDR(), {40, 20, 60, 80});
    // The Boolean is a part inside the type definition and has a uid of its own. The structure
    // asks for that inner uid, not for the one of the definition.
    auto* const inner = AddPart<StdBool>(definition, kBooleanClass, kTypeDefControlPart, {40, 20, 60, 80});
    inner->typeDesc = definition->typeDesc;
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kValueChangeEvent, kOfControl, inner->uid}});
    EXPECT_EQ(inner->uid, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    *static_cast<uint8_t*>(definition->owner->DataPtr(definition, 0)) = 1;
    const uint8_t before = 0, now = 1;
    const EventSource source{vi->GetFPHeap(), inner->uid, kOfControl};
    EventOf<ValueChangedD> changed(MakeEventD(source, kValueChangeEvent), &before, &now, GetBooleanTDR());
    // Cutting 1 byte removes the whole Boolean. The 1 that the program reads must then come from
    // the control's data, which was set to 1 above.
    Happens(viewer, viKey, changed, &events, 1);  // without the new value
    EXPECT_EQ(1, *static_cast<const uint8_t*>(events.Event<ValueChangedD>().newValue));
    events.Done();
}

// Here the array may show other elements than there.
TEST_F(ViewerEventsThreadTest, EventsOfAViewerAddNoElements) {
    constexpr Rect kPlace = {40, 20, 60, 80};
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
    const TDImpPtr type = MakeArrayTD(1, GetBooleanTDR());
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, kPlace);
    auto* const element = static_cast<StdBool*>(NewObject(array->heap, 0, kBooleanClass));
    element->owner = array;
    element->bounds = kPlace;
    element->typeDesc = AddTypeToVI(array->heap, GetBooleanTDR());
    // The array gets its element as a control only. Its data stays empty, so there is no value
    // here that belongs to the element.
    array->element = element;
    EventStructure events(vi->Execution().DataBlock()->Header(), {{7, 0, kMouseEnterEvent, kOfControl, element->uid},
                                                                  {7, 0, kValueChangeEvent, kOfControl, element->uid}});
    // Two cases on one object give two registrations. Both are read, so that neither is left
    // waiting in front of later messages.
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(element->uid, Next<FPEventRegistration>(viewer, kFPServerEventRegister).object);
    const EventSource source{vi->GetFPHeap(), element->uid, kOfControl};
    EventOf<MouseEnterD> enters(MakeEventD(source, kMouseEnterEvent));
    Happens(viewer, viKey, enters, &events);
    events.Done();
    const uint8_t before = 0, now = 1;
    EventOf<ValueChangedD> changed(MakeEventD(source, kValueChangeEvent), &before, &now, GetBooleanTDR());
    Happens(viewer, viKey, changed, &events);
    // With no element in the data, the 1 can only have come with the event.
    EXPECT_EQ(1, *static_cast<const uint8_t*>(events.Event<ValueChangedD>().newValue));
    events.Done();
    // Neither the mouse nor the new value may make the array grow to hold the element that the
    // viewer sees.
    EXPECT_EQ(0, (QXDataPtr{type, array->owner->DataPtr(array, 0)}.ArrayElementCount()));
}

// A viewer names the chosen item by its tag only, and his menu may be behind the one here. So the
// program hears a choice only if the item can be chosen here.
TEST_F(ViewerEventsThreadTest, ViewersChooseWhatMenusOffer) {
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    TakeControl(viewer, viKey);
    viewer.Send(kFPClientRunButtonClick, viKey);
    // The choices are sent only after the viewer has been told that the program is active.
    EXPECT_EQ(kFPServerDrawSetVIActive, viewer.ReadUntil(kFPServerDrawSetVIActive).opCode);
    {
        EventStructure events(vi->Execution().DataBlock()->Header(), {{8, 0, kUserMenuSelectionEvent, kOfVI, 0}});
        MenuChange insertion{MenuChange::kInsertion, kAfterMenuTag};
        insertion.count = 3;
        // Each text has its length in front. Two empty ones lead, then come three pairs of name
        // and tag: 2 + 3 * 7 = 23 bytes. The size must be given, because the text starts with zero
        // bytes.
        insertion.items = std::string("\0\0\4More\1m\4Less\1l\4List\1s", 23);
        ApplyMenuChange(*vi, insertion);
        insertion.count = 1;
        // Here the tag s of "List" stands in the lead, so "One" is put in relation to that item: 1
        // + 2 + 4 + 2 = 9 bytes.
        insertion.items = std::string("\0\1s\3One\1o", 9);
        ApplyMenuChange(*vi, insertion);
        BaseMenu* const bar = GetVIRunTimeMenu(vi);
        BaseMenu* owner = nullptr;
        uint8_t tag[] = "\1m";
        // Gives 0 if no item has the tag. The item may lie in a submenu, and then owner is the
        // menu in which the position counts; if owner stays null, it counts in the bar.
        const int32_t position = MenuFindItemByTag(bar, tag, true, &owner);
        ASSERT_TRUE(position);
        MenuDisableItem(owner ? owner : bar, position);
        // m is disabled and s is the item named by the second insertion. Both are sent ahead of l,
        // yet l must be the first choice that the program takes.
        for (const char* const one : {"m", "s", "l"})
            viewer.Send(kFPClientRTMHandleMenuSelection, viKey, std::make_shared<FPName>(one));
        EXPECT_TRUE(PumpFor([&] { return events.Take() == 8; }));
        EXPECT_EQ("l", TextOf(events.Event<MenuSelectedD>().tag.Get()));
        events.Done();
    }
    // This run was never sent a stop value, so it has to be ended from here.
    vi->Execution().Abort();
    EXPECT_TRUE(PumpFor([&] { return !vi->Execution().IsRunning(); }));
    DisposeMenuRefs();
}

// What comes at once is more than a viewer may leave waiting.
TEST_F(ViewerEventsThreadTest, ManyEventsAreNoReasonToDismissAViewer) {
    // A reference to the global limit itself, so what is assigned to it holds for all connections
    // until it is put back below.
    uint32_t& most = GetFPProtocolGlobals().mostQueued;
    const uint32_t usual = std::exchange(most, 20);
    PanelViewer viewer(PumpFor);
    const uint32_t viKey = Attach(viewer);
    std::vector<KnownCase> cases;
    // 60 cases with 60 different events, three times the limit of 20, so their registrations can't
    // be merged into a few.
    for (uint32_t i = 1; i <= 60; i++) cases.push_back({i, 0, i, kOfControl, kNumber});
    {
        EventStructure events(vi->Execution().DataBlock()->Header(), cases);
        // The structure exists already, so taking control sets off all registrations together.
        TakeControl(viewer, viKey);
        viewer.Send(kFPClientRunButtonClick, viKey);
        // This reply comes only if the viewer is still connected after the burst and his click is
        // still carried out.
        EXPECT_EQ(kFPServerDrawSetVIActive, viewer.ReadUntil(kFPServerDrawSetVIActive).opCode);
    }
    vi->Execution().Abort();
    most = usual;
}

}  // namespace

/*
 * Tests a control whose value is a name, typed by hand or picked from a list that a fake provider
 * supplies. Clicks, keys and property requests go in at one end; the text shown, the pixels drawn
 * and the provider's counters are checked at the other. The fixture registers the provider under
 * the same class name that the control's type carries, and opens the panel last, when the control
 * has its parts. Tests steer the answers through the provider's fields, and its callbacks let them
 * change or destroy things in the middle of a request.
 */
#include "controls/IOName.h"

#include "AppTexts.h"
#include "IO/Instruments.h"
#include "IO/TagList.h"
#include "IO/TagService.h"
#include "context/Contexts.h"
#include "controls/Array.h"
#include "controls/Refnum.h"
#include "heapobjs/PropCallHelper.h"
#include "menus/Menus.h"
#include "mgcore/StringUtils.h"
#include "panel/TextOnPanel.h"
#include "panel/VIWindows.h"
#include "panel/WindowPicture.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDIVIOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDTag.h"
#include "vicontrols/SubPanel.h"
#include "windows/EventQueue.h"

namespace {

class IONameThreadTest : public TextOnPanelTest {
protected:
    // The set-up of PanelProgramsTest is called directly, and the VI and panel are then made here.
    // The VI is made in the context, so that comes first. Open stands last because opening already
    // asks the provider for names, which needs the provider registered and the control complete.
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        context = std::make_unique<TestContext>();
        vi.reset(NewTestVI("Names.vi", *context));
        panel = MakeFullPanel(*vi);
        EXPECT_EQ(0, RegisterNameProvider(*context, "Example", &provider));
        control = AddControl<StdTag>(panel, kTagClass, MakeUserDefinedTagTD(AsPStr("Example")), {0, 0, 30, 130});
        control->tagType = kTagOfClass;
        AddText(control, kTextPart, {2, 2, 28, 110});
        AddPart<Cosmetic>(control, kCosmeticClass, kDropDownPart, {2, 110, 28, 128});
        Open();
    }
    // The context stays until the base has torn down, since the VI was made in it. The support for
    // tags is cleaned up after both.
    void TearDown() override {
        TextOnPanelTest::TearDown();
        context.reset();
        CleanupTagSupport();
    }
    // Stands in for a driver. It offers four entries: two names, a separator and a command. Tests
    // change its fields between requests to play an instrument that comes, goes or is slow to
    // find.
    struct Provider final : NameProvider {
        MgErr GetIOControlNames(const NameQuery&, uint32_t mode, TagNames* out) override {
            requests++;
            searches += mode == kSearchAgain;
            // The callback runs before isSearching is read, so it can still change the answer to
            // this very request. It is taken out before it is called, so it may put in a successor
            // for the next request, or destroy the panel.
            if (onAsked) std::exchange(onAsked, nullptr)();
            if (isSearching) return kNamesNotReady;
            EXPECT_EQ(0, VariantArraySetSize(&out->attributes, 4));
            QxVariant** const entries = (*out->attributes)->elt;
            SetNameEntryAttributes(&entries[0], *LongText("dev1"), 0, 0);
            SetNameEntryAttributes(&entries[1], *LongText(second), 0, 0);
            // No text and the command -1 make the separator, which the control lists as "-".
            SetNameEntryAttributes(&entries[2], nullptr, 0, -1);
            // Without commandName the entry has only its number, and the control finds the name
            // for it: 3 becomes "Refresh".
            return SetNameEntryAttributes(&entries[3], commandName ? **commandName : nullptr, 0, command);
        }
        MgErr GetIOControlAttributes(const NameQuery&, LStrHandle, LStrArrayHandle*) override { return 0; }
        MgErr DoAction(const NameQuery&, uint32_t, int32_t, const QxVariant*, QxVariant**) override {
            if (onAction) std::exchange(onAction, nullptr)();
            return 0;
        }
        MgErr GetIOControlRtClickMenuItems(const NameQuery&, uint32_t, uint32_t, VariantArrayHandle* items) override {
            if (onMenu) std::exchange(onMenu, nullptr)();
            if (!commandName) return 0;
            EXPECT_EQ(0, VariantArraySetSize(items, 1));
            return SetNameEntryAttributes(&(**items)->elt[0], **commandName, 0, command);
        }
        int32_t HandleIOControlMenuItem(const NameQuery&, uint32_t, LStrHandle, int32_t chosen, bool) override {
            // The assignment is also the result: a handled item returns its own number, and 0 says
            // that the provider has nothing of its own.
            return commandName ? handled = chosen : 0;
        }
        std::function<void()> onAsked, onAction, onMenu;  // once
        const char* second = "dev2";
        bool isSearching = false;
        int requests = 0, searches = 0;
        int32_t command = 3, handled = 0;
        const LongText* commandName = nullptr;  // the engine's own
    } provider;

    // Opens the list, and presses the keys there.
    void Choose(const std::vector<KeySym>& keys, unsigned button = 1) {
        // The point lies on the drop-down part, which reaches from 110 to 128, and not on the text
        // beside it.
        SendButton(window, ButtonPress, 120, 15, button);
        SendButton(window, ButtonRelease, 120, 15, button);
        // The keys must arrive while the menu is open, so a timer on a window of its own looks for
        // that from within the event loop.
        const WindHandle clock = WCreateEx(kEventHandlerStyle, nullptr, WindowsFixture::Handle, nullptr, 0, 0, 'c', 0);
        WindowsFixture::s_onEvent = [&](WEvent* event) {
            if (event->what != weTimer) return 0;
            // As long as no menu is tracked, the timer is started again and the keys wait. If it
            // can't be started, the event is passed on as not handled.
            if (!IsMenuTracked()) return WStartTimer(clock, 10, 1) ? 1 : 0;
            for (const KeySym key : keys) SendKey(key);
            return 1;
        };
        WStartTimer(clock, 10, 1);
        WindowsFixture::Pump();
        // The handler holds references to clock and keys, so it has to go before this method
        // returns.
        WindowsFixture::s_onEvent = nullptr;
        WDestroy(clock);
    }
    // Joins the texts with a blank behind each, the last one too: "dev1", "dev2" and "-" give
    // "dev1 dev2 - ". An empty element would show as one more blank.
    std::string ReadTexts(uint32_t id) const {
        PropRequest texts(MakeArrayTD(1, GetStringTDR()));
        texts.Read(control, {id});
        EXPECT_EQ(0, texts.error) << std::hex << id;
        std::string all, one;
        for (int32_t i = 0; i < int32_t(texts.value.ArrayElementCount()); i++) {
            texts.value.Element(i).GetString(&one);
            all += one + " ";
        }
        return all;
    }
    std::unique_ptr<TestContext> context;
    StdTag* control = nullptr;
};

TEST_F(IONameThreadTest, TheListHasTheNamesOfWhoKnowsThem) {
    Choose({XK_Down, XK_Down, XK_Return});
    EXPECT_EQ("dev2", TextIn(control));
    EXPECT_EQ(0, provider.searches);
    const std::vector<TextItem> items = control->GetNameItems();
    ASSERT_EQ(4u, items.size());
    EXPECT_EQ("-", items[2].name);
    EXPECT_EQ(3, items[3].command);

    // Without the list open, the arrow keys step through the names in the text itself. The second
    // Up finds no name above "dev1" and stays there, so one Down is enough to reach "dev2" again.
    ClickAt(50, 15);
    Key(XK_Up);
    EXPECT_EQ("dev1", TextIn(control));
    Key(XK_Up);
    Key(XK_Down);
    EXPECT_EQ("dev2", TextIn(control));
    Key(XK_KP_Enter);

    // With both flags a comma parts the names, and what follows a colon is a range that isn't
    // looked up: "dev1:3:4,dev2" is known by "dev1" and "dev2". An empty piece, as in "dev1,",
    // makes the whole text unknown, and so does a blank before the colon.
    control->selLabFlags = StdTag::kHoldsList | StdTag::kHasRanges;
    const struct {
        const char* text;
        bool isKnown;
    } cases[] = {{"dev1", true},     {"dev1, dev2", true},   {"dev1:3", true},
                 {"dev1 :3", false}, {"dev1,,dev2", false},  {"dev1,", false},
                 {"", false},        {" ", false},           {"dev3", false},
                 {"3:dev1", false},  {"dev1:3:4,dev2", true}};
    for (const auto& c : cases) EXPECT_EQ(c.isKnown, control->IsKnownName(c.text)) << c.text;
    ClickAt(50, 15);
    Key(XK_End);
    Type(", d");
    Key(XK_KP_Enter);
    EXPECT_EQ("dev2, dev1", TextIn(control)) << "the last one is completed";
    ClickAt(50, 15);
    Key(XK_End);
    // The text is clicked only once, before the loop. The second ", " lands in the right place
    // only if the first choice leaves the caret behind the name it put in.
    for (const std::vector<KeySym>& second : {std::vector<KeySym>{XK_Down, XK_Down, XK_Return}, {XK_Down, XK_Return}}) {
        Type(", ");
        Choose(second);
    }
    EXPECT_EQ("dev2, dev1, dev2, dev1", TextIn(control)) << "typing goes on behind the chosen one";

    provider.second = "new";
    // A name that isn't in the list makes the control ask the provider anew. The check of "dev2"
    // below relies on the list that came with this one.
    EXPECT_TRUE(control->IsKnownName("new")) << "it has come meanwhile";
    EXPECT_FALSE(control->IsKnownName("dev2"));

    SelectTextRange(EditedLabel(panel->heap), 0, INT_MAX);
    Type("new");
    // The keys go to the open list: the comma begins a second name, d finds "dev1", and Down moves
    // from there to "new".
    Choose({XK_comma, XK_d, XK_Down, XK_Return});
    EXPECT_EQ("new,new", TextIn(control)) << "the list goes on from the name that is typed";
}

TEST_F(IONameThreadTest, ANameThatBeginsAsAListedOneKeepsItsCapitals) {
    provider.second = "RED";
    for (const uint32_t flags : {0u, uint32_t{StdTag::kHoldsList}}) {
        // kSearchesAgain is needed because the panel fetched its names when it opened, before
        // "RED" was among them. A complete "red" takes the listed capitals, while "redo" only
        // begins like it and stays as typed.
        control->selLabFlags = flags | StdTag::kSearchesAgain;
        ClickAt(50, 15);
        SelectTextRange(EditedLabel(panel->heap), 0, INT_MAX);
        Type(flags ? "red,redo" : "redo");
        Key(XK_KP_Enter);
        EXPECT_EQ(flags ? "RED,redo" : "redo", TextIn(control));
    }
    control->selLabFlags = 0;
    ClickAt(50, 15);
    SelectTextRange(EditedLabel(panel->heap), 0, INT_MAX);
    Type("red");
    // Up and Down lead to "dev1" and back to "RED", which puts the listed spelling into the text.
    // End sets the caret behind it, so the s is added to "RED" and not to the typed "red".
    for (const KeySym key : {XK_Up, XK_Down, XK_End}) Key(key);
    Type("s");
    Key(XK_KP_Enter);
    EXPECT_EQ("REDs", TextIn(control)) << "it went on from the one that the keys have chosen";
}

TEST_F(IONameThreadTest, ASingleNameHasNoSeparators) {
    const struct {
        uint32_t flags;
        const char* text;
    } cases[] = {{0, "x:y"},
                 {StdTag::kHasRanges, "xy"},
                 {StdTag::kHoldsList | StdTag::kHasRanges, "x,:y"},
                 {StdTag::kTakesAnySign, "x,:y"}};
    ClickAt(50, 15);
    // The same keys, x, comma, colon and y, are typed each time, and the flags decide which signs
    // get through. With no flags the comma is dropped. With ranges but no list the colon is
    // dropped too. kAllowsOtherNames is set throughout, as the provider knows neither x nor y.
    for (const auto& c : cases) {
        control->selLabFlags = c.flags | StdTag::kAllowsOtherNames;
        SelectTextRange(EditedLabel(panel->heap), 0, INT_MAX);
        Type("x,");
        Key(XK_colon, ShiftMask);
        Type("y");
        EXPECT_EQ(c.text, StrOf(EditedLabel(panel->heap)->GetText())) << c.flags;
    }
}

TEST_F(IONameThreadTest, EachCommandInTheListHasItsName) {
    // The names of the commands come from the application's texts, so these must exist before the
    // list is made.
    const AppTexts texts;
    const struct {
        int32_t command;
        const char* name;
    } cases[] = {{3, "Refresh"}, {4, "Filter..."}, {6, "Allow Undefined Names"}, {7, "Allow Multiple Names"}, {99, ""}};
    for (const auto& c : cases) {
        provider.command = c.command;
        control->selLabFlags = StdTag::kSearchesAgain;
        // The command changes in each round, so the names are requested anew. An unknown number
        // such as 99 gets no name, and the entry is then disabled.
        control->RequestNames(false);
        const std::vector<TextItem> items = control->GetNameItems();
        ASSERT_EQ(4u, items.size());
        EXPECT_EQ(c.name, items[3].name);
        EXPECT_EQ(items[3].name.empty(), items[3].isDisabled);
    }
    provider.command = 3;
    control->selLabFlags = StdTag::kAllowsOtherNames | StdTag::kSearchesAgain;
    ClickAt(50, 15);
    Type("dev7");
    // End goes to the last entry, the command. Choosing it runs the command and must not put its
    // name into the text.
    Choose({XK_End, XK_Return});
    EXPECT_EQ("dev7", TextIn(control)) << "the typed name stays";
    provider.command = 99;
    const LongText own("Make one...");
    provider.commandName = &own;
    // The property leaves out the command even when the provider names it, while GetNameItems has
    // it as the fourth item.
    EXPECT_EQ("dev1 dev2 - ", ReadTexts(0x634640D));
    EXPECT_EQ("Make one...", control->GetNameItems()[3].name);
    EXPECT_EQ(99, control->GetNameItems()[3].command);

    Choose({XK_End, XK_Return}, 3);  // and so it is in the shortcut menu
    EXPECT_EQ(99, provider.handled);
}

// Names of some kinds of instruments call the same things by other ids.
TEST_F(IONameThreadTest, ProgramsChangeWhichNamesAreOffered) {
    constexpr uint32_t kClass = 0x6346404, kDevice = 0x6346406, kSecondBit = 0x6346408, kFilter = 0x634640A,
                       kThirdBit = 0x2F3FC02, kDevice2 = 0x2F3FC07, kField = 0x2F3FC0F;
    PropRequest on(GetBooleanTDR()), number(GetInt32TDR()), text(GetStringTDR());
    const auto read = [&](uint32_t id) {
        number.Read(control, {id});
        EXPECT_EQ(0, number.error);
        return number.value.GetInt32();
    };
    text.Write(control, {kDevice});  // none
    *static_cast<uint8_t*>(on.value.data) = true;
    on.Write(control, {kSecondBit});
    EXPECT_EQ(2, read(kFilter));
    // The field keeps the lowest 7 bits: 0x85 & 0x7F is 5. In the filter it begins at bit 12, so 5
    // becomes 0x5000, and with the 2 that was set before, 0x5002.
    number.value.SetInt32(0x85);
    number.Write(control, {kField});
    EXPECT_EQ(0x5002, read(kFilter)) << "it has 7 bits";
    EXPECT_EQ(5, read(kField));
    on.Read(control, {kThirdBit});
    EXPECT_FALSE(*static_cast<uint8_t*>(on.value.data));
    EXPECT_EQ(0, text.value.SetString("rack"));
    text.Write(control, {kDevice});
    // The text is emptied before the read, so that "rack" can only come from the control. It was
    // written by one id and is read by the other.
    EXPECT_EQ(0, text.value.SetString(""));
    text.Read(control, {kDevice2});
    EXPECT_EQ("rack", LStrHandleToStdString(*static_cast<LStrHandle*>(text.value.data)));
    text.Write(control, {kClass});
    EXPECT_EQ(1043, text.error);

    constexpr uint32_t kPlivexKind = 0x2F3FC08;
    const TDImpPtr before = ObjGetTDR(control);
    number.value.SetInt32(kTagPlivexChannel);
    number.Write(control, {kPlivexKind});
    EXPECT_EQ(16, number.error) << "its value is text, and no session";
    // Compares the type objects themselves, not their contents: a refused change must leave the
    // very same type in place.
    EXPECT_EQ(before.Get(), ObjGetTDR(control).Get());

    constexpr uint32_t kNameText = 0x7C86E80A;
    control->selLabFlags |= StdTag::kHoldsList;
    // The shorter text comes second, so a write that replaced only one name of the list, or added
    // to it, would show.
    for (const char* const names : {"dev1, dev2", "dev2"}) {
        PropRequest whole(GetStringTDR());
        EXPECT_EQ(0, whole.value.SetString(names));
        whole.Write(control, {kNameText});
        EXPECT_EQ(names, TextIn(control)) << "all of the list";
    }
}

// Programs that know the names may do anything before they answer.
TEST_F(IONameThreadTest, ProgramsReadWhatItsMenuOffers) {
    EXPECT_EQ("dev1 dev2 - ", ReadTexts(0x634640D));
    EXPECT_EQ("dev1 dev2 - ", ReadTexts(0x7C86E809)) << "its second id";
    // Four texts come back, as many as the provider has entries, although the list of names above
    // has only three.
    EXPECT_EQ("False False NA NA ", ReadTexts(0x634641F));
}

TEST_F(IONameThreadTest, ProgramsGetTheNamesHoweverLongTheSearchTakes) {
    // Forgets the names that came when the panel opened; otherwise the read could be answered
    // without a search.
    PurgeTagRequests(*context);
    provider.isSearching = true;
    // The first request only puts in the second callback and still gets kNamesNotReady. The second
    // request ends the search before isSearching is read, so it gets the names. The read must
    // therefore ask at least twice.
    provider.onAsked = [this] { provider.onAsked = [this] { provider.isSearching = false; }; };
    EXPECT_EQ("dev1 dev2 - ", ReadTexts(0x634640D));
}

TEST_F(IONameThreadTest, ProgramsWriteTheName) {
    constexpr uint32_t kName = 0x634640E, kSignalName = 0x6346411;
    PropRequest name(GetStringTDR());
    for (const uint32_t id : {kName, kSignalName}) {
        const std::string wanted = id == kName ? "dev1" : "dev2";
        name.value.SetString(wanted);
        name.Write(control, {id});
        EXPECT_EQ(0, name.error);
        EXPECT_EQ(wanted, TextIn(control));
    }
}

TEST_F(IONameThreadTest, WhatTheUserChoosesBecomesTheDefaultWhereTheControlSaysSo) {
    constexpr uint32_t kKeepsChoice = 0x634641C;
    PropRequest keeps(GetBooleanTDR());
    // placeholder
    for (const bool isKept : {false, true}) {
        *static_cast<uint8_t*>(keeps.value.data) = isKept;
        // The round without keeping comes first, because the other one leaves "dev2" as the
        // default, and "" could not come back after it.
        keeps.Write(control, {kKeepsChoice});
        Choose({XK_Down, XK_Down, XK_Return});
        EXPECT_EQ("dev2", TextIn(control));
        // With false, this call brings the default into the control. The text that is left
        // therefore tells whether the choice had become the default.
        MakeCurValueDefault(control, false);
        EXPECT_EQ(isKept ? "dev2" : "", TextIn(control));
    }
}

TEST_F(IONameThreadTest, ProgramsReadAllNamesAgainAndAgain) {
    constexpr uint32_t kNamesOfKind = 0x6346415, kOpenSessions = 0xE354B004;
    ASSERT_EQ(0, GetRefObjListService()->Acquire());
    LoadTestLibrary("libvisa.so");
    RegisterRefnumFactories();
    control->tagType = kTagVISA;
    RefObject* session = nullptr;
    EXPECT_EQ(0, VNewSesnCore(*LongText("alias"), 12, &session, NewRefnumTDOfKind(kRefnumVisa)));
    // The second round shows that reading doesn't use the names up.
    for (int round = 0; round < 2; round++) {
        EXPECT_EQ("alias ", ReadTexts(kOpenSessions)) << round;
        // find must give position 0: the text has to begin with the alias and the instrument,
        // whatever follows.
        EXPECT_EQ(0u, ReadTexts(kNamesOfKind).find("alias GPIB0::7::INSTR ")) << round;
    }
    EXPECT_EQ(0, RequestTagNames({*context, "VISA"}, 0)) << "menus still get them";
    VisaMgrShutdown();
    GetRefObjListService()->Release();
}

TEST_F(IONameThreadTest, AnInstrumentIsKnownAlsoInTheCapitalsOfAProgram) {
    ASSERT_EQ(0, GetRefObjListService()->Acquire());
    LoadTestLibrary("libvisa.so");
    RegisterRefnumFactories();
    // The panel is closed while the refnum and its name part are added, and opened again when they
    // are complete.
    ClosePanel(panel->heap);
    const TDImpPtr type = MakeCanonicalRefnumTD(MakeCanonicalIOOMId(kRefnumVisa, "Instr"));
    auto* const refnum = AddControl<StdRefNum>(panel, kRefNumClass, type, {40, 0, 70, 190});
    auto* const name = AddPart<StdTag>(refnum, kTagClass, kRefnumNamePart, {40, 0, 70, 190});
    Label* const text = AddText(name, kTextPart, {42, 2, 68, 188});
    name->tagType = kTagVISA;
    SetTagFilterBits(*name, TagListEntry::kVisaResource, true);
    RefObject* named = nullptr;
    // These names are known only in the small letters a program used. The steps below expect them
    // in one order with the others regardless of capitals, so "pxi0" comes between "GPIB0" and
    // "TCPIP0".
    for (const char* const each : {"pxi0::1::instr", "tcpip0::slow::instr"})
        EXPECT_EQ(0, FindRefObjTDR(*LongText(each), &named, type, 0));
    Open();
    ClickAt(50, 55);
    for (const char* const next :
         {"GPIB0::7::INSTR", "pxi0::1::instr", "TCPIP0::echo::INSTR", "TCPIP0::mute::INSTR", "tcpip0::slow::instr"}) {
        Key(XK_Down);
        EXPECT_EQ(next, StrOf(text->GetText()));
        EXPECT_TRUE(name->IsKnownName(next));
    }
    DoitPath path;
    InitDoitRec(path.First(), name, FourCC("DDO "), kObjectItself, 0);
    ActionRecord wheel{};
    wheel.scroll.vertical = -1;
    // The last Down has reached the end of the list, so a turn of the wheel has nowhere to go and
    // Doit returns 0.
    EXPECT_EQ(0u, name->Doit(path.First(), kWheelAction, wheel)) << "it was the last one";
    ClosePanel(panel->heap);
    CleanupTagSupport();
    VisaMgrShutdown();
    GetRefObjListService()->Release();
}

TEST_F(IONameThreadTest, ThePanelMayGoWhileOthersAnswer) {
    ClickAt(50, 15);
    provider.onAction = [this] { vi.reset(); };
    Key(XK_Down);
    // A null vi proves that the callback has run. By now panel and control point to nothing, so
    // nothing else can be checked here; the key has to come back without touching them.
    EXPECT_EQ(nullptr, vi);
}
TEST_F(IONameThreadTest, ThePanelMayGoWhileItsMenuIsMade) {
    provider.onMenu = [this] { vi.reset(); };
    SendButton(window, ButtonPress, 50, 15, 3);
    WindowsFixture::Pump();
    EXPECT_EQ(nullptr, vi);
}
TEST_F(IONameThreadTest, ThePanelMayGoWhileItAsks) {
    ClickAt(50, 15);
    // The names are there since the panel opened. Only with this flag does the Down key ask for
    // them again, and so run the callback.
    control->selLabFlags |= StdTag::kSearchesAgain;
    provider.onAsked = [this] { vi.reset(); };
    Key(XK_Down);
    EXPECT_EQ(nullptr, vi);
}

TEST_F(IONameThreadTest, AnUnknownNameIsGreyAndStaysReadable) {
    // Writes the value straight into the control's data, as a program would, so neither typing nor
    // completion plays a part.
    auto* const name = static_cast<LStrHandle*>(control->owner->DataPtr(control, 0));
    LStrFromPtr(name, 3, "odd");
    DisplayObjNow(control, nullptr, name, 0);
    const std::vector<uint32_t> grey = PictureOf(window);
    PropRequest allowed(GetBooleanTDR());
    constexpr uint32_t kAllowsOthers = 0x634640B;
    // Allowing other names has to change the picture, and forbidding them again has to bring back
    // the same grey pixels.
    for (const bool isAllowed : {true, false}) {
        *static_cast<uint8_t*>(allowed.value.data) = isAllowed;
        allowed.Write(control, {kAllowsOthers});
        EXPECT_EQ(!isAllowed, grey == PictureOf(window));
    }
    const int requests = provider.requests;
    for (int i = 0; i < 5; i++) DisplayObjNow(control, nullptr, name, 0);  // a program writes it again
    EXPECT_EQ(requests, provider.requests) << "a slow driver doesn't slow the panel";
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// A search takes its time, and the first click on the list needs the names at once.
TEST_F(IONameThreadTest, APanelAsksForTheNamesWhenItOpens) {
    EXPECT_EQ(1, provider.requests);
    oUpdate(control, 0);
    WindowsFixture::Pump();
    EXPECT_EQ(1, provider.requests);
    // Without this the control could draw from names it already has, and the unchanged count would
    // prove nothing about indicators.
    PurgeTagRequests(*context);
    control->SetIndicator(true);
    oUpdate(control, 0);
    WindowsFixture::Pump();
    EXPECT_EQ(1, provider.requests) << "nobody chooses there";
}

TEST_F(IONameThreadTest, ANameIsGreyUntilItsInstrumentIsFoundAndWhenItHasGone) {
    PurgeTagRequests(*context);
    provider.isSearching = true;  // as on networks, where it takes seconds
    auto* const name = static_cast<LStrHandle*>(control->owner->DataPtr(control, 0));
    LStrFromPtr(name, 4, "dev2");
    DisplayObjNow(control, nullptr, name, 0);
    const std::vector<uint32_t> grey = PictureOf(window);
    provider.isSearching = false;
    // Nothing writes or redraws the control here: it has to notice by itself that the search has
    // ended, and draw the name anew.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return PictureOf(window) != grey; }));
    const std::vector<uint32_t> black = PictureOf(window);
    provider.second = "dev3";
    // Opening the list fetches the names, now without "dev2", and Escape closes it with the text
    // unchanged. The name is still there but grey again.
    Choose({XK_Escape});
    EXPECT_EQ(grey, PictureOf(window));
    provider.second = "dev2";
    PropRequest device(GetStringTDR());
    constexpr uint32_t kDevice = 0x6346406;
    EXPECT_EQ(0, device.value.SetString("rack"));
    device.Write(control, {kDevice});
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return PictureOf(window) == black; })) << "the names of another rack";
}

TEST_F(IONameThreadTest, AnArrayAsksOnceAboutEachOfItsNames) {
    constexpr Rect kCells = {0, 0, 90, 130};
    // The control moves into the array as its element, so its former owner has to let go of it
    // first.
    static_cast<FPDCO*>(control->owner)->ddo = nullptr;
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, MakeArrayTD(1, ObjGetTDR(control)), kCells);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, kCells);
    array->element = control;
    control->owner = array;
    array->lastCell = {2, 0};
    QXDataPtr value = {ObjGetTDR(array), array->owner->DataPtr(array, 0)};
    ASSERT_EQ(0, value.SetArraySize(3));
    for (int32_t i = 0; i < 3; i++) {
        // Makes "dev1", "dev2" and "dev3", one for each visible cell, since lastCell is row 2. The
        // provider doesn't list "dev3", so the array must also remember that a name wasn't found.
        const uint8_t name[] = {'d', 'e', 'v', uint8_t('1' + i)};
        LStrFromPtr(static_cast<LStrHandle*>(value.Element(i).data), sizeof name, name);
    }
    // Returns the requests since the last count and starts again at 0. The first call below only
    // clears away those of the opening and the first drawing.
    const auto draw = [&] {
        oUpdate(array, 0);
        WindowsFixture::Pump();
        return std::exchange(provider.requests, 0);
    };
    draw();
    EXPECT_EQ(0, draw());
    ClosePanel(panel->heap);
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    EXPECT_EQ(3, draw()) << "an instrument may have come meanwhile";
    ClosePanel(panel->heap);
    const std::unique_ptr<VirtualInstrument> host(NewTestVI("Host.vi", *context));
    Pane* const around = MakeFullPanel(*host)->GetPane();
    auto* const subPanel = AddToPane<StdSubPanel>(around, kSubPanelClass, {0, 0, 95, 190});
    AddPart<Cosmetic>(subPanel, kCosmeticClass, kContentPart, {0, 0, 95, 190});
    ASSERT_TRUE(OpenFrontPanel(host.get(), true));
    ASSERT_EQ(0, subPanel->Insert(*vi));
    EXPECT_EQ(3, draw()) << "in a subpanel, too";
    // The host ends with this body, before the VI that is shown in it, so the VI is taken out
    // first.
    subPanel->Remove();
}

}  // namespace

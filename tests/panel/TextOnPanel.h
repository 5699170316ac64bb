// Controls with a text on a panel that shows, and the keys that the user presses there.
#pragma once
#include <span>
#include <string>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "Texts.h"
#include "actions/RunningPanel.h"
#include "heapobjs/Actions.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/PropCall.h"
#include "menus/Menus.h"
#include "vi/VIFactory.h"
#include "windows/X11.h"

// The part keeps the full bounds, while its text record is one pixel smaller on each side. Another
// classId must be that of a class derived from Label, for the result is used as a Label.
inline Label* AddText(Grouper* owner, int16_t partID, Rect bounds, uint32_t flags = kWrapWords | kEditable,
                      int32_t classId = kLabelClass) {
    auto* const label = AddPart<Label>(owner, classId, partID, bounds);
    DInsetRect(&bounds, 1, 1);
    label->textRec = TNew(&bounds, flags, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
    EXPECT_NE(nullptr, label->textRec);
    return label;
}

// SetUp makes the VI and an empty panel but no window. Derived tests add their controls, then call
// Open, and may send keys and clicks after that, since these need the window.
class TextOnPanelTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        panel = MakeFullPanel(*vi);
    }
    void TearDown() override {
        // As a member, the VI would otherwise live on until after the base class has torn down
        // what it set up.
        vi.reset();
        PanelProgramsTest::TearDown();
    }
    void Open() {
        ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
        WindowsFixture::Pump();
        window = HeapGetWindow(vi->GetFPHeap());
    }
    void SendKey(KeySym symbol, unsigned state = 0) const {  // for the next time that events are handled
        ::SendKey(window, symbol, state);
    }
    void Key(KeySym symbol, unsigned state = 0) const {
        SendKey(symbol, state);
        WindowsFixture::Pump();
    }
    void Type(const std::string& text) const {  // letters that need no Shift
        // For ASCII letters the X11 key symbol equals the character code, so a cast is enough.
        for (const char c : text) Key(KeySym(c));
    }
    void ClickAt(int x, int y) const {
        Click(window, x, y);
        WindowsFixture::Pump();
    }
    // By keys, in the menu that a click there opens.
    void ChooseInMenu(std::span<const KeySym> keys, int x, int y, unsigned button = 1) const {
        // The event takes plain integers, so the test, the keys and their count travel as such.
        // The array of keys must live until the event has run.
        const auto choose = [](uint64_t test, uint64_t first, uint64_t count, uint64_t) {
            for (const KeySym key : std::span(reinterpret_cast<const KeySym*>(first), count))
                reinterpret_cast<const TextOnPanelTest*>(test)->SendKey(key);
        };
        // Posted before the click, so that it is already waiting when the menu opens. The last
        // function looks at whether a menu is tracked, because the keys are meant for the menu and
        // not for the panel.
        PostUserProcEvent(choose, reinterpret_cast<uint64_t>(this), reinterpret_cast<uint64_t>(keys.data()),
                          keys.size(), 0, false,
                          [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
        Click(window, x, y, button);
        WindowsFixture::Pump();
    }
    void ChooseLast(int x, int y, unsigned button = 1) const {
        constexpr KeySym kLast[] = {XK_End, XK_Return};
        ChooseInMenu(kLast, x, y, button);
    }
    // As requests of programs come: along the way from the panel to the object.
    MgErr WriteProperty(BasicObject* object, uint32_t id, const QXDataPtr& value, PropPath* path = nullptr) const {
        // The record points to the call and the call to the entry, all of them locals, so the
        // request must be finished when Doit returns. The call brings back the error. If no path
        // to the object can be built, nothing is sent and the result is kErrBadArg.
        PropEntry entry;
        entry.flags = path ? uint32_t{PropEntry::kHasPath} : 0;
        entry.path = path;
        entry.id = id;
        entry.type = value.type;
        entry.data = value.data;
        PropCall call;
        call.prop = &entry;
        ActionRecord record;
        record.heap = panel->heap;
        record.property = &call;
        NewDoEventContext context;
        if (!ObjBuildDoitPath(object)) return kErrBadArg;
        panel->Doit(context.First(), kPropertyAction, record);
        return call.error;
    }
    static std::string TextIn(BasicObject* control) {  // its value
        // The owner hands out the data, so the control must have one.
        return TextAt(control->owner->DataPtr(control, 0));
    }
    static std::string TextAt(const void* value) {
        // The value is a pointer to the handle, not the handle itself. A null handle counts as an
        // empty text.
        const LStrHandle text = *static_cast<const LStrHandle*>(value);
        return text ? StrOf(text) : std::string();
    }

    std::unique_ptr<VirtualInstrument> vi;
    SuperCluster* panel = nullptr;
    WindHandle window = nullptr;
};

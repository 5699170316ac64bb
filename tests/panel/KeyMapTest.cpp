/*
 * Checks the table that ties keys to panel controls: how new bindings displace old ones, how a key
 * event finds its control, how help names the keys, and what is kept of a saved table. The tests
 * change bindings through one KeyMap and read them back through a fresh one on the same heap, so
 * they compare what the heap holds. The last test leaves the fixture's panel alone and loads a
 * second heap from a stream it writes by hand.
 */
#include "panel/KeyMap.h"

#include <memory>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "actions/PanelClick.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/PanelImages.h"
#include "mgcore/Settings.h"
#include "saveload/HeapStream.h"
#include "vi/VIFactory.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

constexpr QXKey kF5 = {vkF5, 0, 0}, kF6 = {vkF6, 0, 0}, kHome = {vkHome, 0, 0}, kReturn = {vkReturn, 0, 0};

class KeyMapTest : public testing::Test {
protected:
    // Goes through a KeyMap made for this call, so a change that stayed inside the test's own map
    // would not show. Whatever isn't one prints as b, even a null object.
    std::string Keys() const {  // "15=a0 16=b1": code, control, action
        std::string text;
        for (const KeyBinding& binding : KeyMap(heap).all())
            text += std::to_string(binding.key.code) + "=" + (binding.object == one ? "a" : "b") +
                    std::to_string(int(binding.action)) + " ";
        return text;
    }
    static WEvent Event(uint16_t code, uint32_t character = 0, uint32_t modifiers = 0) {
        WEvent event = {};
        event.what = weKey;
        event.input.virtualKey = code;
        event.input.character = character;
        event.input.modifiers = modifiers;
        return event;
    }

    // The members from here to other are set up in this order because each uses one above it:
    // panel needs vi, heap needs panel, and both controls need its pane.
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    SuperCluster* panel = MakeFullPanel(*vi);
    ObjectHeap* heap = panel->heap;
    DDO* one = AddToPane<DDO>(panel->GetPane(), kBooleanClass);
    DDO* other = AddToPane<DDO>(panel->GetPane(), kNumericClass);
    const AppTexts texts;
    DebugCapture reports;  // keyboards of tests have no function keys
};

TEST_F(KeyMapTest, AKeyHasOneControlAndAControlOneKeyForEachAction) {
    KeyMap map(heap);
    EXPECT_EQ(nullptr, map.lookupTarget(kF5));
    EXPECT_EQ(0, map.bind(kF6, one, KeyAction::Toggle));
    EXPECT_EQ(0, map.bind(kHome, other, KeyAction::Focus));
    EXPECT_EQ(0, map.bind(kF5, one, KeyAction::Focus));
    // The codes come out ascending, not in the order of binding: Home is 10, F5 is 19 and F6 is
    // 20. Focus prints as 0 and Toggle as 1.
    EXPECT_EQ("10=b0 19=a0 20=a1 ", Keys());
    // Home drops the Focus of other, and one gives up F6, its former Toggle key. F5 stays because
    // it serves another action of one.
    map.bind(kHome, one, KeyAction::Toggle);  // both had another one
    EXPECT_EQ("10=a1 19=a0 ", Keys());
    // An empty key takes away what the control had for that action; further down, a null control
    // frees the key.
    map.bind({}, one, KeyAction::Toggle);
    EXPECT_EQ("19=a0 ", Keys());
    map.bind(kF5, nullptr, KeyAction::Focus);
    EXPECT_EQ("", Keys());
    EXPECT_EQ(nullptr, map.unbindKey(kF5));

    map.bind(kF5, one, KeyAction::Focus);
    map.bind(kF6, other, KeyAction::Focus);
    // Caps Lock and the keypad bit don't count in the comparison, but Shift does: Shift+F5 is a
    // different key from F5.
    EXPECT_EQ(one, map.targetForEvent(Event(vkF5, 0, kCapsLockModifier | kKeypadModifier)));
    EXPECT_EQ(nullptr, map.targetForEvent(Event(vkF5, 0, kShiftModifier)));
    // A control takes its bindings along when it is disposed of, so F5 goes and the F6 of other
    // stays.
    EXPECT_EQ(0, DisposeObject(one));
    EXPECT_EQ("20=b0 ", Keys());
    // A panel without any list must read as one without bindings.
    panel->keyMappingList->DisposeAll();
    EXPECT_EQ(0, DisposeObject(panel->keyMappingList));
    EXPECT_EQ("", Keys());
}

TEST_F(KeyMapTest, WhatTheFocusLeavesOfEnterIsReturn) {
    KeyMap map(heap);
    map.bind(kReturn, other, KeyAction::Focus);
    const WEvent enters[] = {Event(vkAscii, '\r'), Event(vkAscii, '\n'), Event(vkEnter), Event(vkReturn)};
    for (const WEvent& enter : enters) EXPECT_EQ(other, map.targetForEvent(enter));
    EXPECT_EQ(nullptr, map.targetForEvent(Event(vkAscii, 'a')));
    HeapExtension(heap)->keyFocus = one;  // a button, which they press
    EXPECT_EQ(nullptr, map.targetForEvent(enters[0]));
    // The focused control takes the carriage return above, but the Return key itself still reaches
    // its binding.
    EXPECT_EQ(other, map.targetForEvent(enters[3]));

    constexpr int32_t kCheckBoxImage = 296;  // of the desktop's look
    AddPart<Cosmetic>(one, kCosmeticClass, kButtonPart, {})->image = GetPanelImage(kCheckBoxImage);
    for (const bool onlyButtons : {false, true}) {
        SetSetting("enterTogglesOnlyButtons", onlyButtons);
        // With this image one is no longer a plain button. While the setting is off it still takes
        // Enter and the map answers null; once it is on, Enter goes on to other.
        EXPECT_EQ(onlyButtons ? other : nullptr, map.targetForEvent(enters[2])) << onlyButtons;
    }
    SetSetting("enterTogglesOnlyButtons", 0);
}

TEST_F(KeyMapTest, HelpNamesTheKeysOfAControl) {
    KeyMap map(heap);
    std::string text = "old";
    EXPECT_EQ(0, map.describeBindings(one, &text));
    EXPECT_EQ("old", text);
    map.bind({vkF5, 0, kShiftModifier | kMenuModifier}, one, KeyAction::Toggle);
    map.bind(kHome, one, KeyAction::Focus);
    // Focus is listed before Toggle although it was bound later, and the menu modifier reads as
    // Ctrl. The keys go in front of the old text with an empty line between; without keys, as
    // above, the text stays untouched.
    EXPECT_EQ(0, map.describeBindings(one, &text));
    EXPECT_EQ("Keys: Home-->Focus, Ctrl+Shift+F5-->Toggle\n\nold", text);
}

TEST_F(KeyMapTest, KeysHaveNames) {
    const struct {
        const char* name;
        int32_t code;
        MgErr err;
    } cases[] = {{"<enter>", vkReturn, 0}, {"f13", vkF13, 0}, {"Page Up", vkPageUp, 0}, {"", 0, 0}, {"F25", 0, 1077}};
    for (const auto& c : cases) {
        MgErr err = 0;
        // An empty name gives code 0 without an error, an unknown one code 0 with error 1077. The
        // modifiers come from the flags, whatever becomes of the name.
        const QXKey key = QXKey::fromName(c.name, true, false, &err);
        EXPECT_EQ(c.code, key.code) << c.name;
        EXPECT_EQ(c.err, err) << c.name;
        EXPECT_EQ(uint32_t{kMenuModifier}, key.modifiers);
    }
    // Caps Lock doesn't spoil a key for binding. Shift does for Escape, and a plain character
    // can't be bound.
    EXPECT_TRUE((QXKey{vkEscape, 0, kCapsLockModifier}).isMappable());
    EXPECT_FALSE((QXKey{vkEscape, 0, kShiftModifier}).isMappable());
    EXPECT_FALSE((QXKey{vkAscii, 'a', 0}).isMappable());
}

// A file can say anything.
TEST_F(KeyMapTest, SavedKeysAreSortedAndThoseOfNoControlDropped) {
    ObjectHeap* const loaded = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    // The 8 must match the number of binding calls below. The list precedes the controls in the
    // stream, so its references name objects that are still to come.
    out.Object(SaveTag("keyMappingList"), KeyMapList::kClass, 3).Array(SaveTag("bindings"), 8);
    const auto binding = [&](int key, int object, int action) {
        out.Open(kArrayElementTag, {{kClassAttribute, 700}}).Int(0, key).Int(1, 0).Int(2, 0);
        out.Reference(3, object).Int(4, action).Int(5, 1).Close(kArrayElementTag);
    };
    binding(vkF6, 11, 1);
    binding(vkF5, 11, 0);
    binding(vkF5, 11, 2);
    binding(vkF7, 2, 9);
    binding(vkF8, 10, 0);
    binding(vkF9, 77, 0);
    binding(vkF10, 20, 1);
    binding(vkF11, 21, 1);
    out.Close(SaveTag("bindings")).Close(SaveTag("keyMappingList"));
    // Object 10 wraps the Boolean 11. Object 20 wraps the type definition 21, which holds the
    // Boolean 22 among its parts.
    out.Array(SaveTag("ddoList"), 2).Object(kArrayElementTag, kFPDCOClass, 10);
    out.Object(SaveTag("ddo"), kBooleanClass, 11).Close(SaveTag("ddo")).Close(kArrayElementTag);
    out.Object(kArrayElementTag, kFPDCOClass, 20).Object(SaveTag("ddo"), kTypeDefClass, 21);
    out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, kBooleanClass, 22);
    out.Int(SaveTag("partID"), kTypeDefControlPart).Close(kArrayElementTag).Close(SaveTag("partsList"));
    out.Close(SaveTag("ddo")).Close(kArrayElementTag);
    out.Close(SaveTag("ddoList")).Close(SaveTag("root")).Close(kRootObjectTag);
    const std::string bytes = out.Bytes();
    EXPECT_EQ(0, LoadHeap(loaded, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
    const std::vector<KeyBinding> keys = KeyMap(loaded).all();
    // Of eight, five stay: F5, F6, F8, F10 and F11. The second F5 is a duplicate, F7 names the
    // panel itself and F9 an object that doesn't exist. F8 is led from 10 to 11, and F10 and F11
    // to 22. Unlike bind, loading lets 11 keep two keys for Focus.
    ASSERT_EQ(5u, keys.size());
    EXPECT_EQ(kF5, keys[0].key);
    EXPECT_EQ(KeyAction::Focus, keys[0].action);
    EXPECT_EQ(kF6, keys[1].key);
    for (const KeyBinding& key : keys) EXPECT_EQ(kBooleanClass, ObjClassId(key.object));  // not those around it
    // No VI owns this heap, so the test disposes of it.
    DisposeHeapWithData(loaded);
}

}  // namespace

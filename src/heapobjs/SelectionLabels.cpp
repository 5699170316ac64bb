/*
 * Finds the list item that fits a typed text, completes the text from it, and runs the list as a
 * menu that goes on taking keys. CompleteSelLabel and the open TypingMenu share
 * FindTextItemByPrefix, so both rank items by the same rules. gCompleted carries a completion from
 * one key to the next. DoSelLabelMenu builds the menu and waits for it, then uses its final state
 * to decide whether the edit is finished, left open or handed the Tab key. Keys and notifications
 * can lead to the label's deletion, which is why ObjWatchers are asked before it is used again.
 */
#include "heapobjs/SelectionLabels.h"

#include <algorithm>
#include <cctype>

#include "QXManager/TextRecord.h"
#include "events/EventRecords.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/TrackedObject.h"
#include "menus/BaseMenu.h"
#include "mgcore/Strings.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

// Counts bytes but advances by whole characters, so the result never ends inside a multibyte one.
// Case is ignored only for one-byte characters; longer ones must agree byte for byte. "Volt" and
// "voice" have 2 in common without case, and 0 with it.
static int32_t CommonPrefixLength(std::string_view a, std::string_view b, bool matchesCase) {
    const size_t shorter = std::min(a.size(), b.size());
    size_t at = 0;
    while (at < shorter) {
        const size_t length = MBCharLength(a.data() + at, a.size() - at);
        // A character that reaches past the end of the shorter text can't be compared whole, so it
        // doesn't count.
        if (at + length > shorter) break;
        const bool isSame = length > 1 || matchesCase ? a.substr(at, length) == b.substr(at, length)
                                                      : std::tolower(uint8_t(a[at])) == std::tolower(uint8_t(b[at]));
        if (!isSame) break;
        at += length;
    }
    return int32_t(at);
}

// Of items that differ only in their case, such as "mW" and "MW", the one that is spelled as the text counts.
static bool IsSpelledNearer(std::string_view name, std::string_view other, std::string_view text) {
    // Equal sizes and a caseless prefix of that size mean that the names differ in case at most.
    // For the text "M", "MW" has 1 byte in common and "mW" has 0, so "MW" is nearer.
    return name.size() == other.size() && CommonPrefixLength(name, other, false) == int32_t(name.size()) &&
           CommonPrefixLength(name, text, true) > CommonPrefixLength(other, text, true);
}

ItemMatch FindTextItemByPrefix(const std::vector<TextItem>& items, std::string_view text, int32_t start,
                               uint32_t options) {
    ItemMatch best;
    const auto count = int32_t(items.size());
    if (text.empty()) return best;
    const bool takesFirst = options & kTakesFirstMatch;
    // The search begins at the current item and wraps around, so among equally good items the next
    // one from there wins. A start outside the list counts as 0.
    const int32_t first = !takesFirst && start >= 0 && start < count ? start : 0;
    for (int32_t i = 0; i < count; i++) {
        const int32_t index = (first + i) % count;
        const TextItem& item = items[size_t(index)];
        if (!item.IsChoice()) continue;
        const int32_t length = CommonPrefixLength(item.name, text, options & kMatchesCase);
        const std::string_view before = best.index >= 0 ? items[size_t(best.index)].name : std::string_view();
        // With kTakesFirstMatch, an item that contains the whole text isn't displaced by a shorter
        // one further down: "a" finds "abc" before "ab". Without the option, "ab" wins. Where only
        // part of the text agrees, the shorter item wins in both cases.
        const bool isShorter = item.name.size() < before.size() && !(takesFirst && length == int32_t(text.size()));
        const bool isBetter = isShorter || IsSpelledNearer(item.name, before, text);
        // An item with nothing in common is never taken, so index and length are set together and
        // the index stays -1 when no item shares even the first character.
        if (length > best.length || (length && length == best.length && isBetter)) best = {index, length};
    }
    return best;
}
int32_t FindTextItem(const std::vector<TextItem>& items, std::string_view text, int32_t start, uint32_t options) {
    // A search without case first makes a full pass with case, so "MW" finds "MW" even when "mW"
    // stands above it. The inner call has kMatchesCase set and therefore doesn't recurse again.
    const int32_t exact = options & kMatchesCase ? -1 : FindTextItem(items, text, start, kMatchesCase);
    if (exact >= 0) return exact;
    const auto count = int32_t(items.size());
    const int32_t first = start >= 0 && start < count ? start : 0;
    for (int32_t i = 0; i < count; i++) {
        const int32_t index = (first + i) % count;
        const TextItem& item = items[size_t(index)];
        if (item.IsChoice() && item.name.size() == text.size() &&
            CommonPrefixLength(item.name, text, options & kMatchesCase) == int32_t(text.size()))
            return index;
    }
    return -1;
}

size_t StartOfLastName(std::string_view text) {
    // Without a separator, find_last_of gives npos, and npos + 1 is 0: the search starts at the
    // beginning. Blanks and an opening quote are skipped, so the text a, "b gives 4. For "a,"
    // nothing follows, and the result is the size, 2.
    return std::min(text.find_first_not_of(" \"", text.find_last_of(",:") + 1), text.size());
}
// A completed text has the item's capitals. Those that the user typed count when he goes on to a text of his own.
static struct {
    // Both cover the same number of bytes: `shown` as the label now has them, `typed` as the user
    // entered them. After "k" is completed to "Kilo", they are "K" and "k".
    std::string shown, typed;
} gCompleted;  // by the last key
void ForgetCompletedText() {
    gCompleted = {};
}
// Works only while the selection ends at the end of the text, because the rest of the name goes
// there. With the item "Kilo", typing "k" gives "Kilo" with "ilo" selected, so the next key
// overwrites the part that was added.
void CompleteSelLabel(Label* label, const std::vector<TextItem>& items, int32_t current, uint32_t options,
                      size_t from) {
    const std::string text(TextOf(label->GetText()));
    int32_t start, end;
    if (from > text.size() || TGetSelection(label->textRec, &start, &end) || end != int32_t(text.size())) return;
    std::string typed = text.substr(from);
    const size_t known = gCompleted.shown.size();
    // The remembered capitals apply when one more character follows the completed beginning. After
    // "k" became "Kilo", typing "x" leaves "Kx", which is turned back into "kx" before the search.
    if (known && typed.starts_with(gCompleted.shown) &&
        known + MBCharLength(typed.data() + known, typed.size() - known) == typed.size())
        typed.replace(0, known, gCompleted.typed);
    const ItemMatch match = FindTextItemByPrefix(items, typed, current, options);
    const bool allAgree = match.index >= 0 && match.length == int32_t(typed.size());
    const bool isOther = !allAgree && options & kTakesOtherTexts;
    // A text of the user's own that already stands there as typed is left alone. It is written
    // again only when its capitals have to be restored.
    if (typed.empty() || (isOther && !text.compare(from, text.npos, typed))) return;
    // The text is neither the beginning of an item nor allowed as it is. If an item shares some of
    // it, that item is put in: "mix" with the item "mile" becomes "mile", with "le" selected.
    if (!allAgree && !isOther) WBeep();
    if (match.index < 0 && !isOther) {
        if (!items.empty()) SelectChosenText(label, int32_t(from), int32_t(text.size()));  // to be replaced
        return;
    }
    const std::string& name = isOther ? typed : items[size_t(match.index)].name;
    const size_t length = isOther ? typed.size() : size_t(match.length);
    gCompleted = {name.substr(0, length), typed.substr(0, length)};
    const std::string completed = text.substr(0, from) + name;
    const ObjCoordSystemScope port(label);
    TSetText(label->textRec, reinterpret_cast<const uint8_t*>(completed.data()), int32_t(completed.size()));
    TSetSelection(label->textRec, int32_t(from + length), int32_t(completed.size()));
    oUpdate(label, 0);
}

// Makes the text of a menu item: a single line, without special meaning for menus.
static void NameOfMenuItem(const std::string& name, PStr out) {
    // The two leading characters count too, so at most 251 bytes of the name are taken, and the
    // size fits the length byte. A lone "-" gets no prefix and stays a separator.
    constexpr size_t kLongest = 253;
    std::string line = name == "-" ? "-" : "__";
    for (size_t i = 0; name != "-" && i < name.size() && line.size() < kLongest; i++) {
        // Of a CR and LF pair only the LF becomes a blank, so that one line end doesn't give two.
        if (name[i] == '\r' && i + 1 < name.size() && name[i + 1] == '\n') continue;
        line += name[i] == '\t' || name[i] == '\r' || name[i] == '\n' ? ' ' : name[i];
    }
    out[0] = uint8_t(line.size());
    std::copy(line.begin(), line.end(), out + 1);
}

// Turns a key that the menu received back into a key event for the panel, whose own key handling
// then edits the text while the list is open.
static void GiveToPanel(const MenuEvent& key, ObjectHeap* heap) {
    WEvent typed = {};
    typed.what = weKey;
    typed.window = typed.input.target = HeapGetWindow(heap);
    typed.input.virtualKey = key.virtualKey;
    typed.input.character = key.character;
    typed.input.modifiers = key.modifiers;
    if (typed.window) HandlePanelKey(typed, heap);
}

namespace {
// The open list. Typed characters go into the text, and the first item with that beginning is highlighted. Return then
// accepts the text as it is; so it does with a text that is none of the items. In a combo box, the text also shows the
// item to which the arrow keys lead.
class TypingMenu final : public ListMenu {
public:
    TypingMenu(Label* label, const std::vector<TextItem>& items, bool hasSeveral)
        : ListMenu(nullptr, 1, 0),
          m_label(label),
          m_lives(label),
          m_items(items),
          m_hasSeveral(hasSeveral),
          m_opening(TextOf(label->GetText())) {}
    int32_t HandleWindowEvent(WEvent* event) override {
        if (event->what != weMenuKey) return ListMenu::HandleWindowEvent(event);
        MenuEvent& key = MenuEventOf(*event);
        if (TakeKey(key)) return 0;
        const int32_t before = int32_t(key.item), reply = ListMenu::HandleWindowEvent(event);
        const auto now = size_t(std::max(int32_t(key.item), 0));
        // Menu items count from 1, and 0 means that none is highlighted, hence the index now - 1.
        // Items with a command aren't texts, so they never appear in the label.
        if (MovesHighlight(key) && int32_t(now) != before && now && now <= m_items.size() && !m_items[now - 1].command)
            Show(m_items[now - 1].name);
        return reply;
    }
    // Places the list beside the text, never over it, so that the user sees what is typed.
    void PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t initialItem,
                   bool below) override {
        ListMenu::PlaceMenu(launch, placement, screen, out, hasScrollBar ? initialItem : 0, below);
    }
    bool AcceptsSideArrows() const override { return TakesTyping(); }
    // A click into the text closes the list and sets the caret.
    bool IgnoresPoint(Point global) const override { return TakesTyping() && DPtInRect(PackPoint(global), &textPlace); }
    // DoSelLabelMenu sets this before the menu opens; IgnoresPoint compares clicks with it.
    Rect textPlace = {};  // on the screen
    bool KeepsEditing() const { return m_isCancelled; }
    // The Tab key that has closed the menu; without a character, there was none.
    const MenuEvent& Tab() const { return m_tab; }

private:
    void Show(const std::string& text) {
        if (!m_lives || m_label->objFlags & kNoTextEdit || !ObjIsKindOf(m_label->owner, kComboBoxClass)) return;
        if (!LabelIsEdited(m_label)) SelectTextRange(m_label, 0, INT_MAX);
        // Starting the edit may fail or end with the label deleted, so both are checked again
        // before textRec is used.
        if (!m_lives || !LabelIsEdited(m_label)) return;
        const ObjCoordSystemScope port(m_label);
        TSetText(m_label->textRec, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()));
        TSetSelection(m_label->textRec, 0, int32_t(text.size()));
        SetTextHasChanged(m_label, true);
        oUpdate(m_label, 0);
        m_hasShown = true;
    }
    static bool MovesHighlight(const MenuEvent& key) {
        // Both tests depend on the order of the vk constants.
        return (key.virtualKey >= vkUp && key.virtualKey <= vkDown) ||
               (key.virtualKey >= vkHome && key.virtualKey <= vkPageDown);
    }
    bool TakesTyping() const { return m_lives && !(m_label->objFlags & kNoTextEdit); }
    // Answers true when the key is dealt with; the list then doesn't get it. With false, ListMenu
    // handles the key as usual.
    bool TakeKey(MenuEvent& key) {
        const bool isReturn = key.virtualKey == vkReturn || key.virtualKey == vkEnter;
        const bool isCharacter = key.virtualKey >= vkAscii && key.virtualKey <= vk4ByteChar;
        const bool movesCaret = key.virtualKey == vkLeft || key.virtualKey == vkRight;
        const bool isTyped =
            movesCaret || ((isCharacter || key.virtualKey == vkDelete) && !(key.modifiers & kCommandModifiers));
        m_isCancelled = key.virtualKey == vkEscape;
        // Escape takes back a text that the arrow keys have put in; text that was only typed
        // stays. Show marks the text as changed, so the earlier mark must be restored after it,
        // not before.
        if (m_isCancelled && m_hasShown) {
            Show(m_opening);
            // Where each key changes the value, the old text still has to become it again.
            if (m_lives && !(m_label->objFlags & kUpdatesAtOnce)) SetTextHasChanged(m_label, m_wasChanged);
        }
        if (key.character == '\t') {
            m_tab = key;
            return Close(key);
        }
        const bool isNoItem = !key.item && !m_opening.empty();  // without a text, Return chooses the first item
        // Closing without an item makes DoSelLabelMenu accept the text as it stands. Otherwise
        // Return goes on to the list, for the highlighted item.
        if (isReturn && (m_hasTyped || isNoItem)) return Close(key);
        if (MovesHighlight(key)) m_hasTyped = false;
        if (!isTyped || !TakesTyping()) return false;
        m_hasTyped = true;
        // The whole text is selected when editing starts, so the first typed character replaces
        // it.
        if (!LabelIsEdited(m_label)) SelectTextRange(m_label, 0, INT_MAX);
        if (m_lives) GiveToPanel(key, m_label->heap);
        // The panel's handling of the key may have deleted the label, and then there is nothing
        // left to choose for.
        if (!m_lives) return Close(key);
        const std::string_view text = TextOf(m_label->GetText());
        const std::string_view typed = m_hasSeveral ? text.substr(StartOfLastName(text)) : text;
        const int32_t match = FindTextItemByPrefix(m_items, typed, 0, kTakesFirstMatch).index;
        match < 0 ? void(UnhiliteItem()) : HiliteItem(match + 1, int32_t(key.item));
        // Keeps the event's item in step with the highlight. Without a match, or after the text
        // was emptied, it becomes 0.
        key.item = match + 1;
        return true;
    }
    static bool Close(MenuEvent& key) {
        key.item = kCancelMenu;
        return true;
    }
    // Must stay above m_wasChanged, whose initializer reads through it: members are initialized in
    // the order of their declaration.
    Label* const m_label;
    const ObjWatcher m_lives;
    const std::vector<TextItem>& m_items;
    const bool m_hasSeveral;
    const std::string m_opening;  // the text before the list was opened
    const bool m_wasChanged = m_label->objFlags & kTextHasChanged;
    bool m_hasTyped = false;  // since the highlight was moved by a key: Return takes the text
    bool m_hasShown = false, m_isCancelled = false;
    MenuEvent m_tab = {};
};
}  // namespace

int32_t DoSelLabelMenu(Label* label, const std::vector<TextItem>& items, int32_t current, bool hasSeveral) {
    if (items.empty()) return -1;
    auto* const menu = new TypingMenu(label, items, hasSeveral);
    MenuSetFont(menu, TGetFont(label->textRec));
    for (size_t i = 0; i < items.size(); i++) {
        uint8_t name[256];
        NameOfMenuItem(items[i].name, name);
        BaseMenuItem* item = nullptr;
        if (NewListMenuItem(&item, name, 0, nullptr, nullptr, 0, 0, int32_t(i) == current) ||
            MenuInsertItem(menu, item, kLastMenuItem)) {
            // A list that can't be built completely isn't opened. No notification has been raised
            // yet, so there is nothing else to undo.
            DisposeMenu(menu);
            return -1;
        }
        if (items[i].isDisabled) MenuDisableItem(menu, int32_t(i) + 1);
    }
    const ObjWatcher lives(label);
    menu->isWanted = [&] { return lives && ObjOnShownTabPages(label); };
    ObjectHeap* const heap = label->heap;
    const BasicObject* const control = label->owner ? label->owner : label;
    RaiseControlNotifyEvent(heap, control, kControlNotification1);
    int32_t menuID = 0, chosen = 0;
    {
        BasicObject* const owner = ObjIsKindOf(label->owner, kGrouperClass) ? label->owner : label;
        const Part* const frame = owner == label ? label : FindPart(owner, kMainPart);
        const Rect place = frame ? frame->bounds : label->bounds;
        MenuSetMinWidth(menu, RectWidth(&place));
        const bool showsPress = owner != label && !(label->objFlags & kNoTextEdit);
        // The part may vanish while the menu is open, and showArrow runs again afterwards, so it
        // asks for the object each time.
        const KeptObject arrow(showsPress ? FindPart(owner, kDropDownPart) : nullptr);
        const auto showArrow = [&arrow](bool isPressed) {
            BasicObject* const its = arrow.Get();
            if (!its) return;
            LookTracked(isPressed ? its : nullptr);
            oUpdate(its, 0);
        };
        showArrow(true);
        const ObjCoordSystemScope port(label);
        menu->textPlace = WRectFromPort(gCurWind, &label->bounds);
        Point corner = {menu->textPlace.top, menu->textPlace.left};
        WLocalToGlobal(gCurWind, &corner);
        // Shifts the rectangle from the window to the screen by the distance its corner has moved:
        // with a left edge of 40 in the window and 340 on the screen, by 300.
        DOffsetRect(&menu->textPlace, corner.h - menu->textPlace.left, corner.v - menu->textPlace.top);
        MenuPopUpInRect(menu, &place, &menuID, &chosen, kMenuBelow, current + 1, true);
        showArrow(false);
    }
    const bool isText = chosen > 0 && !items[size_t(chosen) - 1].command;
    // Also true when a command was chosen: the edit is then finished below, before the caller gets
    // the index. Only Escape or a chosen text leaves it open.
    const bool isTyped = !isText && !menu->KeepsEditing();
    // A copy, since the menu that holds the key is disposed of next.
    const MenuEvent tab = menu->Tab();
    DisposeMenu(menu);
    if (!menuID && !chosen && lives) RaiseControlNotifyEvent(heap, control, kControlNotification2);
    // The chosen item takes the place of whatever was typed to find it, so that no longer counts
    // as a change.
    if (isText && lives) SetTextHasChanged(label, false);
    if (tab.character && lives)
        GiveToPanel(tab, heap);
    else if (isTyped && lives && LabelIsEdited(label))
        FinishKeyFocusEdit(heap);
    return chosen - 1;
}
void SelectChosenText(Label* label, int32_t start, int32_t end) {
    // The completion is forgotten even if the label isn't being edited, because its remembered
    // capitals belong to the earlier text.
    ForgetCompletedText();
    if (!label->textRec || !LabelIsEdited(label)) return;
    const ObjCoordSystemScope port(label);
    TSetSelection(label->textRec, start, end);
    oUpdate(label, 0);
}

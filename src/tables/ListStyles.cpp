/*
 * Carries out what a mouse press, a sweep with the button held and a key do to the selection in
 * every style but the usual one. A press goes to one of the Press methods, which changes the
 * selection and leaves in *sweep what SweepOver is to do with the rows passed afterwards;
 * SweepOver may itself change that mode on the way. The TakeKey methods start from the focus or
 * from the selected rows, and collect typed characters in gTyped, which all list boxes share.
 * Changes to the selection end in Select, SelectRange or Toggle, which drop rows that can't be
 * selected and may refuse an empty selection.
 */
#include "tables/ListStyles.h"

#include <strings.h>

#include <algorithm>
#include <utility>

#include "heapobjs/Actions.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "tables/Listbox.h"
#include "windows/Input.h"

TypedBeginning& gTyped = *new TypedBeginning;

// Answers which of the application's words the setting has; otherwise when it has none of them.
static size_t ReadChoice(const char* setting, int32_t firstWord, size_t otherwise) {
    // The words are compared in the application's own language, without regard to case, and the
    // answer is 0 to 2 or the caller's default.
    constexpr int32_t kWords = 11130;
    constexpr size_t kCount = 3;
    std::string word;
    if (CfgGetDefault(FourCC("NStr"), setting, &word)) return otherwise;
    for (size_t i = 0; i < kCount; i++)
        if (!strcasecmp(word.c_str(), GetAppIndString(kWords, firstWord + int32_t(i)).c_str())) return i;
    return otherwise;
}
static ListStyle ReadListStyle() {
    using enum ListStyle;
    static constexpr ListStyle kStyles[3][4] = {
        {kPlain, kPlain, kPlain, kPlain},
        {kPlain, kExtending, kUsual, kUsual},
        {kPlain, kExtending, kWithoutFocus, kUsual},
    };
    // The first setting picks the line, the second the column. The fourth column is reached only
    // by the default 3, so without either setting this reads kStyles[1][3], which is kUsual.
    return kStyles[ReadChoice("listSelection", 1, 1)][ReadChoice("listSelectionKeys", 4, 3)];
}
ListStyle& TheListStyle() {
    // Read once; later changes of the settings have no effect, but a caller can assign to the
    // reference.
    static ListStyle style = ReadListStyle();
    return style;
}

bool TypedBeginning::IsGoingOn() const {
    constexpr uint32_t kKeptMs = 1000;
    // The unsigned difference stays right when the millisecond counter wraps: from 0xFFFFFF00 to
    // 0x100 are 512 ms.
    return !m_text.empty() && m_nowMs - m_lastMs <= kKeptMs;
}
bool TypedBeginning::Add(uint32_t character) {
    constexpr size_t kLongest = 255;
    // What is out of date is cleared before the character is judged, so even a refused one ends
    // the old text. Call SetTime first, as both the test and m_lastMs go by m_nowMs.
    if (!IsGoingOn()) End();
    // A space can't begin the text, because the callers give it another meaning there. The length
    // is tested before adding, so a character of four bytes can still bring the text to 258.
    if (character < ' ' || m_text.size() >= kLongest || (character == ' ' && m_text.empty())) return false;
    for (uint32_t rest = character; rest; rest >>= 8) m_text += char(rest);
    m_lastMs = m_nowMs;
    return true;
}

// The mouse.

uint32_t BaseListbox::SelectFromLast(int32_t row, Sweep* sweep) {
    const uint32_t reply = SelectRange(RangeStart(), row, false);
    // The mode is set only after success, so after a failure or in an empty list *sweep keeps what
    // the caller had put there.
    if (ItemCount() && !(reply & kReplyFailed)) *sweep = Sweep::kFromTheLast;
    return reply;
}

uint32_t BaseListbox::PressPlain(int32_t row, bool extends, Sweep* sweep) {
    focusRow = -1;
    *sweep = Sweep::kSelects;
    if (row < ItemCount() && IsSelectable(row)) {
        // Where only one item can be selected, extending matters only for the selected item, and
        // only if the selection may be empty: then the item is toggled off. Else it is a plain
        // selection.
        if (!extends || (!SelectsSeveral() && !(MayBeEmpty() && IsSelected(row)))) return Select({row});
        const bool removes = IsSelected(row);
        *sweep = removes ? Sweep::kRemoves : Sweep::kAdds;
        return Toggle(row);
    }
    if (!extends) return MayBeEmpty() ? Select({}) : 0;
    // The press hit nothing that can be selected, so the first selectable row that the mouse
    // reaches decides between adding and removing.
    if (SelectsSeveral()) *sweep = Sweep::kLikeTheFirst;
    return 0;
}

uint32_t BaseListbox::PressExtending(int32_t row, bool extends, bool toggles, Sweep* sweep) {
    // The row may lie below the last item; nearest is then the last one, or -1 in an empty list.
    const int32_t count = ItemCount(), nearest = std::min(row, count - 1);
    focusRow = -1;
    if (SelectsSeveral() && extends && !toggles) return SelectFromLast(nearest, sweep);
    uint32_t reply = 0;
    *sweep = toggles && SelectsSeveral() ? Sweep::kLikeTheFirst : Sweep::kSelects;
    if (row < count && IsSelectable(row)) {
        // With single selection, toggling can only take the selected item away, and only if none
        // may remain. On another item it falls through to Select.
        const bool removes = toggles && IsSelected(row) && (SelectsSeveral() || MayBeEmpty());
        if (toggles && (SelectsSeveral() || removes)) {
            *sweep = removes ? Sweep::kRemoves : Sweep::kAdds;
            reply = Toggle(row);
        } else {
            reply = Select({row});
        }
    } else if (!extends && !toggles) {
        // A press beside the selectable items clears the selection if that is allowed. Otherwise a
        // press below the list takes the last item, and one on a disabled item changes nothing.
        if (MayBeEmpty())
            reply = Select({});
        else if (row >= count && count)
            reply = Select({nearest});
    }
    if (reply & kReplyFailed) *sweep = Sweep::kNothing;
    // A press that extends leaves lastSelRow as it was.
    if (!extends) lastSelRow = nearest;
    return reply;
}

uint32_t BaseListbox::PressWithoutFocus(int32_t row, bool extends, bool toggles, Sweep* sweep) {
    if (row >= ItemCount()) return !extends && !toggles && MayBeEmpty() ? Select({}) : 0;
    if (!SelectsSeveral()) {
        if (toggles && MayBeEmpty()) return Toggle(row);
        *sweep = Sweep::kSelects;
        return Select({row});
    }
    if (toggles && !extends) return Toggle(row);
    const std::vector<int32_t> selected = SelectedRows();
    if (extends && !toggles && !selected.empty()) {
        *sweep = Sweep::kFromThePress;
        // The range starts at the first selected row, or at the last if the first one is pressed.
        // With 3 to 5 selected, pressing 8 gives 3 to 8, pressing 1 gives 1 to 3, and pressing 3
        // keeps 3 to 5.
        return SelectRange(row == selected.front() ? selected.back() : selected.front(), row, false);
    }
    // A press on a selected row keeps all the others selected too.
    return IsSelected(row) ? 0 : Select({row});
}

uint32_t BaseListbox::SweepOver(int32_t row, int32_t from, Sweep* sweep) {
    if (*sweep == Sweep::kFromTheLast) return SelectRange(RangeStart(), row, false);
    if (*sweep == Sweep::kFromThePress) return SelectRange(from, row, false);
    if (!IsSelectable(row)) return 0;
    const bool isSelected = IsSelected(row);
    switch (*sweep) {
        case Sweep::kSelects:
            // exchange stores the new focus and returns the old, so the list is redrawn only when
            // the focus has moved.
            if (TheListStyle() == ListStyle::kUsual && std::exchange(focusRow, row) != row) oUpdate(this, 0);
            return Select({row});
        case Sweep::kAdds:
            return isSelected ? 0 : Toggle(row);
        case Sweep::kRemoves:
            // The last selected row can't be removed where the selection may not be empty: Toggle
            // then changes nothing, and from the next row on the selection follows the mouse.
            if (isSelected && !MayBeEmpty() && SelectedRows().size() == 1) *sweep = Sweep::kSelects;
            return isSelected ? Toggle(row) : 0;
        // This call settles the direction only and leaves the row as it is. Rows that can't be
        // selected returned above, so they don't decide it.
        case Sweep::kLikeTheFirst:
            *sweep = isSelected ? Sweep::kRemoves : Sweep::kAdds;
            return 0;
        default:
            return 0;
    }
}

// Keys.

// Finds the first text in the alphabet from what was typed on; when there is none, the last text of all. -1: nothing
// can be selected.
int32_t BaseListbox::FindClosestText(const std::string& typed) const {
    int32_t closest = -1, last = -1;
    const auto isBefore = [anyCase = listboxFlags & kAnyCase](const std::string& a, const std::string& b) {
        return anyCase ? strcasecmp(a.c_str(), b.c_str()) < 0 : a < b;
    };
    for (int32_t row = 0; row < ItemCount(); row++) {
        const std::string* const text = ItemText(row);
        if (!text || !IsSelectable(row)) continue;
        if (last < 0 || isBefore(*ItemText(last), *text)) last = row;
        // Of equal texts the upper row wins, as only a strictly smaller one replaces it. With
        // "apple", "pear" and "plum", typing "pi" finds "plum", and "z" finds it too, as the last
        // text.
        if (!isBefore(*text, typed) && (closest < 0 || isBefore(*text, *ItemText(closest)))) closest = row;
    }
    return closest < 0 ? last : closest;
}

uint32_t BaseListbox::GoTo(int32_t row) {
    if (row < 0) return 0;
    ScrollToCell({row, 0}, true);
    if (!SelectsSeveral()) return Select({row});
    // With several selectable items only the focus moves; the selection waits for the space key.
    // FillCell draws the frame only with kShowsFocus set.
    focusRow = row;
    listboxFlags |= kShowsFocus;
    oUpdate(this, 0);
    return kReplyRedrawn;
}

uint32_t BaseListbox::TakeKeyPlain(const InputEvent& key) {
    // last is the greatest first row that still fills the view: 12 for 20 items with 8 in view.
    const int32_t count = ItemCount(), inView = CountWholeInView(true), last = std::max(count - inView, 0);
    if (key.modifiers & kControlModifier || !count) return 0;
    const int32_t focus = FocusRow(), now = focus < count ? focus : -1;
    const auto nearest = [&](int32_t step) {
        // Without a focus any arrow begins at row 0. Otherwise rows that can't be selected are
        // skipped, and the focus stays if none is left in that direction.
        if (now < 0) return 0;
        int32_t row = now + step;
        while (row >= 0 && row < count && !IsSelectable(row)) row += step;
        return row >= 0 && row < count ? row : now;
    };
    const auto scrollTo = [&](int32_t top) {
        SetFirstInView(true, std::clamp(top, 0, last));
        oUpdate(this, 0);
        return uint32_t{kReplyRedrawn};
    };
    switch (key.virtualKey) {
        case vkEnter:
        case vkFinish:
            if (focusRow >= 0) oUpdate(this, 0);
            focusRow = -1;
            gTyped.End();
            return 0;
        case vkUp:
            return GoTo(nearest(-1));
        case vkDown:
            return GoTo(nearest(1));
        case vkLeft:
        case vkRight:
            // The text still counts here after its second has passed, because only Add looks at
            // the time.
            if (gTyped.Text().empty()) return 0;
            return GoTo(FindNextMatch(now, key.virtualKey == vkRight, gTyped.Text(), !(listboxFlags & kAnyCase)));
        case vkHome:
            return scrollTo(0);
        case vkEnd:
            return scrollTo(last);
        case vkPageUp:
            // One row of the old view stays visible: with 8 in view the list moves by 7, and
            // always by at least 1.
            return scrollTo(indexPosRow - std::max(inView - 1, 1));
        case vkPageDown:
            return scrollTo(indexPosRow + std::max(inView - 1, 1));
        case vkReturn:
            ChooseByReturn(now);
            return 0;
        case vkAscii:
        case vk2ByteChar:
        case vk4ByteChar:
            if (key.character == '\r' || key.character == '\n') {
                ChooseByReturn(now);
                return 0;
            }
            // While a text is being typed a space belongs to it. Otherwise it toggles the focused
            // row, or with single selection clears the selection if that is allowed.
            if (key.character == ' ' && !gTyped.IsGoingOn()) {
                if (now < 0) return 0;
                if (!SelectsSeveral()) return MayBeEmpty() ? Select({}) : 0;
                lastSelRow = now;
                return Toggle(now);
            }
            return gTyped.Add(key.character) ? GoTo(FindClosestText(gTyped.Text())) : 0;
        default:
            return 0;
    }
}

uint32_t BaseListbox::TakeKeyWithoutFocus(const InputEvent& key) {
    const int32_t count = ItemCount();
    const bool extends = key.modifiers & kShiftModifier;
    if (key.virtualKey == vkAscii || key.virtualKey == vk2ByteChar || key.virtualKey == vk4ByteChar) {
        if (!count) return 0;
        // Select cuts this down to one row where only one can be selected.
        if (IsSelectAll(key)) return SelectRange(0, count - 1, false);
        if (key.modifiers & kMenuModifier || !gTyped.Add(key.character)) return 0;
        const int32_t row = FindClosestText(gTyped.Text());
        if (row >= 0) ScrollToCell({row, 0}, true);
        return row < 0 ? 0 : Select({row});
    }
    const std::vector<int32_t> selected = SelectedRows();
    const bool isUp = key.virtualKey == vkUp || key.virtualKey == vkPageUp || key.virtualKey == vkHome;
    if (selected.empty()) return 0;
    // Where several items can be selected but never none, these keys do nothing, and neither do
    // they with Control.
    if (SelectsSeveral() && (!MayBeEmpty() || key.modifiers & kControlModifier)) return 0;
    int32_t row = isUp ? selected.front() : selected.back();
    if (!Navigate(key.virtualKey, &row)) {
        gTyped.End();
        return 0;
    }
    ScrollToCell({row, 0}, true);
    // The range reaches from the new row to the far end of the old selection and fills its gaps.
    // With 3 and 5 selected, a step down to 6 gives 3 to 6.
    if (SelectsSeveral() && extends) return SelectRange(row, isUp ? selected.back() : selected.front(), false);
    return Select({row});
}

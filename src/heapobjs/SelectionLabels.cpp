#include "heapobjs/SelectionLabels.h"

#include <algorithm>
#include <cctype>

#include "QXManager/TextRecord.h"
#include "editor/osupport.h"
#include "execsupp/TextResults.h"
#include "heapobjs/LabelEditing.h"
#include "menus/Menus.h"
#include "mgcore/Strings.h"
#include "panel/CoordSystems.h"

static int32_t CommonPrefixLength(std::string_view a, std::string_view b, bool matchesCase) {
    const size_t shorter = std::min(a.size(), b.size());
    size_t at = 0;
    while (at < shorter) {
        const size_t length = MBCharLength(a.data() + at, a.size() - at);
        if (at + length > shorter) break;
        const bool isSame = length > 1 || matchesCase ? a.substr(at, length) == b.substr(at, length)
                                                      : std::tolower(uint8_t(a[at])) == std::tolower(uint8_t(b[at]));
        if (!isSame) break;
        at += length;
    }
    return int32_t(at);
}

ItemMatch FindTextItemByPrefix(const std::vector<TextItem>& items, std::string_view text, int32_t start,
                               uint32_t options) {
    ItemMatch best;
    const auto count = int32_t(items.size());
    if (text.empty()) return best;
    const bool takesFirst = options & kTakesFirstMatch;
    const int32_t first = !takesFirst && start >= 0 && start < count ? start : 0;
    for (int32_t i = 0; i < count; i++) {
        const int32_t index = (first + i) % count;
        const TextItem& item = items[size_t(index)];
        if (!item.IsChoice()) continue;
        const int32_t length = CommonPrefixLength(item.name, text, options & kMatchesCase);
        if (takesFirst && length == int32_t(text.size())) return {index, length};
        const bool isShorter = best.index >= 0 && item.name.size() < items[size_t(best.index)].name.size();
        if (length > best.length || (length && length == best.length && isShorter)) best = {index, length};
    }
    return best;
}
int32_t FindTextItem(const std::vector<TextItem>& items, std::string_view text, int32_t start, uint32_t options) {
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

void CompleteSelLabel(Label* label, const std::vector<TextItem>& items, int32_t current, uint32_t options) {
    const std::string text(TextOf(label->GetText()));
    int32_t start, end;
    if (TGetSelection(label->textRec, &start, &end) || end != int32_t(text.size())) return;
    const ItemMatch match = FindTextItemByPrefix(items, text, current, options);
    const bool allAgree = match.index >= 0 && match.length == end;
    if (!allAgree && (options & kTakesOtherTexts || text.empty())) return;
    if (!allAgree) WBeep();
    if (match.index < 0) return;
    const std::string& name = items[size_t(match.index)].name;
    const ObjCoordSystemScope port(label);
    TSetText(label->textRec, reinterpret_cast<const uint8_t*>(name.data()), int32_t(name.size()));
    TSetSelection(label->textRec, match.length, int32_t(name.size()));
    oUpdate(label, 0);
}

// Each in one line, and nothing in it is a sign for menus.
static void NameOfMenuItem(const std::string& name, PStr out) {
    constexpr size_t kLongest = 253;
    std::string line = name == "-" ? "-" : "__";
    for (size_t i = 0; name != "-" && i < name.size() && line.size() < kLongest; i++) {
        if (name[i] == '\r' && i + 1 < name.size() && name[i + 1] == '\n') continue;
        line += name[i] == '\t' || name[i] == '\r' || name[i] == '\n' ? ' ' : name[i];
    }
    out[0] = uint8_t(line.size());
    std::copy(line.begin(), line.end(), out + 1);
}
int32_t DoSelLabelMenu(Label* label, const std::vector<TextItem>& items, int32_t current) {
    BaseMenu* menu = nullptr;
    if (items.empty() || NewListMenu(&menu, nullptr, 1)) return -1;
    MenuSetFont(menu, TGetFont(label->textRec));
    for (size_t i = 0; i < items.size(); i++) {
        uint8_t name[256];
        NameOfMenuItem(items[i].name, name);
        BaseMenuItem* item = nullptr;
        if (NewListMenuItem(&item, name, 0, nullptr, nullptr, 0, 0, int32_t(i) == current) ||
            MenuInsertItem(menu, item, kLastMenuItem)) {
            DisposeMenu(menu);
            return -1;
        }
        if (items[i].isDisabled) MenuDisableItem(menu, int32_t(i) + 1);
    }
    int32_t menuID = 0, chosen = 0;
    {
        BasicObject* const owner = ObjIsKindOf(label->owner, kGrouperClass) ? label->owner : label;
        const Part* const frame = owner == label ? label : FindPart(owner, kMainPart);
        const Rect place = frame ? frame->bounds : label->bounds;
        MenuSetMinWidth(menu, RectWidth(&place));
        const ObjCoordSystemScope port(label);
        MenuPopUpInRect(menu, &place, &menuID, &chosen, kMenuBelow, current + 1, true);
    }
    DisposeMenu(menu);
    return chosen - 1;
}

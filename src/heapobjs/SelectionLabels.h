// Texts that offer a list to choose from: those of combo boxes and of the names of instruments. What the user types is
// completed from the list; the list opens as a menu. For the UI thread.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "heapobjs/Label.h"

struct TextItem {
    std::string name;  // "-" is a separator
    bool isDisabled = false;
    int32_t command = 0;  // of its owner's own, which it carries out; 0: the item is a text
    bool IsChoice() const { return !isDisabled && name != "-"; }
};

enum ItemOptions : uint32_t {  // saved in panels
    kMatchesCase = 0x8,
    kTakesOtherTexts = 0x10,    // than those of the list
    kTakesFirstMatch = 0x8000,  // from the top, rather than from the current item on
};

struct ItemMatch {
    int32_t index = -1;  // none
    int32_t length = 0;  // how many bytes of the text it begins with
};
// The item that has most of the text's beginning; of several the shortest.
ItemMatch FindTextItemByPrefix(const std::vector<TextItem>& items, std::string_view text, int32_t start,
                               uint32_t options);
int32_t FindTextItem(const std::vector<TextItem>& items, std::string_view text, int32_t start, uint32_t options);

// After a key: what the user may go on to type is put behind the caret, selected. A text that isn't allowed becomes the
// nearest item. from: where that text begins, behind what isn't completed any more.
void CompleteSelLabel(Label* label, const std::vector<TextItem>& items, int32_t current, uint32_t options,
                      size_t from = 0);

// Opens the list at the label's owner; the chosen item, or -1. The label may have gone by then.
int32_t DoSelLabelMenu(Label* label, const std::vector<TextItem>& items, int32_t current);

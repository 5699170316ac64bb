// Texts with a list to choose from: those of combo boxes, and of instrument names. Typed text is completed from the
// list, which opens as a menu. For the UI thread.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "heapobjs/Label.h"

struct TextItem {
    std::string name;  // "-" is a separator
    bool isDisabled = false;
    int32_t command = 0;  // a command of the label's owner; 0: the item is a text
    bool IsChoice() const { return !isDisabled && name != "-"; }
};

enum ItemOptions : uint32_t {  // saved in panels
    kMatchesCase = 0x8,
    kTakesOtherTexts = 0x10,    // allows texts that aren't in the list
    kTakesFirstMatch = 0x8000,  // searches from the top, rather than from the current item on
};

struct ItemMatch {
    int32_t index = -1;  // -1: no item
    int32_t length = 0;  // the number of bytes that text and item have in common
};
// Finds the item with the longest common beginning; of several, the shortest.
ItemMatch FindTextItemByPrefix(const std::vector<TextItem>& items, std::string_view text, int32_t start,
                               uint32_t options);
int32_t FindTextItem(const std::vector<TextItem>& items, std::string_view text, int32_t start, uint32_t options);

// Completes the text after a key: adds the rest of the matching item behind the caret, and selects it. A text that
// isn't allowed becomes the nearest item. from: where the text to complete begins.
void CompleteSelLabel(Label* label, const std::vector<TextItem>& items, int32_t current, uint32_t options,
                      size_t from = 0);
void ForgetCompletedText();  // call it when the user has left the text

// Where the last of several names begins, which commas and colons separate; the end of the text when none has begun.
size_t StartOfLastName(std::string_view text);

// Opens the list at the label's owner. Answers the chosen item, or -1. The label may be deleted meanwhile. hasSeveral:
// the text may be a list of names.
int32_t DoSelLabelMenu(Label* label, const std::vector<TextItem>& items, int32_t current, bool hasSeveral = false);
// When the user is typing there, what he types next replaces the selected part of the chosen text, or goes behind it.
void SelectChosenText(Label* label, int32_t start, int32_t end);

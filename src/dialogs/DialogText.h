// The texts in the application's resource file that describe dialogs: a line for the dialog, and one for each object in
// it.
//
//     dialog 9900 "Options"              # its number and its title
//     list 10 10 300 200                 # kind, left, top, width, height
//     button 150 220 80 24 "OK"
//     label 10 222 60 16 "More" hidden   # a label is no item, the others are numbered as they come
//
// At the end of a line, words tell how the object follows the size of the dialog: "wide" and "high" let it grow,
// "right" and "low" keep its distance from those edges. The user can resize a dialog that has any such word.
// Texts have no quotation marks in them; # begins a comment outside a text.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "qxrt/Rectangles.h"

enum class DialogItemKind {
    kLabel,
    kFrame,
    kButton,
    kCheckBox,
    kRadioButton,
    kString,
    kText,
    kPassword,
    kNumber,
    kColor,
    kPath,
    kRing,
    kList,
    kSeveralList,
    kUser  // drawn and operated by the dialog's procedure
};
struct DialogItemText {
    DialogItemKind kind;
    Rect place;
    std::string text;  // the text of a button, or the first value of a string
    bool isHidden;
    uint32_t follows;  // bits of HowItemFollows
};
enum HowItemFollows : uint32_t { kGrowsWide = 0x1, kGrowsHigh = 0x2, kStaysRight = 0x4, kStaysLow = 0x8 };
struct DialogText {
    int32_t id = 0;
    std::string title;
    std::vector<DialogItemText> items;
    bool IsResizable() const;
};
bool ParseDialog(std::string_view text, DialogText* dialog, int32_t* badLine = nullptr);

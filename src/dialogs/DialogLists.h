// Lists in dialogs that get all their rows at once. For the UI thread.
#pragma once
#include <string>
#include <vector>

class ObjectHeap;

struct DialogRow {
    std::string text;
    int32_t symbol = 0;
    bool isDisabled = false;
};
// Replaces all rows; afterwards none is selected.
void SetDialogRows(ObjectHeap* dialog, int32_t item, const std::vector<DialogRow>& rows);
void ScrollDialogList(ObjectHeap* dialog, int32_t item, int32_t rows);
void SetDialogListIsSingle(ObjectHeap* dialog, int32_t item, bool single);  // whether the user can select only one row

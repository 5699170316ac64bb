// The saved text of a label, with its frame, and the fonts and colours of its parts.
#pragma once
#include <vector>

#include "QXManager/Rectangles.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "saveload/SaveLoadErr.h"

class HeapLoad;
class RFReader;
struct TextRecord;

struct SavedText {
    struct Run {
        int32_t start = 0;
        int32_t font = 0;  // its number in the VI's file
        uint32_t color = 0;
    };
    int32_t flags = 0;  // TextFlags
    int32_t mode = 0;
    AutoDSHandle<LStrHandle> text;
    Rect view = {};
    uint32_t background = 0;
    std::vector<Run> runs;  // each one ends where the next begins
    Run current;
    RFReader* resources = nullptr;  // the file that lists the fonts; borrowed
};

SaveLoadErr ReadSavedText(HeapLoad& load, SavedText* out);
TextRecord* MakeTextRecord(const SavedText& saved);  // null when memory runs out
// Reads a label's field, which has such a text, or the id of a text in the file. *text is null before, and stays null
// when no fonts are loaded.
SaveLoadErr LoadTextField(HeapLoad& load, TextRecord** text);

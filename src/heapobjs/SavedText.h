// The text of a label as it is saved: with its frame, and the fonts and colours of its parts.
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
        int32_t font = 0;  // by its number in the VI's file
        uint32_t color = 0;
    };
    int32_t flags = 0;  // TextFlags
    int32_t mode = 0;
    AutoDSHandle<LStrHandle> text;
    Rect view = {};
    uint32_t background = 0;
    std::vector<Run> runs;  // each up to the next
    Run current;
    RFReader* resources = nullptr;  // of the file, which lists the fonts; borrowed
};

SaveLoadErr ReadSavedText(HeapLoad& load, SavedText* out);
TextRecord* MakeTextRecord(const SavedText& saved);  // null when there is no memory
// The field of a label, which is such a text or the id of a text in its file. *text is null, and stays so without
// fonts.
SaveLoadErr LoadTextField(HeapLoad& load, TextRecord** text);

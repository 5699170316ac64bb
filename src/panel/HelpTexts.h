// The texts about a control in the help window. For the UI thread.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "heapobjs/Actions.h"

struct TextRecord;

// Finds the object whose help is shown for a step of the path to the mouse: for the tab of a page, that page.
BasicObject* DescribedAt(DoitStep step, Point inWindow);

// Makes the text for a control: its keys, and its description or a substitute.
MgErr DDOHelpMethAllocDesc(BasicObject* control, std::string* text);
// Splits a text after its empty lines. Each paragraph includes its empty line, but not the last line end.
std::vector<std::string> HelpParagraphs(std::string_view text);
// Makes a text record for each paragraph, one below the other, beginning a little below the rectangle, which then
// includes them. The caller frees the records. Lines that the author has broken himself are wrapped only at mostWidth.
std::vector<TextRecord*> LayoutHelpParagraphs(std::string_view text, int32_t width, int32_t mostWidth, Rect* all);

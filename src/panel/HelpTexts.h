// What the help window says of a control. For the UI thread.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "heapobjs/Actions.h"

struct TextRecord;

// Whose texts count for a step of the way to the mouse: on a tab those of its page.
BasicObject* DescribedAt(DoitStep step, Point inWindow);

// Its description, or what stands for one, with its keys in front.
MgErr DDOHelpMethAllocDesc(BasicObject* control, std::string* text);
// They end with an empty line, which is theirs, or with the text. Without their last line end.
std::vector<std::string> HelpParagraphs(std::string_view text);
// As text records, one below the other, from a little below the rectangle on, which then includes them. The caller's.
// Lines that the author has broken himself aren't wrapped.
std::vector<TextRecord*> LayoutHelpParagraphs(std::string_view text, int32_t width, Rect* all);

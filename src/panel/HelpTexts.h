// What the help window says of a control. For the UI thread.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/MgTypes.h"

class BasicObject;

// Its description, or what stands for one, with its keys in front.
MgErr DDOHelpMethAllocDesc(BasicObject* control, std::string* text);
// They end with an empty line, which is theirs, or with the text. Without their last line end.
std::vector<std::string> HelpParagraphs(std::string_view text);

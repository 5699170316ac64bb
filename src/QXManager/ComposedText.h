// What an input method has made of the last keys shows at the caret until it is finished, over the text that gets it
// then.
#pragma once
#include <string_view>

#include "qxrt/Windows.h"

void ShowComposedText(WindHandle window, std::string_view text);  // an empty one: no longer

// A dialog that asks for one name: its first item is the text, the second one accepts it. For the UI thread.
#pragma once
#include <string>

// *name: what the text begins with, and the answer. False: the user gave up, or nobody can be asked.
bool AskForName(uint32_t dialog, int32_t cancelItem, std::string* name);

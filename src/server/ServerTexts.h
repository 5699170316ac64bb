// Texts that explain errors to programs.
#pragma once
#include <initializer_list>
#include <string>
#include <string_view>

#include "mgcore/Path.h"

class VirtualInstrument;

enum ServerText : int32_t {  // indices of the application's texts
    kTextPathNotOpened = 3,
    kTextNoPanel = 4,
    kTextNoFile = 6,
    kTextNameNotOpened = 7,
    kTextNotInMemory = 10,
    kTextOtherPattern = 11,
    kTextAborted = 13,
    kTextNewerFile = 14,
    kTextNameIsTaken = 15,
    kTextIsInUse = 16,
};
// Adds a text as a paragraph of its own. what: the name or path of its subject, and other parts for which the text has
// places.
void AddServerText(std::string* text, ServerText which, std::initializer_list<std::string_view> what);
std::string TextOfPath(Path path);
std::string PlaceOfVI(const VirtualInstrument& vi);  // the path of the VI; its name when it has no path

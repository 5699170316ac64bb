// What programs are told besides an error's number.
#pragma once
#include <initializer_list>
#include <string>
#include <string_view>

#include "mgcore/Path.h"

class VirtualInstrument;

enum ServerText : int32_t {  // of the application's texts
    kTextPathNotOpened = 3,
    kTextNoPanel = 4,
    kTextNoFile = 6,
    kTextNameNotOpened = 7,
    kTextNotInMemory = 10,
    kTextOtherPattern = 11,
    kTextAborted = 13,
    kTextNewerFile = 14,
};
// In a paragraph of its own. what: the name or the path that it is about, and what else the text has places for.
void AddServerText(std::string* text, ServerText which, std::initializer_list<std::string_view> what);
std::string TextOfPath(Path path);
std::string PlaceOfVI(const VirtualInstrument& vi);  // its path; the name of one without

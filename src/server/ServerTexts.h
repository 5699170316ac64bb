// What programs are told besides an error's number.
#pragma once
#include <string>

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
};
// In a paragraph of its own. what: the name or the path that it is about.
void AddServerText(std::string* text, ServerText which, const std::string& what);
std::string TextOfPath(Path path);
std::string PlaceOfVI(const VirtualInstrument& vi);  // its path; the name of one without

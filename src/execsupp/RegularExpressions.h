// What users look for, as regular expressions; what programs do with those stands in the public header.
#pragma once
#include "qxrt/Strings.h"

// Finds the text as it is, or only where it stands as whole words. Both handles are the caller's.
MgErr BuildRegExp(LStrHandle expression, LStrHandle text, bool wholeWords);

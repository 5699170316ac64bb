// Regular expressions for what users look for; the functions for programs are in the public header.
#pragma once
#include "qxrt/Strings.h"

// Makes an expression that finds the text as it is, or only where it stands as whole words. The caller owns both
// handles.
MgErr BuildRegExp(LStrHandle expression, LStrHandle text, bool wholeWords);

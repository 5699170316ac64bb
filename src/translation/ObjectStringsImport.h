// Puts the texts of a translators' file into the objects of a panel. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"
#include "mgcore/PathRef.h"
#include "translation/VIStringsReader.h"

// content has an element for each object of the panel that gets texts. Answers whether anything has changed. Throws
// StringsFailure; earlier changes stay.
bool ImportPanelStrings(ObjectHeap* panel, const StringsElement& content);
PathRef ReadStringsPath(const StringsElement& path);  // a PATH element

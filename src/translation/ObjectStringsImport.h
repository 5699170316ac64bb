// Texts out of a translators' file for the objects of a panel. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"
#include "mgcore/PathRef.h"
#include "translation/VIStringsReader.h"

// content has an element for each object of the panel that it means. Throws StringsFailure: what was changed before
// stays so. Whether anything has changed.
bool ImportPanelStrings(ObjectHeap* panel, const StringsElement& content);
PathRef ReadStringsPath(const StringsElement& path);  // a PATH element

// The tag by which VIs tell that they are saved without their code.
#pragma once
#include "mgcore/MgTypes.h"

class LoadInstrumentSource;
class TagDataTable;
class VirtualInstrument;

// Without the tag the setting sourceOnlyEnvironment counts.
bool GetSourceOnlyTag(const TagDataTable* tags, bool* present);
// Loads the VI's tags. kErrTooNew: a newer version has saved them. Does nothing for a file without tags.
MgErr LoadVITagsIntoVI(VirtualInstrument& vi, LoadInstrumentSource& source);

// VIs that are saved without their code say so in a tag.
#pragma once
#include "mgcore/MgTypes.h"

class LoadInstrumentSource;
class TagDataTable;
class VirtualInstrument;

bool GetSourceOnlyTag(const TagDataTable* tags, bool* present);  // without it what sourceOnlyEnvironment says
// 122 for tags of a newer version. A VI without tags gets none.
MgErr LoadVITagsIntoVI(VirtualInstrument& vi, LoadInstrumentSource& source);

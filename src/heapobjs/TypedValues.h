// Values of the program in the fields of saved objects, by their types.
#pragma once
#include "qxrt/Time.h"
#include "saveload/LoadFormat.h"
#include "tdcore/TDImpPtr.h"

class HeapLoad;

// A single value, over one that is there: a number, a Boolean, a text or a path. kSLDamaged for values made of others.
SaveLoadErr ReadItemOfType(LoadFormat& reader, const TDImpPtr& type, void* data);
SaveLoadErr ReadTime128(LoadFormat& reader, ATime128* time);
// Arrays of such values, over what *array holds. An array without elements keeps its sizes when it has two dimensions.
SaveLoadErr Load1DArray(LoadFormat& reader, const TDImpPtr& element, UHandle* array);
SaveLoadErr Load2DArray(LoadFormat& reader, const TDImpPtr& element, UHandle* array);
// A value of any type in its flattened form, over one that is there. Without text it becomes the type's default.
SaveLoadErr LoadFlatDataInto(HeapLoad& load, const TDImpPtr& type, void* data);

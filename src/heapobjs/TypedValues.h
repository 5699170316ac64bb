// Reads typed values of the program from the fields of saved objects.
#pragma once
#include "qxrt/Time.h"
#include "saveload/LoadFormat.h"
#include "tdcore/TDImpPtr.h"

class HeapLoad;

// Reads a number, a Boolean, a text or a path into an existing value. kSLDamaged for other types.
SaveLoadErr ReadItemOfType(LoadFormat& reader, const TDImpPtr& type, void* data);
SaveLoadErr ReadTime128(LoadFormat& reader, ATime128* time);
// Read arrays of such values into *array. An empty array with two dimensions keeps its sizes.
SaveLoadErr Load1DArray(LoadFormat& reader, const TDImpPtr& element, UHandle* array);
SaveLoadErr Load2DArray(LoadFormat& reader, const TDImpPtr& element, UHandle* array);
// Reads a flattened value of any type into an existing one. Without data, the value becomes the type's default.
SaveLoadErr LoadFlatDataInto(HeapLoad& load, const TDImpPtr& type, void* data);

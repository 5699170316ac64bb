// Named values of objects in measurement files.
#pragma once
#include <string>

#include "kvrf/KvsLibrary.h"
#include "qxrt/Variant.h"
#include "tdcore/TDImpPtr.h"

uint64_t FindKVRFProperty(const char* name, uint64_t file, uint64_t object);  // its index in the buffer, or kKvsNone

// A few names stand for settings of the library, and some set others with them. Throws -2513 for a type that files
// don't hold, -2526 for what can only be read, and 124 for text with a NUL, which files cannot hold.
void SetKVRFProperty(const std::string& name, const void* value, const TDImpPtr& type, uint64_t file, uint64_t object);
void SetKVRFPropertyFromVariant(const std::string& name, const QxVariant* value, uint64_t file, uint64_t object);
// inFile: the object's id in the file, kKvsNone when it is new. Of texts with a NUL only the start is written.
void WriteAttributesAsKVRFProperties(const QxVariant* attributes, uint64_t file, uint64_t object, uint64_t inFile);

void ReadKVRFPropertyIntoVariant(QxVariant** variant, uint64_t file, uint64_t object, uint64_t index);
// Leaves out those that say how a waveform lies in the file.
void AddKVRFPropertyAsAttribute(QxVariant** variant, uint64_t file, uint64_t object, uint64_t index);

// Named values of objects in measurement files.
#pragma once
#include <string>

#include "kvrf/KvsLibrary.h"
#include "qxrt/Variant.h"
#include "tdcore/TDImpPtr.h"

// The property's index in the buffer, or kKvsNone.
uint64_t FindKVRFProperty(const char* name, uint64_t file, uint64_t object);

// Stores a property. Some names stand for settings of the library, and some change other settings, too. Throws
// kErrKvsNoPropertyType for a type that files don't have, kErrKvsReadOnly for a property that can only be read, and
// kErrNulInText for text with a NUL, which files can't hold.
void SetKVRFProperty(const std::string& name, const void* value, const TDImpPtr& type, uint64_t file, uint64_t object);
void SetKVRFPropertyFromVariant(const std::string& name, const QxVariant* value, uint64_t file, uint64_t object);
// inFile: the object's id in the file, kKvsNone when the object is new. Texts are cut at their first NUL.
void WriteAttributesAsKVRFProperties(const QxVariant* attributes, uint64_t file, uint64_t object, uint64_t inFile);

void ReadKVRFPropertyIntoVariant(QxVariant** variant, uint64_t file, uint64_t object, uint64_t index);
// Leaves out the properties that describe how a waveform is stored.
void AddKVRFPropertyAsAttribute(QxVariant** variant, uint64_t file, uint64_t object, uint64_t index);

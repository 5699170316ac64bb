// The properties of open objects and engines, by number. Attributes.cpp lists the type of each.
#pragma once
#include <cstdint>

#include "qxrt/Strings.h"
#include "variable/dynamic/ObjectBase.h"

namespace zd::variable::dynamic {

// Fails with kErrBadArg for a number that the object doesn't have.
void GetObjectAttribute(IObject& object, int32_t attribute, void* data, Status* status);
void GetEngineAttribute(IEngine& engine, int32_t attribute, void* data, Status* status);
void SetEngineAttribute(IEngine& engine, int32_t attribute, const void* data, Status* status);

void StoreTexts(const std::vector<std::string>& texts, LStrArrayHandle* array);  // throws QXErrorException

}  // namespace zd::variable::dynamic

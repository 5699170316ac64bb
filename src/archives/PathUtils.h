// Paths as text and back. What cannot be converted throws QXExcept.
#pragma once
#include <string>

#include "mgcore/Path.h"

enum PathTextKind : int32_t { kDisplayText = 0, kFileSystemText = 1 };
std::string PathToString(Path path, int32_t kind);
std::wstring PathToWideString(Path path, int32_t kind);
void StringToPath(const std::string& text, Path* path, int32_t kind);  // makes the path when the variable holds null
void WideStringToPath(const std::wstring& text, Path* path, int32_t kind);

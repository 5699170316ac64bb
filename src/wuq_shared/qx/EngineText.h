// Converts between the shared library's texts and those of the engine: long strings and paths. Failures of engine
// functions throw QXErrorException.
#pragma once
#include "mgcore/Path.h"
#include "qxrt/Strings.h"
#include "wuq_shared/Buffer.h"
#include "wuq_shared/String.h"
#include "wuq_shared/Vector.h"

namespace zd::pemso::qx {

// How the bytes of long strings and paths are read. Malformed UTF-8 text throws InvalidSequence. In the locale's
// encoding "?" replaces characters that can't be converted.
enum TextMode : int32_t { kByLocale = 0, kUtf8Text = 1, kLocaleText = 2 };
enum PathMode : int32_t { kDisplayPath = 0, kFileSystemPath = 1 };

// The mode itself, except for kByLocale: that gives 1 when the locale's encoding is UTF-8, else 0. The locale is asked
// only once.
int32_t IsUtf8Locale(int32_t textMode);

NarrowString LStrToString(LStrHandle text);  // the bytes as they are
WideString LStrToWide(LStrHandle text, int32_t textMode = kByLocale);
Utf8String LStrToUtf8(LStrHandle text, int32_t textMode = kByLocale);

// These resize the handle, or make a new one when it is null.
void CopyToLStr(ConstBuffer bytes, LStrHandle* text);
void CopyToLStr(const NarrowString& bytes, LStrHandle* text);
void WideToLStr(const WideString& wide, LStrHandle* text);

void StringsToLStrArray(const Vector<NarrowString>& strings, LStrArrayHandle* array);
void LStrArrayToStrings(LStrArrayHandle array, Vector<NarrowString>* strings);  // adds the texts to the vector

void PathToLStr(Path path, LStrHandle* text, int32_t pathMode);
NarrowString PathToString(Path path, int32_t pathMode);
Utf8String PathToUtf8(Path path, int32_t textMode, int32_t pathMode);
WideString PathToWide(Path path, int32_t textMode, int32_t pathMode);
void StringToPath(const NarrowString& text, Path* path, int32_t pathMode);
void Utf8ToPath(const Utf8String& text, int32_t textMode, Path* path, int32_t pathMode);
void WideToPath(const WideString& text, Path* path, int32_t pathMode);

// Like FExists, but also returns 1 for files inside VI archives and packed libraries.
int32_t FileExistsInArchiveOrLibrary(Path path);

}  // namespace zd::pemso::qx

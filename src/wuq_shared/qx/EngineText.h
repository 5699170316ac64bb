// Between the shared library's texts and the engine's: long strings and paths. Failures of engine functions throw
// QXErrorException.
#pragma once
#include "mgcore/Path.h"
#include "qxrt/Strings.h"
#include "wuq_shared/Buffer.h"
#include "wuq_shared/String.h"
#include "wuq_shared/Vector.h"

namespace zd::pemso::qx {

// How the bytes of a long string or of a path are to be read. UTF-8 is strict, so that malformed text throws
// InvalidSequence; the locale's encoding has "?" for what cannot be converted.
enum TextMode : int32_t { kByLocale = 0, kUtf8Text = 1, kLocaleText = 2 };
enum PathMode : int32_t { kDisplayPath = 0, kFileSystemPath = 1 };

// The mode itself, unless the locale decides; then 1 when its encoding is UTF-8, else 0. Asked once in a process.
int32_t IsUtf8Locale(int32_t textMode);

NarrowString LStrToString(LStrHandle text);  // the bytes as they are
WideString LStrToWide(LStrHandle text, int32_t textMode = kByLocale);
Utf8String LStrToUtf8(LStrHandle text, int32_t textMode = kByLocale);

// The variable's handle is resized, or made.
void CopyToLStr(ConstBuffer bytes, LStrHandle* text);
void CopyToLStr(const NarrowString& bytes, LStrHandle* text);
void WideToLStr(const WideString& wide, LStrHandle* text);

void StringsToLStrArray(const Vector<NarrowString>& strings, LStrArrayHandle* array);
void LStrArrayToStrings(LStrArrayHandle array, Vector<NarrowString>* strings);  // appends them

void PathToLStr(Path path, LStrHandle* text, int32_t pathMode);
NarrowString PathToString(Path path, int32_t pathMode);
Utf8String PathToUtf8(Path path, int32_t textMode, int32_t pathMode);
WideString PathToWide(Path path, int32_t textMode, int32_t pathMode);
void StringToPath(const NarrowString& text, Path* path, int32_t pathMode);
void Utf8ToPath(const Utf8String& text, int32_t textMode, Path* path, int32_t pathMode);
void WideToPath(const WideString& text, Path* path, int32_t pathMode);

// What FExists answers; also 1 for a file inside a VI archive or a packed library.
int32_t FileExistsInArchiveOrLibrary(Path path);

}  // namespace zd::pemso::qx

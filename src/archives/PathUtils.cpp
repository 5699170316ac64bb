/*
 * Turns paths into text and back. The wide versions pass through UTF-8 and the narrow ones, which
 * turn the error codes of the conversions into exceptions.
 */
#include "archives/PathUtils.h"

#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"

std::string PathToString(Path path, int32_t kind) {
    // An unknown kind gives empty text and no exception.
    if (kind != kDisplayText && kind != kFileSystemText) return {};
    AutoDSHandle<LStrHandle> text;
    const MgErr err =
        kind == kDisplayText ? FPathToDSString(path, text.Var()) : FPathToFileSystemDSString(path, text.Var());
    if (err) ThrowMgErr(err, "converting Path");
    return {reinterpret_cast<const char*>((*text)->str), static_cast<size_t>((*text)->cnt)};
}

std::wstring PathToWideString(Path path, int32_t kind) {
    return UTF8ToWString(PathToString(path, kind));
}

void StringToPath(const std::string& text, Path* path, int32_t kind) {
    MgErr err = kErrNone;
    if (kind == kDisplayText) err = FTextToPath(text.data(), static_cast<int32_t>(text.size()), path);
    // This text goes over as a C string and so ends at its first null byte; display text goes with
    // its length.
    if (kind == kFileSystemText) err = FFileSystemCStrToPath(text.c_str(), path);
    if (err) ThrowMgErr(err, "converting to Path");
}

void WideStringToPath(const std::wstring& text, Path* path, int32_t kind) {
    StringToPath(WStringToUTF8(text), path, kind);
}

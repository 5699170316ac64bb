/*
 * Moves text between the library's string classes and the engine's long strings, string arrays and
 * paths. The text mode decides whether bytes count as UTF-8 or as the locale's encoding, and
 * conversions between encodings go through wide text. Paths are first turned into a temporary long
 * string, or built from bytes by BytesToPath. Engine error codes pass through ThrowIfQXError, so a
 * conversion either finishes or throws.
 */
#include "wuq_shared/qx/EngineText.h"

#include <langinfo.h>

#include <cstring>

#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "qxrt/Archives.h"
#include "qxrt/Files.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/qx/ThrowIfQXError.h"

namespace zd::pemso::qx {

int32_t IsUtf8Locale(int32_t textMode) {
    // Uses the locale that is set at the first call. A later setlocale has no effect on the
    // answer.
    static const bool utf8 = !std::strncmp(nl_langinfo(CODESET), "UTF-8", 5);
    return textMode == kByLocale ? utf8 : textMode;
}

static bool IsUtf8(int32_t textMode) {
    // Needs the comparison, as kLocaleText comes back as 2, which would count as true.
    return IsUtf8Locale(textMode) == kUtf8Text;
}

// A null handle and a count of 0 or less both give an empty buffer, so the callers needn't test
// for them.
static ConstBuffer Bytes(LStrHandle text) {
    return text && (*text)->cnt > 0 ? ConstBuffer((*text)->str, static_cast<uint32_t>((*text)->cnt))
                                    : ConstBuffer("", 0u);
}

static const char* Chars(const ConstBuffer& bytes) {
    return reinterpret_cast<const char*>(bytes.Data());
}

NarrowString LStrToString(LStrHandle text) {
    const ConstBuffer bytes = Bytes(text);
    return NarrowString(Chars(bytes), bytes.Size());
}

WideString LStrToWide(LStrHandle text, int32_t textMode) {
    return IsUtf8(textMode) ? LStrToUtf8(text, kUtf8Text).ToWide() : WideString(LStrToString(text));
}

Utf8String LStrToUtf8(LStrHandle text, int32_t textMode) {
    // The bytes are in the locale's encoding here, so they are widened first and then encoded as
    // UTF-8.
    if (!IsUtf8(textMode)) return Utf8String(WideString(LStrToString(text)));
    const ConstBuffer bytes = Bytes(text);
    return Utf8String(Chars(bytes), bytes.Size());
}

// The bytes must not lie in the handle that is passed, because it is resized before they are
// copied.
void CopyToLStr(ConstBuffer bytes, LStrHandle* text) {
    // The count in a long string is a signed 32-bit number.
    if (bytes.Size() > INT32_MAX) ThrowIfQXError(kErrNoMemory);
    ThrowIfQXError(
        DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(text), offsetof(LStr, str) + size_t{bytes.Size()}));
    (**text)->cnt = static_cast<int32_t>(bytes.Size());
    if (bytes.Size()) std::memcpy((**text)->str, bytes.Data(), bytes.Size());
}

void CopyToLStr(const NarrowString& bytes, LStrHandle* text) {
    CopyToLStr(ConstBuffer(bytes.begin(), bytes.end()), text);
}

void WideToLStr(const WideString& wide, LStrHandle* text) {
    if (!IsUtf8(kByLocale)) return CopyToLStr(NarrowString(wide), text);
    const Utf8String utf8(wide);
    CopyToLStr(ConstBuffer(utf8.begin(), utf8.end()), text);
}

void StringsToLStrArray(const Vector<NarrowString>& strings, LStrArrayHandle* array) {
    constexpr size_t kHeader = offsetof(LStrArray, elt);
    if (strings.Count() > INT32_MAX) ZDThrow(QXErrorException(kErrBadArg, "Invalid new_size for array."));
    const auto count = static_cast<int32_t>(strings.Count());
    ThrowIfQXError(LStrArraySetSize(array, count));  // leaves a null handle for the size 0
    // Gives the caller an empty array with a cleared count in place of a null handle.
    if (!*array) ThrowIfQXError(DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(array), kHeader));
    // A failure midway throws with the array already at its new size and the earlier texts
    // replaced.
    for (int32_t i = 0; i < count; i++) CopyToLStr(strings[static_cast<uint32_t>(i)], &(**array)->elt[i]);
}

void LStrArrayToStrings(LStrArrayHandle array, Vector<NarrowString>* strings) {
    if (!array || (*array)->cnt <= 0) return;
    const auto count = static_cast<uint32_t>((*array)->cnt);
    // The sum is checked, as a wrapped one would reserve too little. Null elements are added as
    // empty texts.
    strings->Reserve((SafeInteger<uint32_t>(strings->Count()) + count).Value());
    for (uint32_t i = 0; i < count; i++) strings->Append(LStrToString((*array)->elt[i]));
}

void PathToLStr(Path path, LStrHandle* text, int32_t pathMode) {
    const MgErr err = pathMode == kFileSystemPath ? FPathToFileSystemDSString(path, text) : FPathToDSString(path, text);
    // Has to come before the throw. A handle that the caller passed in is disposed of as well.
    if (err) DSDisposeHandleVar(reinterpret_cast<UHandle*>(text));
    ThrowIfQXError(err);
}

NarrowString PathToString(Path path, int32_t pathMode) {
    AutoDSHandle<LStrHandle> text;
    PathToLStr(path, text.Var(), pathMode);
    return LStrToString(text.Get());
}

Utf8String PathToUtf8(Path path, int32_t textMode, int32_t pathMode) {
    AutoDSHandle<LStrHandle> text;
    PathToLStr(path, text.Var(), pathMode);
    return LStrToUtf8(text.Get(), textMode);
}

WideString PathToWide(Path path, int32_t textMode, int32_t pathMode) {
    AutoDSHandle<LStrHandle> text;
    PathToLStr(path, text.Var(), pathMode);
    return LStrToWide(text.Get(), textMode);
}

// The file system form is read as a C string and ends at the first zero byte. The display form
// takes a signed 32-bit length, so longer text is refused before the cast.
static void BytesToPath(const StringBuffer<char>& text, Path* path, int32_t pathMode) {
    if (pathMode == kFileSystemPath) return ThrowIfQXError(FFileSystemCStrToPath(text.CStr(), path));
    if (text.Length() > INT32_MAX) ThrowIfQXError(kErrBadArg);
    ThrowIfQXError(FTextToPath(text.CStr(), static_cast<int32_t>(text.Length()), path));
}

void StringToPath(const NarrowString& text, Path* path, int32_t pathMode) {
    BytesToPath(text, path, pathMode);
}

void Utf8ToPath(const Utf8String& text, int32_t textMode, Path* path, int32_t pathMode) {
    // The bytes handed to the engine must be in the encoding that the mode names, so other modes
    // convert the text to the locale's encoding.
    if (IsUtf8(textMode)) return BytesToPath(text, path, pathMode);
    BytesToPath(NarrowString(text.ToWide()), path, pathMode);
}

void WideToPath(const WideString& text, Path* path, int32_t pathMode) {
    if (IsUtf8(kByLocale)) return BytesToPath(Utf8String(text), path, pathMode);
    BytesToPath(NarrowString(text), path, pathMode);
}

int32_t FileExistsInArchiveOrLibrary(Path path) {
    // A result other than 0 is passed on as it is, so callers should test for nonzero and not for
    // 1.
    if (const int32_t found = FExists(path)) return found;
    const AutoPath folder(FEmptyPath(nullptr));
    uint8_t name[256];
    // These functions return 0 for success. If the path can't be split, or the archive test fails,
    // the library test below decides.
    if (!FDirName(path, folder) && !FNamePtr(path, name) && !FileInArchive(folder, name, nullptr)) return 1;
    return !FileInQXLibp(path);
}

}  // namespace zd::pemso::qx

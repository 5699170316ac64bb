// Standard strings beside the engine's own kinds of text, and the encodings: that of the process's locale ("system"),
// UTF-8, and wide text (UTF-32).
//
// The Safe forms answer 1 for a null destination and 2 when memory runs out; the others throw std::bad_alloc.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/MgTypes.h"

const std::string& GetEmptyStdString();

std::string PStrToStdString(ConstPStr text);
void PStrToStdStringAssign(ConstPStr text, std::string* out);
MgErr PStrToStdStringSafe(ConstPStr text, std::string* out);
PStr StdStringToPStr(const std::string& text, PStr out);          // the first 255 bytes; returns out
MgErr StdStringToPStrChecked(const std::string& text, PStr out);  // kErrBadArg for a null buffer
struct AsPStr {                                                   // passes a string to functions that take a PStr
    explicit AsPStr(const std::string& text) { StdStringToPStr(text, bytes); }
    operator ConstPStr() const { return bytes; }
    uint8_t bytes[256];
};
inline PStr PStrFromStdString(const std::string& text, PStr out) {
    return StdStringToPStr(text, out);
}

std::string LStrToStdString(const LStr* text);  // empty for a null record or handle
std::string LStrHandleToStdString(LStrHandle text);
void LStrHandleToStdStringAssign(LStrHandle text, std::string* out);
// Dispose: frees the handle, too.
MgErr LStrHandleToStdStringSafe(LStrHandle text, std::string* out, bool dispose = false);
LStrHandle StdStringToLStrHandle(const std::string& text);  // a new handle for the caller; null when memory runs out
void StdStringToLStrHandleAssign(const std::string& text, LStrHandle* var);
MgErr StdStringToLStrHandleSafe(const std::string& text, LStrHandle* var);

MgErr StdStringAssignCStrSafe(std::string* out, const char* text);  // kErrBadArg for a null text as well

// The encoding in which narrow text is read.
enum NarrowEncoding : int32_t { kSystemText = 0, kUTF8Text = 1, kUTF8TextIfValid = 2 };

// Convert from and to the system's encoding, character by character. kErrBadArg when a character has no counterpart,
// and was replaced by U+FFFD or a question mark.
MgErr SystemToWString(std::string_view text, std::wstring* out);
MgErr WStringToStdString(std::wstring_view text, std::string* out);

// Converts to the system's encoding; empty when the locale lacks a character.
std::string WStringToStdString(const std::wstring& text);
MgErr WStringToLStrHandle(const std::wstring& text, LStrHandle* var);
std::wstring StdStringToWString(const std::string& text, int32_t encoding);  // empty for an invalid text
std::wstring UTF8ToWString(const std::string& text);
std::string WStringToUTF8(const std::wstring& text);
std::string StdStringToSystem(const std::string& text, int32_t encoding);
void SystemStdStringToUTF8(const std::string& text, std::string* out);

// Converts with iconv. kErrBadArg for an invalid text, kErrNoMemory for an unknown conversion; then out is empty.
// instead: replaces each byte that belongs to no character, so that all others are converted.
MgErr ConvertEncoding(const char* from, const char* to, const void* text, size_t size, std::string* out,
                      std::string_view instead = {});
std::wstring ReadUTF8(std::string_view text);  // replaces invalid parts by U+FFFD

enum UTF8Validity : int32_t { kPlainASCII = 0, kValidUTF8 = 1, kInvalidUTF8 = 2 };
int32_t ValidateUTF8(const void* bytes, size_t length);
bool IsValidUTF8(const std::string& text);

// These compare and convert letter case by the table of the locale's cache.
int32_t StdStringCaseCmp(const std::string& a, const std::string& b);  // -1, 0 or 1
int32_t StdStringCaseCmp(const std::wstring& a, const std::wstring& b);
bool StdStringCaseEqual(const std::string& a, const std::string& b);
bool IsSameNameInAnyCase(const std::string& a, const std::string& b);  // also with letters of several bytes
bool BytesCaseEqual(const void* a, size_t aLength, const void* b, size_t bLength);
void StdStringToLower(std::string* text);
uint32_t TextHash(std::string_view text, bool upper);  // the ELF hash with signed bytes, up to a NUL

bool StdStringStartsWith(const std::string& text, const std::string& start);
bool IsQuotedString(const std::string& text);  // in double or in single quotes
enum TrimFlags : int32_t { kTrimLeading = 1, kTrimTrailing = 2, kTrimBoth = 3 };
void StdStringTrim(std::string* text, const char* characters, int32_t flags);
void TrimBlanks(std::string* text, int32_t flags = kTrimBoth);  // blanks and tabs
enum SplitMode : int32_t { kKeepEmptyPieces = 0, kDropEmptyPieces = 1 };
void SplitString(const std::string& text, const char* delimiters, std::vector<std::string>* pieces, int32_t mode);
void JoinStrings(const std::vector<std::string>& pieces, const std::string& separator, std::string* out);
// Answers where the search continues behind the replacement, or -1. An empty find replaces nothing, here and below.
int64_t StdStringReplaceFirst(std::string* text, const std::string& find, const std::string& replacement);
void StdStringReplaceAll(std::string* text, const std::string& find, const std::string& replacement);
std::string NativeLineEnds(std::string_view text);  // \r\n, \n\r and \r become \n

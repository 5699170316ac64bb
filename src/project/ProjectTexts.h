// Converts texts for modules, which use wide characters; the engine uses UTF-8.
#pragma once
#include <string>
#include <vector>

#include "wuq_shared/IUnknown.h"

std::string Utf8FromWide(const wchar_t* text);  // empty for null
wchar_t* NewWideStr(const std::string& text);   // a WideStr, which the caller frees; throws when memory runs out
std::string TakeWideStr(wchar_t* text);         // frees the given text
// 0x80004003 when out is null, 0x8007000E when memory runs out.
HResult GiveWideStr(const std::string& text, wchar_t** out);

// Arrays come from malloc. GiveTexts gives all texts or, after an error, none; an empty list is null.
HResult GiveTexts(const std::vector<std::string>& texts, uint32_t* count, wchar_t*** out);
std::vector<std::string> TakeTexts(wchar_t** texts, uint32_t count);
void FreeTexts(wchar_t** texts, uint32_t count);

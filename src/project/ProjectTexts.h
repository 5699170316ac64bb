// Texts as they cross to modules: wide there, UTF-8 in the engine.
#pragma once
#include <string>
#include <vector>

#include "wuq_shared/IUnknown.h"

std::string Utf8FromWide(const wchar_t* text);  // empty for null
wchar_t* NewWideStr(const std::string& text);   // a WideStr, which the caller frees; throws when memory runs out
std::string TakeWideStr(wchar_t* text);         // and frees it
HResult GiveWideStr(const std::string& text, wchar_t** out);  // 0x80004003 without out, 0x8007000E without memory

// Arrays come from malloc. All texts or none; null for an empty list.
HResult GiveTexts(const std::vector<std::string>& texts, uint32_t* count, wchar_t*** out);
std::vector<std::string> TakeTexts(wchar_t** texts, uint32_t count);
void FreeTexts(wchar_t** texts, uint32_t count);

#include "project/ProjectTexts.h"

#include <algorithm>
#include <cstdlib>

#include "mgcore/QXExcept.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/WideStr.h"

using namespace zd::pemso;

std::string Utf8FromWide(const wchar_t* text) {
    const Utf8String utf8{WideString(text)};
    return {utf8.CStr(), utf8.Length()};
}
wchar_t* NewWideStr(const std::string& text) {
    try {
        return WideStrAlloc(Utf8String(text.data(), static_cast<uint32_t>(text.size())).ToWide().CStr());
    } catch (const zd::pemso::exception::InvalidSequence&) {  // names on disks may have other encodings
        std::wstring wide;
        for (const char byte : text) wide += static_cast<wchar_t>(static_cast<uint8_t>(byte));
        return WideStrAlloc(wide.c_str());
    }
}
std::string TakeWideStr(wchar_t* text) {
    WideStrHolder hold;
    hold.Attach(text, true);
    return Utf8FromWide(text);
}
HResult GiveWideStr(const std::string& text, wchar_t** out) {
    if (!out) return kHResultNullPointer;
    return TryMgErr([&] { *out = NewWideStr(text); }) ? kHResultNoMemory : kHResultOK;
}

// Arrays of texts.

void FreeTexts(wchar_t** texts, uint32_t count) {
    for (uint32_t i = 0; texts && i < count; i++) WideStrFree(texts[i]);
    std::free(texts);
}
std::vector<std::string> TakeTexts(wchar_t** texts, uint32_t count) {
    std::vector<std::string> list;
    for (uint32_t i = 0; texts && i < count; i++) list.push_back(Utf8FromWide(texts[i]));
    FreeTexts(texts, count);
    return list;
}
HResult GiveTexts(const std::vector<std::string>& texts, uint32_t* count, wchar_t*** out) {
    if (!count || !out) return kHResultNullPointer;
    *count = 0;
    *out = nullptr;
    if (texts.empty()) return kHResultOK;
    auto** list = static_cast<wchar_t**>(std::calloc(texts.size(), sizeof(wchar_t*)));
    if (!list) return kHResultNoMemory;
    const MgErr err = TryMgErr([&] { std::ranges::transform(texts, list, NewWideStr); });
    if (err) {
        FreeTexts(list, static_cast<uint32_t>(texts.size()));
        return kHResultNoMemory;
    }
    *count = static_cast<uint32_t>(texts.size());
    *out = list;
    return kHResultOK;
}

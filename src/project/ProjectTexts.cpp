#include "project/ProjectTexts.h"

#include "mgcore/QXExcept.h"
#include "wuq_shared/zd/pemso/Exception.h"
#include "wuq_shared/zd/pemso/osdep/WideStr.h"

using namespace zd::pemso;

std::string Utf8FromWide(const wchar_t* text) {
    const Utf8String utf8{WideString(text)};
    return {utf8.CStr(), utf8.Length()};
}
wchar_t* NewWideStr(const std::string& text) {
    try {
        return WideStrAlloc(Utf8String(text.data(), static_cast<uint32_t>(text.size())).ToWide().CStr());
    } catch (const zd::pemso::exception::InvalidSequence&) {  // disks have names from other times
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

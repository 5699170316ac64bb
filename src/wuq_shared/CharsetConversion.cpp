#include "wuq_shared/CharsetConversion.h"

#include <iconv.h>
#include <langinfo.h>

#include <cstring>
#include <memory>

#include "wuq_shared/Exception.h"
#include "wuq_shared/SafeInteger.h"

namespace zd::pemso {

namespace {

constexpr char kWide[] = "wchar_t";

class Converter {
public:
    Converter(const char* to, const char* from) : m_converter(iconv_open(to, from)) {}
    ~Converter() {
        if (IsOpen()) iconv_close(m_converter);
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;
    bool IsOpen() const { return m_converter != reinterpret_cast<iconv_t>(-1); }

    // Converts as much as fits, and moves both positions. False when it stopped before the end of the input.
    template <class From, class To>
    bool Convert(const From** from, const From* fromEnd, To** to, To* toEnd) {
        size_t input = static_cast<size_t>(fromEnd - *from) * sizeof(From);
        size_t room = static_cast<size_t>(toEnd - *to) * sizeof(To);
        return iconv(m_converter, reinterpret_cast<char**>(const_cast<From**>(from)), &input,
                     reinterpret_cast<char**>(to), &room) != static_cast<size_t>(-1);
    }

private:
    iconv_t m_converter;
};

constexpr char kUTF8[] = "UTF-8";

// The encoding to use. An empty name means that of the locale. Services and timed jobs often have no locale: then texts
// are UTF-8, as in the files and from the peers that they come from, and bytes that aren't are Latin 1 letters of
// panels.
const char* EncodingFor(const char* name, bool* isLatinToo) {
    if (!*name) name = nl_langinfo(CODESET);
    *isLatinToo = !std::strcmp(name, "ANSI_X3.4-1968");
    return *isLatinToo ? kUTF8 : name;
}

template <class From, class To>
size_t ConvertWithMarks(const char* encoding, const From* from, const From* fromEnd, To* out, To** outEnd) {
    To* to = out;
    bool isLatinToo;
    encoding = EncodingFor(encoding, &isLatinToo);
    const bool keepsASCII = !std::strcmp(encoding, kUTF8);  // most texts are pure ASCII, and need no converter
    while (keepsASCII && from < fromEnd && to < *outEnd && static_cast<uint32_t>(*from) < 0x80)
        *to++ = static_cast<To>(*from++);
    if (!keepsASCII || (from < fromEnd && to < *outEnd)) {
        constexpr bool widens = sizeof(To) > sizeof(From);
        Converter converter(widens ? kWide : encoding, widens ? encoding : kWide);
        if (!converter.IsOpen()) ZDThrow(exception::InvalidLocale());
        while (from < fromEnd && to < *outEnd) {
            if (converter.Convert(&from, fromEnd, &to, *outEnd) || from >= fromEnd || to >= *outEnd) continue;
            *to++ = widens && isLatinToo ? static_cast<To>(static_cast<uint8_t>(*from)) : To{'?'};
            from++;
        }
    }
    *outEnd = to;
    return static_cast<size_t>(to - out);
}

// A new buffer for so many elements and a terminator.
template <class To>
To* NewText(SafeInteger<size_t> count) {
    return static_cast<To*>(::operator new(((count + size_t{1}) * sizeof(To)).Value()));
}

}  // namespace

size_t ConvertToWide(const char* begin, const char* end, const char* encoding, wchar_t* out, wchar_t** outEnd) {
    return ConvertWithMarks(encoding, begin, end, out, outEnd);
}

size_t ConvertToNarrow(const wchar_t* begin, const wchar_t* end, const char* encoding, char* out, char** outEnd) {
    return ConvertWithMarks(encoding, begin, end, out, outEnd);
}

wchar_t* ConvertToWideAlloc(const char* begin, const char* end, const char* encoding) {
    const auto count = static_cast<size_t>(end - begin);
    std::unique_ptr<wchar_t, void (*)(void*)> text(NewText<wchar_t>(count), operator delete);
    wchar_t* written = text.get() + count;
    if (count) ConvertToWide(begin, end, encoding, text.get(), &written);
    *written = 0;
    return text.release();
}

char* ConvertToNarrowAlloc(const wchar_t* begin, const wchar_t* end, const char* encoding) {
    const size_t count = (SafeInteger<size_t>(static_cast<size_t>(end - begin)) * sizeof(wchar_t)).Value();
    std::unique_ptr<char, void (*)(void*)> text(NewText<char>(count), operator delete);
    char* written = text.get() + count;
    if (count) ConvertToNarrow(begin, end, encoding, text.get(), &written);
    *written = 0;
    return text.release();
}

wchar_t* Utf16LeToWide(const void* begin, const void* end, wchar_t* out, wchar_t* outEnd) {
    Converter converter("WCHAR_T", "UTF-16LE");
    const auto* from = static_cast<const char16_t*>(begin);
    const auto* fromEnd = from + (static_cast<const char*>(end) - static_cast<const char*>(begin)) / 2;
    return converter.IsOpen() && converter.Convert(&from, fromEnd, &out, outEnd) ? out : nullptr;
}

}  // namespace zd::pemso

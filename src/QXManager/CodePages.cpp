// Text in other encodings. What cannot be converted becomes a question mark.
#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <new>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"

namespace {

constexpr char kUTF8[] = "UTF-8", kUTF16[] = "UTF-16LE";

// Pages missing from the table follow a rule: 28591 becomes ISO-8859-1, 28605 becomes ISO-8859-15,
// and others, such as 1252, become CP1252. A name that iconv doesn't know is noticed only when
// Convert opens it.
std::string IconvName(int32_t codePage) {
    static constexpr struct {
        int32_t page;
        const char* name;
    } kNames[] = {{1200, kUTF16},         {10000, "MACINTOSH"},
                  {10001, "SHIFT_JIS"},   {10002, "BIG5"},
                  {10003, "EUC-KR"},      {10004, "MACARABIC"},
                  {10005, "MACHEBREW"},   {10006, "MACGREEK"},
                  {10007, "MACCYRILLIC"}, {10008, "GB2312"},
                  {10010, "MACROMANIA"},  {10017, "MACUKRAINIAN"},
                  {10021, "MACTHAI"},     {10029, "MAC-CENTRALEUROPE"},
                  {10079, "MAC-IS"},      {10081, "MACTURKISH"},
                  {10082, "MACCROATIAN"}, {65001, "UTF8"}};
    if (codePage <= 0) return {};  // the encoding of the locale
    for (const auto& one : kNames)
        if (one.page == codePage) return one.name;
    const bool isISO = (codePage >= 28591 && codePage <= 28599) || codePage == 28603 || codePage == 28605;
    return isISO ? "ISO-8859-" + std::to_string(codePage - 28590) : "CP" + std::to_string(codePage);
}

// Answers how many bytes to skip when a sequence is no character: as many as belong together.
size_t BadLength(const char* text, size_t left, bool isUTF8) {
    const auto lead = static_cast<uint8_t>(*text);
    // Skipping a whole character yields one question mark for it instead of one for each byte. The
    // bytes E2 82 41 begin with a lead for 3, but 41 continues nothing, so the answer is 2 and the
    // letter survives. A stray continuation byte counts as 1.
    const size_t length = !isUTF8 || lead < 0xC0 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    size_t count = 1;
    while (count < length && count < left && (text[count] & 0xC0) == 0x80) count++;
    return count;
}

// isUTF8 tells that the source is UTF-8; when it is false, the target is. Text is appended to out,
// which may hold a part of the result after an error.
MgErr Convert(const std::string& from, const std::string& to, bool isUTF8, std::string text, std::string* out) {
    const iconv_t converter = iconv_open(to.c_str(), from.c_str());
    if (converter == reinterpret_cast<iconv_t>(-1)) {
        DbgMsg(kDWarnInternal) << "bad conversion specs";
        return kErrBadArg;
    }
    // Closes the converter on each way out, also when append throws.
    struct Close {
        iconv_t converter;
        ~Close() { iconv_close(converter); }
    } const close{converter};
    char* in = text.data();
    size_t left = text.size();
    char mark = '?';  // the question mark, which other encodings may write in more bytes
    // Each round fills a fresh buffer. A full one (E2BIG) is no error: iconv has moved in and left
    // on, and the next round continues from there.
    for (bool isDone = false; !isDone;) {
        char buffer[1024];
        char* end = buffer;
        size_t room = sizeof buffer;
        isDone = iconv(converter, &in, &left, &end, &room) != static_cast<size_t>(-1);
        const int error = errno;
        if (!isDone && (error == EILSEQ || error == EINVAL)) {
            // iconv leaves in at the start of the bad sequence, so something must be skipped or
            // the loop would not end. In UTF-16 that is one unit of 2 bytes, or the odd byte at
            // the end.
            const size_t bad = from == kUTF16 ? std::min<size_t>(2, left) : BadLength(in, left, isUTF8);
            in += bad;
            left -= bad;
            char* question = &mark;
            size_t one = 1;
            // The question mark needs room, so a nearly full buffer is emptied first.
            if (room < 4) {
                out->append(buffer, end);
                end = buffer;
                room = sizeof buffer;
            }
            // Here the target is UTF-8, where the mark is a single byte.
            if (!isUTF8)
                *end++ = mark;
            else if (iconv(converter, &question, &one, &end, &room) == static_cast<size_t>(-1))
                return kErrNotConverted;
            isDone = !left;
        } else if (!isDone && error != E2BIG) {
            return kErrNotConverted;
        }
        out->append(buffer, end);
    }
    char last[16];  // a letter that waited for its accent
    char* end = last;
    size_t room = sizeof last;
    // A call without input makes iconv write what it holds back and return to its initial state.
    iconv(converter, nullptr, nullptr, &end, &room);
    out->append(last, end);
    return kErrNone;
}

MgErr ConvertCodePageCheck(LStrHandle source, LStrHandle* destination, bool toCodePage, int32_t codePage) try {
    if (!destination) {
        DbgMsg(kDWarnInternal) << "no output to ConvertUTF8StringToSystem";
        return kErrBadArg;
    }
    std::string out;
    MgErr err = kErrNone;
    // A null or empty source converts to nothing without a look at the code page, so this succeeds
    // even with an unknown one.
    if (source && (*source)->cnt) {
        const std::string page = IconvName(codePage);
        err = Convert(toCodePage ? kUTF8 : page, toCodePage ? page : kUTF8, toCodePage, LStrHandleToStdString(source),
                      &out);
    }
    // For an empty result or a failure the destination is disposed of rather than filled, so half
    // a text never gets out.
    if (err || out.empty()) {
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(destination));
        return err;
    }
    return StdStringToLStrHandleSafe(out, destination);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

}  // namespace

MgErr ConvertUTF8StringToSystem(LStrHandle source, LStrHandle* destination) {
    // Page 0 selects the encoding of the locale.
    return ConvertCodePageCheck(source, destination, true, 0);
}
MgErr ConvertSystemStringToUTF8(LStrHandle source, LStrHandle* destination) {
    return ConvertCodePageCheck(source, destination, false, 0);
}
MgErr ConvertUTF8StringToCodePage(LStrHandle source, LStrHandle* destination, int32_t codePage) {
    return ConvertCodePageCheck(source, destination, true, codePage);
}
MgErr ConvertCodePageStringToUTF8(LStrHandle source, LStrHandle* destination, int32_t codePage) {
    return ConvertCodePageCheck(source, destination, false, codePage);
}

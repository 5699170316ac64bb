// The entry points of compiled code for formatting and scanning strings.
#include <algorithm>

#include "QXManager/TimeFormat.h"
#include "execsupp/FormatLanguage.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Numerics.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "tdcore/TDNumeric.h"
#include "typedesc/DSTM.h"

namespace {

// FormatDateTimeString compares its typeCode with this and then uses the timestamp type instead of
// building a numeric type from the code.
constexpr int32_t kTimestampCode = 84;

// The format for one value; an empty one stands for the usual format of the type.
std::string_view OneFormat(int32_t length, const uint8_t* format, const TDImpPtr& type) {
    // Paths take "%g" with the numbers. In writing, this makes no difference to them, since
    // TextValue handles a path before it looks at the conversion letter.
    const std::string_view given = TextOf(format, length);
    return !given.empty() ? given : IsTextType(type) && !type.IsPath() ? "%s" : "%g";
}

// Formats values behind a text. When that is the output's own, it stays where it is: loops build long texts so.
MgErr FormatBehind(std::string_view front, std::string_view format, const FormatValuesList& values,
                   LStrHandle* output) {
    // The test is on address and length, not on content: an equal text in another handle is still
    // copied.
    const std::string_view own = TextOf(*output);
    const bool stays = !own.empty() && front.data() == own.data() && front.size() == own.size();
    std::string text(stays ? std::string_view() : front);
    // The values are formatted into a separate string first, so an error here leaves the output as
    // it was.
    if (const MgErr err = FormatValues(format, values, false, &text)) return err;
    if (!stays) return StdStringToLStrHandleSafe(text, output);
    // String lengths are int32_t. The limit is compared by subtraction, so that the sum can't
    // exceed the range before it is checked.
    if (text.size() > INT32_MAX - front.size()) return kErrNoMemory;
    if (const MgErr err = FlatStringResize(output, static_cast<int32_t>(front.size() + text.size()))) return err;
    // Resizing may move the block, so the address is read again through the handle. Of front only
    // the size is used from here on, as its data pointer may be stale.
    text.copy(reinterpret_cast<char*>((**output)->str) + front.size(), text.size());
    return kErrNone;
}

}  // namespace

// Every failure after the check of output leaves an empty string there. The sign of the result
// tells the stages apart: an error from ChooseFormat comes back negated, one from formatting or
// storing comes back as it is.
MgErr DoStrPrintfNode(LStrHandle format, LStrHandle initial, LStrHandle* output, int32_t count, int32_t* badArg,
                      const FormatArg* args, const DSTM* types) try {
    if (!output) {
        DbgMsg(kDWarnInternal) << "NULL output string pointer passed to printf node";
        return kErrBadArg;
    }
    const FormatValuesList values{args, std::max(count, 0), types, nullptr, nullptr};
    std::string chosen;
    if (const MgErr err = ChooseFormat(format, values, badArg, &chosen)) {
        SetText(output, {});
        return -err;
    }
    const MgErr err = FormatBehind(TextOf(initial), chosen, values, output);
    if (err) SetText(output, {});
    return err;
} catch (const std::bad_alloc&) {
    SetText(output, {});
    return kErrNoMemory;
}

// An error from ChooseFormat is negated here too. After a scan, badArg, nextOffset and rest are
// set even when the scan itself failed, so the caller can see how far it came.
MgErr DoStrScanfNode(LStrHandle format, LStrHandle input, LStrHandle* rest, int32_t offset, int32_t* nextOffset,
                     int32_t count, int32_t* badArg, const void* const* defaults, const FormatArg* args,
                     const DSTM* types) try {
    if (count < 1) return -1;
    const FormatValuesList values{args, count, types, nullptr, nullptr};
    std::string chosen;
    if (const MgErr err = ChooseFormat(format, values, badArg, &chosen)) return -err;
    const std::string_view whole = TextOf(input);
    // The offset is clamped to the string, because substr throws out_of_range behind the end,
    // which the handler below doesn't catch. Offset 7 in a string of 5 bytes gives an empty text.
    std::string_view text = whole.substr(std::min(static_cast<size_t>(std::max(offset, 0)), whole.size()));
    // Nothing is read from a place in front of the string.
    std::string_view none;
    // For a negative offset the scan runs on an empty view while text keeps the whole input. So
    // nextOffset becomes 0, rest gets all of the input, and the result is -1.
    const ScanResult result = ScanValues(chosen, values, defaults, false, offset < 0 ? &none : &text);
    if (badArg) *badArg = result.badArg;
    // The new offset is the whole length less what is unread: 10 bytes with 4 left give 6.
    if (nextOffset) *nextOffset = static_cast<int32_t>(whole.size() - text.size());
    const MgErr err = rest ? SetText(rest, text) : kErrNone;
    return err ? err : offset < 0 ? MgErr{-1} : result.ForNode();
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr FormatConcat(int32_t initialLength, const uint8_t* initial, const DSTM* types, uint32_t type, const void* value,
                   int32_t formatLength, const uint8_t* format, LStrHandle* output) try {
    if (!output) return kErrBadArg;
    const TDImpPtr& td = types->Get(type).type;
    // A single value travels in the list without args; FormatValues then ignores positions in the
    // format. The cast is needed because the same list type also carries the targets of a scan.
    return FormatBehind(TextOf(initial, initialLength), OneFormat(formatLength, format, td),
                        {nullptr, 0, types, &td, const_cast<void*>(value)}, output);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr FormatStrip(int32_t length, const uint8_t* text, const DSTM* types, uint32_t type, const void* defaultValue,
                  void* value, int32_t formatLength, const uint8_t* format, void* rest, int32_t restIsView) {
    const TDImpPtr& td = types->Get(type).type;
    std::string_view unread = TextOf(text, length);
    ScanValues(OneFormat(formatLength, format, td), {nullptr, 0, types, &td, value}, &defaultValue, false, &unread);
    // The unread part is a view into the caller's text, not a copy.
    return SetTextOrView(rest, restIsView != 0, unread);
}

MgErr FormatDateTimeString(LStrHandle format, int32_t typeCode, const void* value, int32_t utc,
                           LStrHandle* output) try {
    if (!output || !value) return kErrBadArg;
    const auto plain = PlainNumericCode(static_cast<uint16_t>(typeCode));
    // PlainNumericCode gets only the low 16 bits, so the range is checked on the full typeCode.
    // Otherwise 65536 more than a valid code would pass as that code.
    const bool isNumber = typeCode > kTCVoid && typeCode <= kTCUnitComplexExt && NumTypeClass(plain) <= kNumClassReal;
    if (typeCode != kTimestampCode && !isNumber) {
        DbgMsg(kDWarnInternal) << "FormatDateTimeString called with bad datatype";
        return kErrBadArg;
    }
    const TDImpPtr type = typeCode == kTimestampCode ? GetTimestampTDR() : MakeNumericTD(plain);
    const std::string_view given = TextOf(format);
    std::string text;
    // The text is built apart from the output, which is set only once it is complete.
    TimeValueToText(ExpandTimeFormat(given.empty() ? "%c" : given), type, value, utc != 0,
                    static_cast<char>(GetDecimalPointChar()), &text);
    return StdStringToLStrHandleSafe(text, output);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr TextToAbsTimeFromG(LStrHandle format, LStrHandle text, int32_t* offset, ATime128* time) try {
    // The scan works on copies, rest and read. The caller's time and offset change together at the
    // end, or not at all on an error. An offset equal to the length is allowed and leaves an empty
    // text to read.
    const std::string_view all = TextOf(text);
    if (!offset || !time || *offset < 0 || size_t(*offset) > all.size()) return kErrBadArg;
    std::string_view rest = all.substr(size_t(*offset));
    ATime128 read = *time;
    if (const MgErr err = TextToAbsTime(TextOf(format), &rest, &read, false, static_cast<char>(GetDecimalPointChar())))
        return err;
    *time = read;
    *offset = static_cast<int32_t>(all.size() - rest.size());
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

/*
 * Turns format texts such as %.2f into a code with a digit count and back, changes the letter or
 * digits inside them, and puts them into labels. The reading side works on the segments from
 * ParseFormatText, and passes over literal text and the '.' conversion. SetNumLabelFormat ties
 * this to the panel: it checks a format against the value's type before it stores it, and then has
 * the text written anew.
 */
#include "controls/NumberFormats.h"

#include <algorithm>
#include <iterator>

#include "QXManager/DisplayFormat.h"
#include "QXManager/TimeFormat.h"
#include "controls/Numeric.h"
#include "execsupp/TextResults.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PropCall.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "tdutils/TDNumericText.h"

// The index is the FormatCode, here and in the table of digits, so all three must keep the same
// order. The letter e stands twice: a search finds 1, the exponent form, and the engineering flag
// has to make it 2.
static constexpr std::string_view kLetters = "feeboxtTp";
static constexpr int32_t kMostDigits[] = {64, 62, 31, 0, 0, 0, 99, 12, 30};  // for each letter; 0: never any

FormatCodeAndPrecision ParseFormatCode(std::string_view format) {
    bool isValid;
    FormatCodeAndPrecision found;
    int32_t conversions = 0;
    for (const FormatSegment& part : ParseFormatText(format, &isValid)) {
        if (part.isText || part.error || part.display.conversion == '.') continue;
        conversions++;
        const size_t letter = kLetters.find(part.display.conversion);
        // A letter without a code of its own, such as d, gives the default, kOtherFormat. So do
        // invalid texts and those with no conversion or several, at the end.
        if (letter == std::string_view::npos) return {};
        found.code =
            part.display.engineering && part.display.conversion == 'e' ? int16_t{kEngineeringFormat} : int16_t(letter);
        found.precision = int16_t(std::clamp(part.Precision(), 0, 0x7FFF));
    }
    return isValid && conversions == 1 ? found : FormatCodeAndPrecision();
}

MgErr FormatCodeToText(FormatCodeAndPrecision wanted, std::string* format) {
    // Comes before the code is used as an index. kOtherFormat itself is refused, as it names no
    // single notation.
    if (wanted.code < 0 || wanted.code >= kOtherFormat) return kErrNoSuchFormat;
    if (wanted.precision < 0) return kErrNegativePrecision;
    const int32_t most = kMostDigits[wanted.code];
    // A limit of 0 skips the test, and the digits are then ignored: hex with 5 digits gives %.0x,
    // while engineering with 3 gives %^.3e.
    if (most && wanted.precision > most) return kErrTooPrecise;
    if (wanted.code == kAbsoluteTimeFormat) {
        *format = "%<" + DefaultTimeFormat(wanted.precision) + ">T";
        return kErrNone;
    }
    *format = wanted.code == kEngineeringFormat ? "%^." : "%.";
    *format += std::to_string(most ? wanted.precision : 0);
    *format += kLetters[size_t(wanted.code)];
    return kErrNone;
}

bool FormatSuitsType(std::string_view format, const TDImpPtr& type) {
    bool isValid;
    const std::vector<FormatSegment> parts = ParseFormatText(format, &isValid);
    return isValid && std::all_of(parts.begin(), parts.end(), [&](const FormatSegment& part) {
               return part.isText || part.display.conversion == '.' ||
                      TDSupportsFormat(type, part.display.conversion, part.display.precision);
           });
}

std::string WithConversion(std::string_view format, char letter) {
    std::string changed(format);
    size_t at = 0;
    for (const FormatSegment& part : ParseFormatText(format)) {
        if (part.isText || part.error || part.display.conversion == '.') continue;
        const size_t found = changed.find(part.text, at);
        if (found == std::string::npos) return {};
        // The next search starts behind this conversion, so that equal ones are changed in turn.
        // Its last character is the letter: %5.2f with e becomes %5.2e.
        at = found + part.text.size();
        changed[at - 1] = letter;
    }
    return changed;
}

static std::string ConversionWithPrecision(DisplayFormat format, int32_t digits) {
    constexpr int32_t kFractionDigits = 0xF;
    switch (format.conversion) {
        case 't':
            return KCodeToFormatText(int16_t(kRelativeTimeKCode + digits));
        case 'T': {
            // The low four bits of the code hold the digits, so more than 15 count as 15.
            std::string text = KCodeToFormatText(
                int16_t((DisplayFormatToKCode(format) & ~kFractionDigits) | std::min(digits, kFractionDigits)));
            if (format.engineering) text.insert(1, "^");  // the codes don't tell universal time from local time
            return text;
        }
        case 'd':
        case 'u':
            // Whole numbers have no decimals, so with a precision they become fixed-point ones.
            format.conversion = 'f';
            break;
        case 'b':
        case 'h':
        case 'o':
        case 'x':
            return DisplayFormatToString(format);
        default:
            break;
    }
    format.precision = digits;
    format.significant = format.alternate = false;
    return DisplayFormatToString(format);
}
std::string WithPrecision(std::string_view format, int32_t digits) {
    std::string changed(format);
    size_t at = 0;
    for (const FormatSegment& part : ParseFormatText(format)) {
        if (part.isText || part.error || part.display.conversion == '.') continue;
        at = changed.find(part.text, at);
        if (at == std::string::npos) return changed;
        const std::string other = ConversionWithPrecision(part.display, digits);
        changed.replace(at, part.text.size(), other);
        // Skips the new text, which may be longer or shorter than the old one.
        at += other.size();
    }
    return changed;
}

MgErr SetNumLabelFormat(NumericLabel* label, std::string_view format, uint32_t* reply) {
    constexpr uint32_t kFormatChanged = 0x80000C00;
    *reply = 0;
    BasicObject* const control = label->owner;
    if (!control || !label->textRec) return kErrBadArg;
    if (format == (label->format ? TextOf(label->format) : std::string_view())) return kErrNone;
    if (!FormatSuitsType(format, SingleNumberType(control))) return kErrBadValue;
    const auto* const bytes = reinterpret_cast<const uint8_t*>(format.data());
    if (MgErr err = LStrFromPtr(&label->format, int32_t(format.size()), bytes)) return err;
    // Done before and after the change, to cover the old bounds and the new ones.
    oUpdate(label, 0);
    const Rect before = label->bounds;
    const void* const value = control->DataPtr(label, kDataShown);
    if (value) label->DisplayVal(nullptr, value, 0);
    label->Size(nullptr, 0);
    oUpdate(label, 0);
    if (Part* const radix = FindPart(control, kFormatPart)) oUpdate(radix, 0);
    SetHeapDocMod(label->heap, kFormatChanged);
    *reply = kReplyLookChanged | kReplyRedrawn;
    if (!DEqualRect(&before, &label->bounds)) {
        gPanelState.lastRect = before;
        *reply |= kReplyResized;
    }
    return kErrNone;
}

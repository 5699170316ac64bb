/*
 * Splits a format into plain bytes and conversions, checks it against the types of its values and
 * makes a default format where none is given. FormatReader does the splitting for checks as well
 * as for formatting and scanning, and its mode decides which parts of the language it reads. It
 * keeps its place, the conversion read last and the decimal separator, which holds from where it
 * is set to the end of the format. ChooseFormat answers a text together with the result of its
 * check, so a caller has to look at the error before using the text.
 */
#include "execsupp/FormatLanguage.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/Formatter.h"
#include "mgcore/Strings.h"
#include "tdcore/TDTag.h"
#include "typedesc/DSTM.h"

namespace {

constexpr int32_t kMostDigits = 4096;  // the highest width, precision and position

// The letter of each element in a default format; 0 when there is none.
char DefaultLetter(const TDImpPtr& type) {
    // Asked before the numbers, so that an enum is shown by its name and not as %d.
    if (IsTextType(type) || type.HasEnum() || type.IsBoolean()) return 's';
    if (type.IsTimestamp()) return 'T';
    if (type.IsInteger()) return 'd';
    return type.IsNumeric() ? 'f' : '\0';
}

MgErr CheckSpec(const FormatSpec& spec, const TDImpPtr& type) {
    if (spec.hasUnit && !type.HasUnits()) return kFormatWrongType;
    if (!spec.letter) return kFormatUnknownConversion;
    const bool isNumber = type.IsNumeric() || type.IsBoolean();
    bool fits;
    // Setting bit 0x20 folds upper case into lower case, and turns '[' into the value of its own
    // case label below. Where case matters, as for the T of time stamps, the letter itself is
    // compared.
    switch (spec.letter | 0x20) {
        case 'd':
        case 'u':
        case 'x':
        case 'o':
        case 'b':
        case 'f':
        case 'e':
        case 'g':
        case 'p':
            fits = isNumber;
            break;
        case 't':
            fits = (type.IsNumeric() && !type.IsComplex()) || (spec.letter == 'T' && type.IsTimestamp());
            break;
        case 's':
        case '[' | 0x20:
            fits = IsTextType(type) || type.HasEnum() || type.IsBoolean();
            break;
        default:
            return kFormatUnknownConversion;
    }
    return fits ? kErrNone : MgErr{kFormatWrongType};
}

MgErr CheckFormat(std::string_view format, const FormatValuesList& values, int32_t* badArg) {
    *badArg = 0;
    FormatReader reader(format, FormatReader::kToCheck);
    int32_t next = 0;
    bool hasPositions = false;
    for (FormatReader::Element element; (element = reader.Next()) != FormatReader::kEnd;) {
        if (element != FormatReader::kSpec) continue;
        const FormatSpec& spec = reader.Spec();
        // A position also moves the count for the conversions behind it: with three values, "%2$d
        // %d" takes the second and then the third.
        if (spec.position) {
            next = spec.position - 1;
            hasPositions = true;
        }
        // Errors of the count leave badArg at 0; errors of a conversion name its value, from 1.
        if (next >= values.Count()) return kFormatTooMany;
        next++;
        if (const MgErr err = CheckSpec(spec, values.Type(next - 1))) {
            *badArg = next;
            return err;
        }
    }
    // Values left over are an error unless a position occurred, as a format with positions may
    // skip some.
    return next < values.Count() && !hasPositions ? MgErr{kFormatTooFew} : kErrNone;
}

}  // namespace

FormatReader::FormatReader(std::string_view format, Use use)
    : m_at(format.data()),
      m_end(m_at + format.size()),
      m_use(use),
      m_decimalPoint(static_cast<char>(GetDecimalPointChar())) {}

FormatReader::Element FormatReader::Next() {
    while (m_at < m_end) {
        m_written = true;
        // The other bytes of a multi-byte character may look like the marks of a format.
        if (!m_literals && *m_at & 0x80)
            m_literals = static_cast<int32_t>(MBCharLength(m_at, static_cast<size_t>(m_end - m_at)));
        // Bytes of a multi-byte character pass unread, even one that equals a backslash or a
        // percent sign.
        if (m_literals) {
            m_literals--;
            m_byte = *m_at++;
            return kByte;
        }
        if (*m_at == '\\') {
            m_byte = ParseFormatEscape(&m_at, m_end);
            m_written = false;
            return kByte;
        }
        // A percent sign at the very end stands for itself, and a doubled one gives a single byte.
        if (*m_at != '%' || m_at + 1 == m_end || m_at[1] == '%') {
            m_byte = *m_at;
            m_at += m_byte == '%' && m_at + 1 < m_end ? 2 : 1;
            return kByte;
        }
        m_afterPercent = ++m_at;
        new (&m_spec) FormatSpec;  // made in its place: copying a new one would wait for the bytes just written
        // Digits without a "$" behind them are flags or a width, so reading starts again after the
        // percent sign. In "%5d" the 5 is read here, given back and read as the width.
        if (m_use != kToScan) {
            const int32_t position = Number();
            if (position && Following() == '$') {
                m_spec.position = position;
                m_at++;
            } else {
                m_at = m_afterPercent;
            }
        }
        // A separator is no element of its own: the loop goes on to what follows it.
        if (ParseDecimalSeparatorSpec(&m_at, m_end, &m_decimalPoint)) continue;
        ReadSpec();
        return kSpec;
    }
    return kEnd;
}

// Valid only after Next has answered kSpec, which set the place to return to.
void FormatReader::TakeAsText() {
    m_at = m_afterPercent;
    m_byte = '%';
    m_written = true;
}

int32_t FormatReader::Number() {
    // The limit is applied at each digit, so long numbers cannot overflow: 99999 goes through 999
    // to 4096 and stays there. No digits give 0.
    int32_t number = 0;
    for (; m_at < m_end && *m_at >= '0' && *m_at <= '9'; m_at++)
        number = std::min(number * 10 + *m_at - '0', kMostDigits);
    return number;
}

std::string_view FormatReader::Group(char close) {
    // Starts on the opening bracket. Within "<...>" a "%>" does not close the group. Without a
    // closing bracket the group runs to the end of the format.
    const char* const start = ++m_at;
    while (m_at < m_end && !(*m_at == close && !(close == '>' && m_at > start && m_at[-1] == '%'))) m_at++;
    const std::string_view text(start, static_cast<size_t>(m_at - start));
    if (m_at < m_end) m_at++;
    return text;
}

void FormatReader::ReadSpec() {
    FormatSpec& spec = m_spec;
    // Flags may come in any order and repeat. A leading 0 is taken here, so "%08d" has the zeros
    // flag and a width of 8.
    for (bool isFlag = true; isFlag; m_at += isFlag) {
        switch (Following()) {
            case '-':
                spec.left = true;
                break;
            case '+':
                spec.plus = true;
                break;
            case '0':
                spec.zeros = true;
                break;
            case '#':
                spec.trim = true;
                break;
            case '^':
                spec.caret = true;
                break;
            default:
                isFlag = false;
                break;
        }
    }
    spec.width = Number();
    if (Following() == '.' || Following() == '_') {
        spec.significant = *m_at++ == '_';
        // "%.f" asks for precision 0, but "%_f" leaves it as not given, since no number can have
        // zero significant digits.
        const bool hasDigits = IsDigit(Following());
        spec.precision = Number();
        if (spec.significant) spec.precision = hasDigits ? std::max(spec.precision, 1) : -1;
    }
    if (Following() == '{' && m_use != kToScan) {
        spec.hasUnit = true;
        spec.unit = Group('}').substr(0, 255);
    }
    if (Following() == '<') {
        spec.hasTime = true;
        spec.time = Group('>');
    }
    // Size letters have no effect. A check leaves an h in place, where it becomes the letter and
    // is refused as an unknown conversion.
    if (Following() == 'l' || Following() == 'L' || (Following() == 'h' && m_use != kToCheck)) m_at++;
    if (m_at == m_end) return;
    spec.letter = *m_at++;
    if (spec.letter != '[') return;
    // A "]" right at the start, or right after "^", belongs to the set: "%[^]a]" has the set
    // "^]a". Escapes are stepped over whole, so that their bytes do not end it.
    const char* const start = m_at;
    if (Following() == '^') m_at++;
    if (Following() == ']') m_at++;
    while (m_at < m_end && *m_at != ']')
        *m_at == '\\' ? static_cast<void>(ParseFormatEscape(&m_at, m_end)) : static_cast<void>(m_at++);
    spec.set = {start, static_cast<size_t>(m_at - start)};
    if (m_at < m_end) m_at++;
}

FormatOfOne::FormatOfOne(std::string_view format, FormatReader::Use use) : m_format(format) {
    FormatReader reader(format, use);
    if (reader.Next() != FormatReader::kSpec) return;
    m_spec = reader.Spec();
    // Read before the second call of Next, which may change the separator.
    m_decimalPoint = reader.DecimalPoint();
    m_isAlone = reader.Next() == FormatReader::kEnd;
}

ByteSet::ByteSet(std::string_view text) {
    const bool isComplement = text.starts_with('^');
    const char *at = text.data() + isComplement, *const end = text.data() + text.size();
    const auto member = [&] { return static_cast<uint8_t>(*at == '\\' ? ParseFormatEscape(&at, end) : *at++); };
    while (at < end) {
        const uint8_t first = member();
        uint8_t last = first;
        // A "-" at the very end is a member itself: "a-c-" holds a, b, c and "-".
        if (end - at > 1 && *at == '-') {
            at++;
            last = member();
        }
        // An int counts past 255, where a byte would wrap and never end the loop. A range that
        // runs backwards adds nothing.
        for (int c = first; c <= last; c++) m_members[c] = true;
    }
    if (isComplement)
        for (bool& one : m_members) one = !one;
}

const TDImpPtr& FormatValuesList::Type(int32_t i) const {
    return type ? *type : types->Get(args[i].type).type;
}

bool IsPlainNumber(const TDImpPtr& type) {
    // Relies on the type codes of these numbers forming one unbroken run.
    const uint32_t code = type.TypeCode();
    return code >= kTCInt8 && code <= kTCComplexExt;
}
bool IsTextType(const TDImpPtr& type) {
    return type.IsStringOrSubString() || type.IsTag() || type.IsPath() || type.IsTagRefnum();
}

MgErr MakeDefaultFormat(const FormatValuesList& values, int32_t* badArg, std::string* format) {
    *badArg = 0;
    format->clear();
    for (int32_t i = 0; i < values.Count(); i++) {
        const char letter = DefaultLetter(values.Type(i));
        if (!letter) {
            DbgMsg(kDWarnInternal) << "unhandled type";
            *badArg = i + 1;
            return kFormatWrongType;
        }
        if (i) *format += ' ';
        *format += '%';
        *format += letter;
    }
    // Each value but the first takes three characters, so 85 values (254) fit and 86 (257) do not.
    constexpr size_t kLongest = 255;
    return format->size() > kLongest ? MgErr{kFormatTooMany} : kErrNone;
}

MgErr ChooseFormat(LStrHandle given, const FormatValuesList& values, int32_t* badArg, std::string* format) {
    int32_t bad;
    const std::string_view text = TextOf(given);
    MgErr err;
    if (text.empty()) {
        err = MakeDefaultFormat(values, &bad, format);
    } else {
        *format = text;
        err = CheckFormat(text, values, &bad);
    }
    if (badArg) *badArg = bad;
    return err;
}

MgErr CheckFormatArgs(LStrHandle format, int32_t count, int32_t* badArg, const FormatArg* args, const DSTM* types) {
    int32_t bad;
    // A negative count is taken as no values, and badArg may be null.
    return CheckFormat(TextOf(format), {args, std::max(count, 0), types, nullptr, nullptr}, badArg ? badArg : &bad);
}

// The formatter. It allocates nothing: a number's text is built on the stack, and text goes straight to the caller's
// buffer. With positions ("%2$s") the format is read twice: first to learn the types of all arguments, which can only
// be fetched in their order, and then to write them.
#include <algorithm>
#include <cmath>
#include <cstdarg>

#include "mgcore/DebugStream.h"
#include "mgcore/FloatingPointSupport.h"
#include "mgcore/Formatter.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/NumToText.h"
#include "mgcore/Numerics.h"
#include "mgcore/PackedDecimal.h"
#include "mgcore/Path.h"
#include "mgcore/StringsPriv.h"

static char gDecimalPoint = '.';

int32_t GetDecimalPointChar() { return __atomic_load_n(&gDecimalPoint, __ATOMIC_RELAXED); }
void SetDecimalPointChar(int32_t c) { __atomic_store_n(&gDecimalPoint, static_cast<char>(c), __ATOMIC_RELAXED); }

char ParseFormatEscape(const char** cursor, const char* end) {
    const char* at = *cursor + 1;
    const auto hexValue = [&] {  // -1 for other characters than upper-case hexadecimal digits
        const char c = at < end ? *at : 0;
        return c >= '0' && c <= '9' ? c - '0' : c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
    };
    char result = '\\';
    if (const int first = hexValue(); first >= 0) {
        at++;
        const int second = hexValue();
        if (second >= 0) at++;
        result = static_cast<char>(second >= 0 ? 16 * first + second : first);
    } else if (at < end) {
        result = *at++;
        switch (result) {
            case 'b': result = '\b'; break;
            case 'f': result = '\f'; break;
            case 'n': result = '\n'; break;
            case 'r': result = '\r'; break;
            case 's': result = ' '; break;
            case 't': result = '\t'; break;
        }
    }
    *cursor = at;
    return result;
}

bool ParseDecimalSeparatorSpec(const char** cursor, const char* end, char* separator) {
    const char* at = *cursor;
    if (at == end || *at == '%' || *at == '[') return false;
    char found = static_cast<char>(GetDecimalPointChar());
    if (*at != ';') {
        found = *at == '\\' ? ParseFormatEscape(&at, end) : *at++;
        if (at == end || *at != ';' || !IsPunct(found)) return false;
    }
    *separator = found;
    *cursor = at + 1;
    return true;
}

namespace {

constexpr int32_t kMaxWidth = 4096;
constexpr int32_t kMaxPositions = 10;
constexpr int32_t kMaxPathText = 252;

struct Spec {
    bool left = false;
    char pad = ' ';
    int32_t width = 0;
    int32_t position = 0;    // 0 for none
    int32_t precision = -1;  // -1 for none
    int32_t type = 0;        // the type code of the number to which the argument points
    bool typeFromArgument = false;
    bool wide = false;  // the integer has 64 bits
    char conversion = 0;
};

// How an argument is fetched. Reports contain the numbers.
enum ArgumentKind : int8_t { kUnused = 0, kInt = -1, kInt32 = 3, kHalves = -3, kPointer = -2, kInt64 = 4, kReal = 10 };

union Argument {
    int64_t integer;
    double real;
    const void* pointer;
};

class Formatter {
public:
    Formatter(char* buffer, size_t limit, const char* format, int32_t length, va_list args)
        : m_buffer(buffer),
          m_limit(buffer ? limit : SIZE_MAX),
          m_format(format),
          m_end(format + std::max(length, 0)),
          m_separator(static_cast<char>(GetDecimalPointChar())) {
        va_copy(m_args, args);
    }
    ~Formatter() { va_end(m_args); }
    Formatter(const Formatter&) = delete;
    Formatter& operator=(const Formatter&) = delete;

    size_t Run() {
        if (!Pass() || m_mode != kPositional || !FetchSlots()) return m_length;
        m_length = 0;
        m_separator = static_cast<char>(GetDecimalPointChar());
        m_collecting = false;
        Pass();
        return m_length;
    }

private:
    enum Mode { kUndecided, kPlain, kPositional };

    void Put(const char* text, size_t n) {
        n = std::min(n, m_limit - m_length);
        if (m_buffer && n) std::memcpy(m_buffer + m_length, text, n);
        m_length += n;
    }
    void Put(char c) {
        if (m_length >= m_limit) return;
        if (m_buffer) m_buffer[m_length] = c;
        m_length++;
    }
    void Pad(char c, int64_t n) {
        if (n <= 0) return;
        const size_t count = std::min(static_cast<size_t>(n), m_limit - m_length);
        if (m_buffer) std::memset(m_buffer + m_length, c, count);
        m_length += count;
    }
    void PutNumber(int64_t value) {
        char text[24];
        Put(text, static_cast<size_t>(NumToStr(value, text, sizeof text, 10)));
    }

    // False when the format is wrong; earlier output stays.
    bool Pass() {
        const char* at = m_format;
        while (at < m_end && (m_length < m_limit || (m_collecting && m_mode == kPositional))) {
            const char* run = at;
            while (at < m_end && *at != '%' && *at != '\\' && static_cast<uint8_t>(*at) < 0x80) at++;
            if (at > run) {
                Put(run, static_cast<size_t>(at - run));
            } else if (static_cast<uint8_t>(*at) >= 0x80) {
                const size_t length = MBCharLength(at, static_cast<size_t>(m_end - at));
                Put(at, length);
                at += length;
            } else if (*at == '\\') {
                Put(ParseFormatEscape(&at, m_end));
            } else if (++at == m_end) {
                Put('%');
            } else if (*at == '%') {
                Put(*at++);
            } else if (!ParseDecimalSeparatorSpec(&at, m_end, &m_separator)) {
                Spec spec;
                if (!Parse(&at, &spec) || !CheckMode(spec) || !Convert(spec)) {
                    DbgMsg(kDAbort) << "Unknown Conversion";
                    return false;
                }
            }
        }
        return true;
    }

    int32_t ParseNumber(const char** at, int32_t highest) const {
        int64_t value = 0;
        for (; *at < m_end && **at >= '0' && **at <= '9'; ++*at)
            value = std::min<int64_t>(value * 10 + (**at - '0'), highest);
        return static_cast<int32_t>(value);
    }
    void ParseWidth(const char** at, Spec* spec) const {
        spec->left = *at < m_end && **at == '-';
        if (spec->left) ++*at;
        spec->pad = *at < m_end && **at == '0' ? '0' : ' ';
        spec->width = ParseNumber(at, kMaxWidth);
    }

    bool Parse(const char** cursor, Spec* spec) const {
        const char* at = *cursor;
        const auto has = [&](char c) { return at < m_end && *at == c; };
        ParseWidth(&at, spec);
        if (has('$')) {
            spec->position = spec->width;
            if (spec->position < 1 || spec->position > kMaxPositions) return false;
            at++;
            ParseWidth(&at, spec);
        }
        if (has('.')) {
            at++;
            spec->precision = ParseNumber(&at, INT32_MAX - 1);
        }
        if (has('{')) {
            if (!ParseType(&at, spec)) return false;
        } else if (has('I')) {
            at++;
            spec->wide = true;
        } else if (has('l')) {
            at++;
            spec->wide = has('l');
            if (spec->wide) at++;
        }
        if (at == m_end) return false;
        spec->conversion = *at++;
        *cursor = at;
        return true;
    }

    bool ParseType(const char** at, Spec* spec) const {
        static constexpr char kTypes[][3] = {"iB", "iW", "iL", "iQ", "uB", "uW", "uL",
                                             "uQ", "fS", "fD", "fX", "cS", "cD", "cX"};
        const char* text = *at + 1;
        if (m_end - text >= 2 && text[0] == '*' && text[1] == '}') {
            spec->typeFromArgument = true;
            *at = text + 2;
            return !spec->position;
        }
        if (m_end - text < 2) return false;
        for (int32_t i = 0; i < 14; i++)
            if (!std::memcmp(text, kTypes[i], 2)) spec->type = i + 1;
        text += 2;
        if (text < m_end && *text == '}') text++;
        *at = text;
        return spec->type != 0;
    }

    bool CheckMode(const Spec& spec) {
        const Mode mode = spec.position ? kPositional : kPlain;
        if (m_mode == kUndecided) m_mode = mode;
        if (m_mode == mode) return true;
        DbgMsg(kDPrintf) << "Can't mix ANSI and %n$ specifiers";
        return false;
    }

    static ArgumentKind KindOf(const Spec& spec) {  // kUnused for an unknown conversion
        const bool typed = spec.type || spec.typeFromArgument;
        switch (spec.conversion) {
            case 'd': case 'i': case 'u': case 'x': case 'o': case 'b':
                return typed ? kPointer : spec.wide ? kInt64 : kInt;
            case 'e': case 'E': case 'f': case 'F': case 'g': case 'G': return typed ? kPointer : kReal;
            case 'c': return spec.width == 4 ? kInt32 : kInt;
            case 'a': return kInt64;
            case 's': case 'p': case 'P': case 'H': case 'h': case 'z': case 'r': case 'R': return kPointer;
            case 'q': case 'Q': return kHalves;
        }
        return kUnused;
    }

    Argument Fetch(ArgumentKind kind) {
        Argument value{};
        if (kind == kInt64) value.integer = va_arg(m_args, int64_t);
        else if (kind == kReal) value.real = va_arg(m_args, double);
        else if (kind == kPointer) value.pointer = va_arg(m_args, const void*);
        else value.integer = va_arg(m_args, int32_t);
        return value;
    }

    bool Collect(const Spec& spec, ArgumentKind kind) {
        ArgumentKind& known = m_kinds[spec.position - 1];
        if (known != kUnused && known != kind) {
            DbgMsg(kDPrintf) << "Parameter " << spec.position - 1 << " type info [" << int32_t{kind}
                             << "] redefined (was [" << int32_t{known} << "])";
            return false;
        }
        known = kind;
        return true;
    }

    bool FetchSlots() {
        int32_t last = kMaxPositions;
        while (last && m_kinds[last - 1] == kUnused) last--;
        for (int32_t i = 0; i < last; i++) {
            if (m_kinds[i] == kUnused) {
                DbgMsg(kDPrintf) << "Not all parameters between 1 and " << i + 1 << " specified";
                return false;
            }
            m_values[i] = Fetch(m_kinds[i]);
        }
        return true;
    }

    bool Convert(Spec& spec) {
        const ArgumentKind kind = KindOf(spec);
        if (kind == kUnused) return false;
        if (m_mode == kPositional && m_collecting) return Collect(spec, kind);
        if (spec.typeFromArgument) spec.type = va_arg(m_args, int32_t) & 0xFFFF;
        const Argument value = m_mode == kPositional ? m_values[spec.position - 1] : Fetch(kind);

        const void* pointer = value.pointer;
        switch (spec.conversion) {
            case 'c': PutCharacters(spec, static_cast<uint32_t>(value.integer)); break;
            case 's': PutCString(spec, static_cast<const char*>(pointer)); break;
            case 'p':
                if (!spec.wide && !spec.type) {
                    if (pointer) PutText(spec, ViewOf(static_cast<ConstPStr>(pointer)));
                    break;
                }
                [[fallthrough]];
            case 'P': PutText(spec, ViewOf(static_cast<const LStr*>(pointer))); break;
            case 'H': PutText(spec, ViewOf(static_cast<LStrHandle>(const_cast<void*>(pointer)))); break;
            case 'h':
                if (pointer) PutText(spec, *static_cast<const TextView*>(pointer));
                break;
            case 'z': PutPath(static_cast<Path>(const_cast<void*>(pointer))); break;
            case 'a': PutAddress(static_cast<uint64_t>(value.integer)); break;
            case 'Q': Put("hv", 2); [[fallthrough]];
            case 'q': PutPoint(static_cast<uint32_t>(value.integer)); break;
            case 'R': Put("tlbr", 4); [[fallthrough]];
            case 'r': PutRectangle(static_cast<const int16_t*>(pointer)); break;
            default: PutNumber(spec, kind, value);
        }
        return true;
    }

    void PutPadded(const Spec& spec, const char* text, int64_t length) {
        if (!spec.left) Pad(spec.pad, spec.width - length);
        Put(text, static_cast<size_t>(length));
        if (spec.left) Pad(' ', spec.width - length);
    }

    void PutText(const Spec& spec, const TextView& text) {
        if (!spec.precision) return;
        const int32_t length = spec.precision > 0 ? std::min(spec.precision, text.length) : text.length;
        PutPadded(spec, reinterpret_cast<const char*>(text.bytes), std::max(length, 0));
    }
    void PutCString(const Spec& spec, const char* text) {
        if (!spec.precision) return;
        if (!text) text = "";
        PutPadded(
            spec, text,
            static_cast<int64_t>(strnlen(text, spec.precision > 0 ? static_cast<size_t>(spec.precision) : SIZE_MAX)));
    }

    void PutCharacters(const Spec& spec, uint32_t value) {
        char bytes[4];
        std::memcpy(bytes, &value, 4);
        Put(bytes, spec.width == 2 || spec.width == 4 ? static_cast<size_t>(spec.width) : 1);
    }
    void PutAddress(uint64_t value) {
        char text[18] = {'0', 'x'};
        for (int i = 17; i > 1; i--, value >>= 4) text[i] = static_cast<char>(HexChar(static_cast<int32_t>(value)));
        Put(text, sizeof text);
    }
    void PutPoint(uint32_t value) {
        Put('(');
        PutNumber(static_cast<int16_t>(value >> 16));
        Put(',');
        PutNumber(static_cast<int16_t>(value));
        Put(')');
    }
    void PutRectangle(const int16_t* sides) {
        for (int i = 0; i < 4; i++) {
            Put(i ? ", " : "(", i ? 2 : 1);
            PutNumber(sides ? sides[i] : 0);
        }
        Put(')');
    }

    void PutPath(Path path) {
        if (!path) return Put("NULL", 4);
        struct {
            int32_t count;
            uint8_t text[kMaxPathText];
        } buffer;
        const auto text = reinterpret_cast<LStrPtr>(&buffer);
        buffer.count = -1;
        if (FPathToText(path, text)) return;
        if (buffer.count > kMaxPathText) {
            const TextView tooLong = ViewOf(GetPathTooLongText());
            Put(reinterpret_cast<const char*>(tooLong.bytes), static_cast<size_t>(tooLong.length));
        } else if (!FPathToText(path, text)) {
            Put(reinterpret_cast<const char*>(buffer.text), static_cast<size_t>(buffer.count));
        }
    }

    void PutNumber(const Spec& spec, ArgumentKind kind, const Argument& value) {
        // The type of an argument that is passed by value follows from its kind.
        const int32_t type = kind == kPointer ? spec.type
                             : kind == kReal  ? kNumDouble
                             : kind == kInt64 ? kNumI64
                                              : kNumI32;
        const void* number = kind == kPointer ? value.pointer : &value;
        char text[kNumTextSize];
        const int32_t length =
            NumToTextEx(number, type, CodeFor(spec, type, number), text, sizeof text, m_separator, nullptr);
        if (!spec.left && spec.pad == '0' && text[0] == '-' && length) {
            Put('-');
            Pad('0', spec.width - length);
            Put(text + 1, static_cast<size_t>(length - 1));
        } else {
            PutPadded(spec, text, length);
        }
    }

    static int32_t CodeFor(const Spec& spec, int32_t type, const void* number) {
        switch (spec.conversion) {
            case 'd': case 'i': return kDecimalCode;
            case 'u': return kUnsignedCode;
            case 'x': return kHexCode;
            case 'o': return kOctalCode;
            case 'b': return kBinaryCode;
            case 'f': case 'F':
                if (FitsFixed(spec, type, number))
                    return FixedForm(spec.precision < 0 ? 6 : std::min(spec.precision, 63));
        }
        const int32_t digits = spec.precision >= 0 ? spec.precision + 1 : spec.width < 7 ? 7 : spec.width - 5;
        return ExponentForm(std::min(digits, 17));
    }

    // The number of decimal places between the separator and the number's first digit, on either side.
    static int32_t Magnitude(long double value) {
        value = std::fabs(value);
        if (value >= 1 && value < 1e18L) return CountDigits(static_cast<uint64_t>(value)) - 1;
        if (value == 0 || (value > 0.1L && value < 1)) return 0;
        return static_cast<int32_t>(std::fabs(std::log10(value)));
    }

    static bool FitsFixed(const Spec& spec, int32_t type, const void* number) {
        if (!number) return true;
        const int32_t limit = spec.width ? spec.width - 1 : 18;
        if (limit == 18 && type == kNumDouble) {  // a fast path for the usual case
            double value;
            std::memcpy(&value, number, sizeof value);
            if (std::fabs(value) >= 1e-15 && std::fabs(value) < 1e15) return true;
        }
        const auto [re, im] = X87LoadNumeric(type, number);
        if (!std::isfinite(re)) return limit > 2;
        int32_t need = Magnitude(re) + 1 + (re < 0);
        if (NumTypeClass(type) == kNumClassComplex && std::isfinite(im))
            need += im == 0 ? 5 : Magnitude(im) + 4 + (im < 0);
        return need <= limit;
    }

    char* m_buffer;  // null: only counts
    size_t m_limit;
    size_t m_length = 0;
    const char* m_format;
    const char* m_end;
    char m_separator;
    Mode m_mode = kUndecided;
    bool m_collecting = true;  // during the first pass over a format with positions
    va_list m_args;
    ArgumentKind m_kinds[kMaxPositions] = {};  // indexed by position
    Argument m_values[kMaxPositions];          // fetched between the two passes
};

size_t FormatText(char* buffer, size_t limit, const char* format, int32_t length, va_list args) {
    return Formatter(buffer, limit, format, length, args).Run();
}

int32_t FormatIntoPStr(PStr p, const char* format, int32_t length, va_list args) {
    p[0] = static_cast<uint8_t>(FormatText(reinterpret_cast<char*>(p + 1), kMaxPStrLength, format, length, args));
    return p[0];
}

int32_t FormatAndTerminate(char* buffer, const char* format, int32_t length, va_list args) {
    const size_t result = FormatText(buffer, SIZE_MAX, format, length, args);
    if (buffer) buffer[result] = 0;
    return static_cast<int32_t>(result);
}

const char* TextOf(ConstPStr p) { return reinterpret_cast<const char*>(p + 1); }

}  // namespace

int32_t SPrintfv(char* buffer, int32_t size, const char* format, int32_t formatLength, va_list args) {
    const size_t limit = size == -1 ? SIZE_MAX : static_cast<uint32_t>(size);
    return static_cast<int32_t>(FormatText(buffer, limit, format, formatLength, args));
}

// Evaluates a formatting expression with the arguments behind the last named parameter.
#define WITH_ARGS(last, expression)    \
    va_list args;                      \
    va_start(args, last);              \
    const int32_t result = expression; \
    va_end(args);                      \
    return result

int32_t SPrintf(char* buffer, const char* format, ...) {
    WITH_ARGS(format, FormatAndTerminate(buffer, format, static_cast<int32_t>(StrLen(format)), args));
}
int32_t SPrintfp(char* buffer, ConstPStr format, ...) {
    WITH_ARGS(format, FormatAndTerminate(buffer, TextOf(format), format[0], args));
}
int32_t PPrintf(PStr p, const char* format, ...) {
    WITH_ARGS(format, FormatIntoPStr(p, format, static_cast<int32_t>(StrLen(format)), args));
}
int32_t PPrintfp(PStr p, ConstPStr format, ...) {
    WITH_ARGS(format, FormatIntoPStr(p, TextOf(format), format[0], args));
}

static int32_t FormatLimited(char* buffer, int32_t size, const char* format, va_list args) {
    const int32_t length = SPrintfv(buffer, size, format, static_cast<int32_t>(StrLen(format)), args);
    if (buffer && size) buffer[length == size ? length - 1 : length] = 0;
    return length;
}
int32_t SPrintfN(char* buffer, int32_t size, const char* format, ...) {
    WITH_ARGS(format, FormatLimited(buffer, size, format, args));
}

static MgErr FormatIntoLStr(LStrHandle h, const char* format, va_list args) {
    const int32_t formatLength = static_cast<int32_t>(StrLen(format));
    const size_t length = FormatText(nullptr, SIZE_MAX, format, formatLength, args);
    if (length > kMaxLStrLength) return kErrNoMemory;
    if (MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(h), kLStrHeaderSize + length)) return err;
    (*h)->cnt = static_cast<int32_t>(length);
    if (FormatText(reinterpret_cast<char*>((*h)->str), length, format, formatLength, args) != length)
        DbgMsg(kDAbort) << "LStrPrintf: the text's length has changed";
    return kErrNone;
}
MgErr LStrPrintf(LStrHandle h, const char* format, ...) { WITH_ARGS(format, FormatIntoLStr(h, format, args)); }

static UHandle FormatIntoHandle(UHandle text, const char* format, va_list args) {
    const int32_t formatLength = static_cast<int32_t>(StrLen(format));
    const size_t length = FormatText(nullptr, SIZE_MAX, format, formatLength, args);
    if (!text)
        text = DSNewHandle(length + 1);
    else if (DSSetHandleSize(text, length + 1))
        return text;
    if (!text) return nullptr;
    const size_t written = FormatText(reinterpret_cast<char*>(*text), length, format, formatLength, args);
    (*text)[std::min(written, length)] = 0;
    return text;
}
UHandle HPrintf(UHandle text, const char* format, ...) {
    va_list args;
    va_start(args, format);
    text = FormatIntoHandle(text, format, args);
    va_end(args);
    return text;
}

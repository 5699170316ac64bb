// The language of formats, qxrt/TextFunctions.h, and its engines. They agree on what a conversion is; formatting shows
// what it can of one that does not suit its value, and scanning reads neither positions nor units.
#pragma once
#include <string>

#include "execsupp/TextResults.h"
#include "mgcore/StringUtils.h"
#include "qxrt/TextFunctions.h"
#include "tdcore/TDImpPtr.h"

struct FormatSpec {
    char letter = 0;       // '[' for a set; 0 when the format ends before it
    int32_t position = 0;  // which value, from 1; 0 for the next one
    bool left = false, plus = false, zeros = false, trim = false, caret = false;
    int32_t width = 0;       // 0 when not given
    int32_t precision = -1;  // -1 when not given
    bool significant = false;
    bool hasUnit = false, hasTime = false;
    std::string_view unit, time, set;  // what stands between the brackets; the set with its escapes
};

// Walks through a format. Each call of Next answers one element.
class FormatReader {
public:
    enum Element { kEnd, kByte, kSpec };
    enum Use { kToCheck, kToFormat, kToScan };
    FormatReader(std::string_view format, Use use);
    Element Next();  // may change the decimal separator
    char Byte() const { return m_byte; }
    bool WasWritten() const { return m_written; }  // false when it came from an escape
    const FormatSpec& Spec() const { return m_spec; }
    char DecimalPoint() const { return m_decimalPoint; }
    char Following() const { return m_at < m_end ? *m_at : '\0'; }
    std::string_view Rest() const { return {m_at, static_cast<size_t>(m_end - m_at)}; }
    void TakeAsText();  // makes text of the conversion from Next: Byte is its percent sign, the others follow

private:
    void ReadSpec();
    int32_t Number();
    std::string_view Group(char close);

    const char *m_at, *m_end, *m_afterPercent = nullptr;
    const Use m_use;
    int32_t m_literals = 0;  // bytes left of a character
    char m_decimalPoint, m_byte = 0;
    bool m_written = false;
    FormatSpec m_spec;
};

// The bytes of a set such as "a-z" or "^,": escapes and ranges count, and a "]" that comes first.
class ByteSet {
public:
    explicit ByteSet(std::string_view text);
    bool Has(char c) const { return m_members[static_cast<uint8_t>(c)]; }

private:
    bool m_members[256] = {};
};

// The values of a format: a list, or a single one when type is set.
struct FormatValuesList {
    const FormatArg* args = nullptr;
    int32_t count = 0;
    const DSTM* types = nullptr;
    const TDImpPtr* type = nullptr;
    void* value = nullptr;  // read only for formatting

    const TDImpPtr& Type(int32_t i) const;
    void* Data(int32_t i) const { return type ? value : args[i].data; }
    int32_t Count() const { return type ? 1 : count; }
};

MgErr MakeDefaultFormat(const FormatValuesList& values, int32_t* badArg, std::string* format);
// Gets a checked format: the given one, or the default format when that is empty. Answers the error codes of the nodes.
MgErr ChooseFormat(LStrHandle given, const FormatValuesList& values, int32_t* badArg, std::string* format);

// Appends the formatted values to out. For files, line ends of all kinds within strings become those of the system.
// kErrNoMemory when memory runs out.
MgErr FormatValues(std::string_view format, const FormatValuesList& values, bool forFile, std::string* out);

// Formats one value with a conversion that was read before. Throws std::bad_alloc.
void FormatValue(const FormatSpec& spec, const TDImpPtr& type, const void* value, char decimalPoint, std::string* out);

// Writes a time stamp, or seconds of a type that is not complex. A value that is no time, such as NaN, is written as a
// number.
void TimeValueToText(std::string_view expandedFormat, const TDImpPtr& type, const void* value, bool utc,
                     char decimalPoint, std::string* out);

struct ScanResult {
    MgErr status = kErrNone;
    int32_t badArg = 0;    // the first value that was not read, from 1
    bool tookAll = false;  // the last value ends where the text does, and might go on
    MgErr ForNode() const {
        const bool namesArg = status == kErrBadArg || status == kErrEOF || status == kScanMismatch;
        return namesArg ? -status : status;
    }
};
// Reads from the front of the text, which moves behind what was read. defaults: one address for each value, each may be
// null. forFile: the text is what was read of a file so far.
ScanResult ScanValues(std::string_view format, const FormatValuesList& values, const void* const* defaults,
                      bool forFile, std::string_view* text);

// A format for many values, one at a time. It is read only once when it is a conversion and nothing else.
class FormatOfOne {
public:
    FormatOfOne(std::string_view format, FormatReader::Use use);  // the caller keeps the text of the format
    MgErr Write(const TDImpPtr& type, const void* value, std::string* out) const;
    void Scan(std::string_view text, const TDImpPtr& type, void* value,
              const DSTM* types) const;  // stores the default value when nothing fits

private:
    const std::string_view m_format;
    FormatSpec m_spec;
    char m_decimalPoint = '.';
    bool m_isAlone = false;
};

// What displays and formats share about text values.
bool IsPlainNumber(const TDImpPtr& type);           // without a unit, names or a fixed point
bool IsTextType(const TDImpPtr& type);              // a string, a part of one, a tag, a path, or a refnum by its name

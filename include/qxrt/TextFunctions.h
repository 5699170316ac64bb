/* The text functions of running programs: formatting, scanning, tables, tokens, patterns. Strings are handles, null for
 * an empty one; a result goes into the variable whose address is given. Results are error codes unless a line says
 * otherwise.
 *
 *     ATime128 now;
 *     LStrHandle clock = NULL; // text: "%H:%M"
 *     GetCurrentATime128(&now);
 *     if (!FormatDateTimeString(text, 84, &now, 0, &clock)) printf("%.*s\n", (*clock)->cnt, (*clock)->str);
 *
 * Formats are text with conversions %[n$][-+#^0][width][.precision][{unit}][<time format>]letter:
 *
 *   d u x o b    integers                          f e g p   reals: fixed, exponent, either, with a prefix as in "1.5k"
 *   s [a-z]      text, names of items, TRUE        t T       durations and times
 *
 * "_" in place of "." counts significant digits, "#" drops zeros at the end, "^" makes exponents multiples of 3. "%,;"
 * makes the comma the decimal separator and "%;" restores the usual one. A backslash begins an escape: \n \t \s \41. An
 * empty format stands for the usual one of each value. */
#ifndef QXRT_TEXTFUNCTIONS_H
#define QXRT_TEXTFUNCTIONS_H

#include "qxrt/Arrays.h"
#include "qxrt/Time.h"

/* A value of a node: its type by its index, and where it lies. */
typedef struct {
    uint32_t type;
    uint32_t padding;
    void* data;
} FormatArg;

/* What a format and its values don't agree in. */
enum {
    kFormatWrongType = 81,
    kFormatUnknownConversion = 82,
    kFormatTooFew = 83, /* fewer conversions than values */
    kFormatTooMany = 84,
    kScanMismatch = 85
};

/* Nodes answer these negated, and in *badArg the number of the value, from 1, or 0. The output is empty then. It may be
 * the same variable as the initial string. */
QX_EXPORT MgErr CheckFormatArgs(LStrHandle format, int32_t count, int32_t* badArg, const FormatArg* args,
                                const DSTM* types);
QX_EXPORT MgErr DoStrPrintfNode(LStrHandle format, LStrHandle initial, LStrHandle* output, int32_t count,
                                int32_t* badArg, const FormatArg* args, const DSTM* types);
/* defaults: the address of a default value for each output, or null. Outputs that were not reached keep what they hold
 * when they have one and are cleared else. rest and nextOffset may be null. */
QX_EXPORT MgErr DoStrScanfNode(LStrHandle format, LStrHandle input, LStrHandle* rest, int32_t offset,
                               int32_t* nextOffset, int32_t count, int32_t* badArg, const void* const* defaults,
                               const FormatArg* args, const DSTM* types);
/* The same with files: "file, isPath" and refnum as in qxrt/FileIO.h. Line ends within strings become those of the
 * system. Scanning starts at the file's position, and leaves it behind what was read. Errors of the file are negated
 * too. */
QX_EXPORT MgErr DoFilPrintfNode(LStrHandle format, uint64_t file, int32_t isPath, uint32_t* refnum, int32_t count,
                                int32_t* badArg, const FormatArg* args, const DSTM* types);
QX_EXPORT MgErr DoFilScanfNode(LStrHandle format, uint64_t file, int32_t isPath, uint32_t* refnum, int32_t count,
                               int32_t* badArg, const void* const* defaults, const FormatArg* args, const DSTM* types);
/* One value behind a text, and one from the front of a text. The rest is a SubStringRec when restIsView is not 0, else
 * the variable of a string, or null. */
QX_EXPORT MgErr FormatConcat(int32_t initialLength, const uint8_t* initial, const DSTM* types, uint32_t type,
                             const void* value, int32_t formatLength, const uint8_t* format, LStrHandle* output);
QX_EXPORT MgErr FormatStrip(int32_t length, const uint8_t* text, const DSTM* types, uint32_t type,
                            const void* defaultValue, void* value, int32_t formatLength, const uint8_t* format,
                            void* rest, int32_t restIsView);
/* A time as the locale, or a format such as "%H:%M %x", writes it. typeCode: 84 for a time stamp, else a number's. */
QX_EXPORT MgErr FormatDateTimeString(LStrHandle format, int32_t typeCode, const void* value, int32_t utc,
                                     LStrHandle* output);
/* The other way, in local time, from *offset on, which moves behind what was read. The time keeps what the text lacks.
 * 1 when there is no such time in the text. */
QX_EXPORT MgErr TextToAbsTimeFromG(LStrHandle format, LStrHandle text, int32_t* offset, ATime128* time);

/* Arrays as lines of text with a delimiter, a tab when there is none, and back. "type" names the array's type. Of
 * several delimiters, in an array of strings, the longest that fits counts. Fields that are no value of the type get
 * the default one. */
QX_EXPORT MgErr ArrayToTable(const SliceRec* array, const DSTM* types, uint32_t type, int32_t formatLength,
                             const uint8_t* format, LStrHandle* output, int32_t delimiterLength,
                             const uint8_t* delimiter);
QX_EXPORT MgErr TableToArray(int32_t length, const uint8_t* text, int32_t formatLength, const uint8_t* format,
                             const DSTM* types, uint32_t type, UHandle* array, int32_t delimiterLength,
                             const void* delimiter, int32_t delimiterIsArray);

/* The next token at *offset, which moves behind it and one delimiter, or to -1 at the end. operators may hold %d, %f,
 * %x, %o, %b, %e, %g and %s for numbers and names. *index: that of the operator, -1 for other text, -2 for none.
 * Without delimiters blanks separate. cache is not used. */
QX_EXPORT MgErr TokenizeString(const uint8_t* text, int32_t length, UHandle delimiters, UHandle operators,
                               int32_t* offset, int32_t allowEmpty, LStrHandle* token, int32_t* index, void* cache);

/* Patterns: . * + ? [a-z] [~a-z] [^a-z] ^ $ and \ for escapes; compiled first. The bits of views make before, match and
 * after SubStringRecs in place of variables of strings. *next: the offset behind the match, or -1. */
QX_EXPORT MgErr MakePattern(int32_t length, const uint8_t* pattern, LStrHandle* compiled);
QX_EXPORT MgErr MatchPattern(LStrHandle compiled, int32_t length, const uint8_t* text, int32_t offset, void* before,
                             void* match, void* after, int32_t* next, int32_t views);
QX_EXPORT int32_t LexClass(int32_t c); /* 1 control, 2 blank, 3 digit, 4 upper, 5 lower, 6 mark, 0 not ASCII */

/* Perl-compatible regular expressions. Negative results: -4600 less the number of a mistake in the pattern, -4600 alone
 * for other failures, -4701 when the search would take too much; and -4702, a warning: the pattern ended at a byte of
 * 0. Offsets count bytes. result is a handle to 32-bit numbers: their count, then start and end of the match and of
 * each group, -1 for what took no part and without a match. With literal the pattern is plain text. */
QX_EXPORT MgErr MatchRegExp(LStrHandle pattern, LStrHandle subject, int32_t caseless, int32_t multiLine,
                            int32_t literal, int32_t start, UHandle result);
/* The pattern's handle gets a 0 behind its text, and no copy is made. */
QX_EXPORT MgErr MatchRegExpEfficient(LStrHandle pattern, LStrHandle subject, int32_t caseless, int32_t multiLine,
                                     int32_t start, UHandle result);
QX_EXPORT MgErr EscapeRegExp(LStrHandle text); /* so that it matches itself */
/* In the replacement $1 or ${1} stands for a group, and a backslash takes the meaning from what follows. count and next
 * may be null; next gets the offset where another search would begin, -1 without a replacement. */
QX_EXPORT MgErr RegExpReplace(LStrHandle pattern, LStrHandle replacement, LStrHandle* subject, int32_t caseless,
                              int32_t multiLine, int32_t literal, int32_t start, int32_t all, int32_t* count,
                              int32_t* next);

/* Parts of strings. A rest is a SubStringRec when restIsView is not 0, else the variable of a string, or null. */
QX_EXPORT MgErr IndexStrip(int32_t length, const uint8_t* text, const SliceRec* prefixes, int32_t* index, void* rest,
                           int32_t restIsView); /* the first of the strings with which the text begins, or -1 */
QX_EXPORT MgErr SelectStrip(int32_t length, const uint8_t* text, int32_t trueLength, const uint8_t* trueText,
                            int32_t falseLength, const uint8_t* falseText, uint8_t* selection, void* rest,
                            int32_t restIsView);
QX_EXPORT MgErr IndexLineConcat(int32_t baseLength, const uint8_t* base, int32_t line, int32_t length,
                                const uint8_t* text, LStrHandle* output);
QX_EXPORT int32_t GetNextCharacter(LStrHandle text, int32_t offset, LStrHandle* character); /* the offset behind it */
QX_EXPORT int32_t SubStrCmp(const SubStringRec* a, const SubStringRec* b);
QX_EXPORT int32_t SubStrEqual(const SubStringRec* a, const SubStringRec* b);
QX_EXPORT MgErr LocaleAwareStringArraySort(LStrHandle* first, int64_t count, int64_t stride); /* bytes between two */

/* Numbers at the right of a field; width 0 for the text alone. type: the code of a number. localise: with the decimal
 * separator of the process, else with a point. */
QX_EXPORT MgErr RTMakeIntStr(int16_t width, int16_t type, void* value, LStrHandle* output, int32_t radix,
                             int32_t isSigned);
QX_EXPORT MgErr RTMakeFraStr(int16_t width, int16_t precision, int32_t localise, LStrHandle* output, int32_t type,
                             const void* value);
QX_EXPORT MgErr RTMakeExpStr(int16_t width, int16_t precision, int32_t localise, LStrHandle* output, int32_t type,
                             const void* value);
QX_EXPORT MgErr RTMakeEngStr(int16_t width, int16_t precision, int32_t localise, LStrHandle* output, int32_t type,
                             const void* value);
QX_EXPORT MgErr RTMakeStrTDR(const DSTM* types, uint32_t type, const void* value, int16_t width, int32_t code,
                             int32_t localise, LStrHandle* output);

/* Numbers at the front of a text; the pointer moves behind them. The last two answer whether the value fits. */
QX_EXPORT int64_t DecStrToNum(const char** text, int32_t length, int32_t type);
QX_EXPORT int64_t UDecStrToNum(const char** text, int32_t length, int32_t type);
QX_EXPORT int64_t HexStrToNum(const char** text, int32_t length, int32_t type);
QX_EXPORT int64_t OctStrToNum(const char** text, int32_t length, int32_t type);
QX_EXPORT int64_t RTStrToNum64(const char** text, int64_t length, int32_t type, int32_t radix, int32_t isUnsigned,
                               void* value);
QX_EXPORT int32_t RTSciStrToNum(const char** text, int32_t length, int32_t localise, int32_t typeAndSI, void* value);
QX_EXPORT MgErr RTStrToNumTDR(const char** text, int32_t length, int32_t code, int32_t localise, const DSTM* types,
                              uint32_t type, void* value);

/* Strings of other code. Bit 0 of the flags: with a length byte in front, else with a 0 behind. Bit 1: other is the
 * string itself, else a handle, or the variable of one that is made. The Inner forms are such a string as the text of a
 * string. */
QX_EXPORT MgErr LStrToXStr(LStrHandle text, void* other, uint32_t flags);
QX_EXPORT MgErr XStrToLStr(const void* other, LStrHandle* text, uint32_t flags);
QX_EXPORT MgErr LStrToInnerLStrXStr(LStrHandle text, LStrHandle* inner, uint32_t flags);
QX_EXPORT MgErr InnerLStrXStrToLStr(LStrHandle inner, LStrHandle* text, uint32_t flags);

/* A number as text, without a zero byte at the end; the length. Types are those of qxrt/Numerics.h. format: 64 an
 * integer, 65 one without sign, 66 to 68 hexadecimal, octal and binary; -n: n digits behind the separator, at most 63;
 * n: as "1.5E+2", with n digits in all. */
QX_EXPORT int32_t NumToText(const void* value, int32_t type, int16_t format, char* text, int32_t size);

#endif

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

/* A value of a node: the index of its type, and its address. */
typedef struct {
    uint32_t type;
    uint32_t padding;
    void* data;
} FormatArg;

/* Errors of a format, or of its values. */
enum {
    kFormatWrongType = 81,
    kFormatUnknownConversion = 82,
    kFormatTooFew = 83, /* fewer conversions than values */
    kFormatTooMany = 84,
    kScanMismatch = 85
};

/* Nodes answer these errors as negative numbers; *badArg gets the number of the value, from 1, or 0. After an error
 * the output is empty. It may be the same variable as the initial string. */
QX_EXPORT MgErr CheckFormatArgs(LStrHandle format, int32_t count, int32_t* badArg, const FormatArg* args,
                                const DSTM* types);
QX_EXPORT MgErr DoStrPrintfNode(LStrHandle format, LStrHandle initial, LStrHandle* output, int32_t count,
                                int32_t* badArg, const FormatArg* args, const DSTM* types);
/* Scans a string. defaults: the address of a default value for each output, or null. Outputs that aren't reached are
 * unchanged if they have a default value, and otherwise cleared. rest and nextOffset may be null. */
QX_EXPORT MgErr DoStrScanfNode(LStrHandle format, LStrHandle input, LStrHandle* rest, int32_t offset,
                               int32_t* nextOffset, int32_t count, int32_t* badArg, const void* const* defaults,
                               const FormatArg* args, const DSTM* types);
/* Write to files and scan them. "file, isPath" and refnum: see qxrt/FileIO.h. Line ends within strings are replaced
 * by those of the system. Scanning starts at the file's position, and moves it behind what was read. Errors of the
 * file are negative, too. */
QX_EXPORT MgErr DoFilPrintfNode(LStrHandle format, uint64_t file, int32_t isPath, uint32_t* refnum, int32_t count,
                                int32_t* badArg, const FormatArg* args, const DSTM* types);
QX_EXPORT MgErr DoFilScanfNode(LStrHandle format, uint64_t file, int32_t isPath, uint32_t* refnum, int32_t count,
                               int32_t* badArg, const void* const* defaults, const FormatArg* args, const DSTM* types);
/* Append one value to a text, and read one value from the beginning of a text. rest: a SubStringRec if restIsView
 * isn't 0, otherwise the variable of a string; may be null. */
QX_EXPORT MgErr FormatConcat(int32_t initialLength, const uint8_t* initial, const DSTM* types, uint32_t type,
                             const void* value, int32_t formatLength, const uint8_t* format, LStrHandle* output);
QX_EXPORT MgErr FormatStrip(int32_t length, const uint8_t* text, const DSTM* types, uint32_t type,
                            const void* defaultValue, void* value, int32_t formatLength, const uint8_t* format,
                            void* rest, int32_t restIsView);
/* Formats a time by the locale, or by a format such as "%H:%M %x". typeCode: 84 for a time stamp, otherwise that of
 * a number. */
QX_EXPORT MgErr FormatDateTimeString(LStrHandle format, int32_t typeCode, const void* value, int32_t utc,
                                     LStrHandle* output);
/* Reads a local time, starting at *offset, which moves behind it. Parts that the text doesn't contain are unchanged
 * in *time. 1 when the text contains no such time. */
QX_EXPORT MgErr TextToAbsTimeFromG(LStrHandle format, LStrHandle text, int32_t* offset, ATime128* time);

/* Convert arrays to lines of text with a delimiter, by default a tab, and back. type: that of the array. If there
 * are several delimiters, in an array of strings, the longest match counts. Fields that can't be read get the
 * default value. */
QX_EXPORT MgErr ArrayToTable(const SliceRec* array, const DSTM* types, uint32_t type, int32_t formatLength,
                             const uint8_t* format, LStrHandle* output, int32_t delimiterLength,
                             const uint8_t* delimiter);
QX_EXPORT MgErr TableToArray(int32_t length, const uint8_t* text, int32_t formatLength, const uint8_t* format,
                             const DSTM* types, uint32_t type, UHandle* array, int32_t delimiterLength,
                             const void* delimiter, int32_t delimiterIsArray);

/* Gives the next token. *offset moves behind it and one delimiter, or to -1 at the end. operators may contain %d,
 * %f, %x, %o, %b, %e, %g and %s for numbers and names. *index: the number of the operator, -1 for other text, -2 at
 * the end. Without delimiters tokens are separated by blanks. cache isn't used. */
QX_EXPORT MgErr TokenizeString(const uint8_t* text, int32_t length, UHandle delimiters, UHandle operators,
                               int32_t* offset, int32_t allowEmpty, LStrHandle* token, int32_t* index, void* cache);

/* Patterns with . * + ? [a-z] [~a-z] [^a-z] ^ $ and \ for escapes. They are compiled first. views: bits that make
 * before, match and after SubStringRecs instead of variables of strings. *next: the offset after the match, or -1. */
QX_EXPORT MgErr MakePattern(int32_t length, const uint8_t* pattern, LStrHandle* compiled);
QX_EXPORT MgErr MatchPattern(LStrHandle compiled, int32_t length, const uint8_t* text, int32_t offset, void* before,
                             void* match, void* after, int32_t* next, int32_t views);
QX_EXPORT int32_t LexClass(int32_t c); /* 1 control, 2 blank, 3 digit, 4 upper, 5 lower, 6 mark, 0 not ASCII */

/* Perl-compatible regular expressions. Negative results: -4600 minus the number of a mistake in the pattern, -4600
 * for other errors, -4701 when the search would take too much; and -4702, a warning: the pattern ended at a byte 0.
 * Offsets count bytes. result: a handle to 32-bit numbers: their count, then start and end of the match and of each
 * group, -1 for groups without a part in it, and when there is no match. literal: the pattern is plain text. */
QX_EXPORT MgErr MatchRegExp(LStrHandle pattern, LStrHandle subject, int32_t caseless, int32_t multiLine,
                            int32_t literal, int32_t start, UHandle result);
/* Doesn't copy the pattern, but writes a 0 behind its text. */
QX_EXPORT MgErr MatchRegExpEfficient(LStrHandle pattern, LStrHandle subject, int32_t caseless, int32_t multiLine,
                                     int32_t start, UHandle result);
QX_EXPORT MgErr EscapeRegExp(LStrHandle text); /* changes the text to a pattern that matches it */
/* Replaces matches. In the replacement $1 or ${1} stands for a group; a backslash removes the meaning of the next
 * character. count and next may be null; next gets the offset at which another search would begin, or -1 without a
 * replacement. */
QX_EXPORT MgErr RegExpReplace(LStrHandle pattern, LStrHandle replacement, LStrHandle* subject, int32_t caseless,
                              int32_t multiLine, int32_t literal, int32_t start, int32_t all, int32_t* count,
                              int32_t* next);

/* Parts of strings. A rest is a SubStringRec if restIsView isn't 0, otherwise the variable of a string; may be null.
 * IndexStrip: *index is that of the first prefix with which the text begins, or -1. */
QX_EXPORT MgErr IndexStrip(int32_t length, const uint8_t* text, const SliceRec* prefixes, int32_t* index, void* rest,
                           int32_t restIsView);
QX_EXPORT MgErr SelectStrip(int32_t length, const uint8_t* text, int32_t trueLength, const uint8_t* trueText,
                            int32_t falseLength, const uint8_t* falseText, uint8_t* selection, void* rest,
                            int32_t restIsView);
QX_EXPORT MgErr IndexLineConcat(int32_t baseLength, const uint8_t* base, int32_t line, int32_t length,
                                const uint8_t* text, LStrHandle* output);
/* Returns the offset after the character. */
QX_EXPORT int32_t GetNextCharacter(LStrHandle text, int32_t offset, LStrHandle* character);
QX_EXPORT int32_t SubStrCmp(const SubStringRec* a, const SubStringRec* b);
QX_EXPORT int32_t SubStrEqual(const SubStringRec* a, const SubStringRec* b);
/* Stride: the distance between two strings in bytes. */
QX_EXPORT MgErr LocaleAwareStringArraySort(LStrHandle* first, int64_t count, int64_t stride);

/* Format numbers, right-aligned in a field; width 0: no field. type: the code of a number. localise: uses the
 * decimal separator of the process, otherwise a point. */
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

/* Read numbers at the beginning of a text; the pointer moves behind them. The last two functions answer whether the
 * value fits. */
QX_EXPORT int64_t DecStrToNum(const char** text, int32_t length, int32_t type);
QX_EXPORT int64_t UDecStrToNum(const char** text, int32_t length, int32_t type);
QX_EXPORT int64_t HexStrToNum(const char** text, int32_t length, int32_t type);
QX_EXPORT int64_t OctStrToNum(const char** text, int32_t length, int32_t type);
QX_EXPORT int64_t RTStrToNum64(const char** text, int64_t length, int32_t type, int32_t radix, int32_t isUnsigned,
                               void* value);
QX_EXPORT int32_t RTSciStrToNum(const char** text, int32_t length, int32_t localise, int32_t typeAndSI, void* value);
QX_EXPORT MgErr RTStrToNumTDR(const char** text, int32_t length, int32_t code, int32_t localise, const DSTM* types,
                              uint32_t type, void* value);

/* Convert to strings of other programs, and back. Bit 0 of flags: the other string has a length byte in front,
 * otherwise a 0 at the end. Bit 1: other is the string itself; otherwise a handle, or the variable for a new one.
 * The Inner forms store such a string as the text of an LStr. */
QX_EXPORT MgErr LStrToXStr(LStrHandle text, void* other, uint32_t flags);
QX_EXPORT MgErr XStrToLStr(const void* other, LStrHandle* text, uint32_t flags);
QX_EXPORT MgErr LStrToInnerLStrXStr(LStrHandle text, LStrHandle* inner, uint32_t flags);
QX_EXPORT MgErr InnerLStrXStrToLStr(LStrHandle inner, LStrHandle* text, uint32_t flags);

/* Converts a number to text, without a 0 at the end, and returns the length. Types are those of qxrt/Numerics.h.
 * format: 64 an integer, 65 an unsigned one, 66 to 68 hexadecimal, octal and binary; -n: n digits after the
 * separator, at most 63; n: as in "1.5E+2", with n digits in total. */
QX_EXPORT int32_t NumToText(const void* value, int32_t type, int16_t format, char* text, int32_t size);

#endif

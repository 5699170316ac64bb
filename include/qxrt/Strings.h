/* Text: C strings, short strings (PStr), long strings in handles (LStrHandle), lists of them, and the formatter.
 *
 *     char line[64];
 *     SPrintfN(line, sizeof line, "%p: %d of %d", (ConstPStr) "\5pumps", 3, 7);
 *
 * Text is bytes. Comparisons answer a negative number, zero or a positive one; bytes compare unsigned, and of two texts
 * that agree as far as the shorter one goes, the shorter sorts first. The Case forms fold with ToLower, which follows
 * the C library's current locale. */
#ifndef QXRT_STRINGS_H
#define QXRT_STRINGS_H

#include <stdarg.h>

#include "qxrt/MgTypes.h"

/* Character classes; they look at the low byte of c. */
QX_EXPORT int32_t IsDigit(int32_t c); /* '0' to '9' only */
QX_EXPORT int32_t IsAlpha(int32_t c);
QX_EXPORT int32_t IsPunct(int32_t c);
QX_EXPORT int32_t IsLower(int32_t c);
QX_EXPORT int32_t IsUpper(int32_t c);
QX_EXPORT int32_t ToLower(int32_t c);
QX_EXPORT int32_t ToUpper(int32_t c);
QX_EXPORT int32_t HexChar(int32_t v); /* upper-case digit of the low four bits */

/* C strings */
QX_EXPORT uint32_t StrLen(const char* s);
QX_EXPORT char* StrCpy(char* dst, const char* src);
QX_EXPORT uint32_t StrCat(char* dst, const char* src);                /* returns the new length */
/* Fills dst up with zeros; no terminator when src has n or more bytes. */
QX_EXPORT char* StrNCpy(char* dst, const char* src, int32_t n);
QX_EXPORT int32_t StrCmp(const char* a, const char* b);
QX_EXPORT int32_t StrEqual(const char* a, const char* b);
QX_EXPORT int32_t StrCaseCmp(const char* a, const char* b);
QX_EXPORT int32_t StrNCmp(const char* a, const char* b, int32_t n);
QX_EXPORT int32_t StrNEqual(const char* a, const char* b, int32_t n);
QX_EXPORT int32_t StrNCaseCmp(const char* a, const char* b, int32_t n);
QX_EXPORT int32_t StrNCaseEqual(const char* a, const char* b, int32_t n);
QX_EXPORT char* StrFindChar(const char* s, int32_t c);                /* null when there is none */
QX_EXPORT int32_t StrCaseFindSkipBlanks(const char* hay, const char* needle); /* skips the blanks and tabs of hay */
QX_EXPORT void StrToUpper(char* s, int32_t n);                                /* changes the first n bytes */
QX_EXPORT void StrToLower(char* s, int32_t n);
QX_EXPORT int32_t MBNextCharIndex(const char* s, int32_t i); /* the encoding is that of the locale */
/* Gives the index after the character that begins at s[i]; 1675 when no character begins there. */
QX_EXPORT MgErr UTF8CharEnd(const char* s, int32_t i, int32_t* out);
QX_EXPORT MgErr UTF8CountChars(const char* s, int32_t start, int32_t end, int32_t* count);

/* Short strings. Texts that would exceed 255 bytes are cut. */
QX_EXPORT PStr PStrCpy(PStr dst, ConstPStr src);
QX_EXPORT PStr PStrNCpy(PStr dst, ConstPStr src, int32_t n);          /* n: size of dst, length byte included */
QX_EXPORT int32_t PStrCat(PStr dst, ConstPStr src);                   /* returns the new length */
QX_EXPORT int32_t PStrCmp(ConstPStr a, ConstPStr b);
QX_EXPORT int32_t PStrCaseCmp(ConstPStr a, ConstPStr b);
QX_EXPORT int32_t PPStrCmp(const ConstPStr* a, const ConstPStr* b);   /* for sorting pointers */
QX_EXPORT int32_t PPStrCaseCmp(const ConstPStr* a, const ConstPStr* b);
QX_EXPORT int32_t PStrEqual(ConstPStr a, ConstPStr b);
QX_EXPORT int32_t PStrCaseEqual(ConstPStr a, ConstPStr b);
QX_EXPORT int32_t PToCStr(ConstPStr src, char* dst);                  /* returns the length */
QX_EXPORT int32_t CToPStr(const char* src, PStr dst);                 /* returns the length */
QX_EXPORT PStr PStrDup(ConstPStr src);                                /* a pointer block; null for null or no memory */
/* P has room for 256 bytes; if there are 255 bytes of text, the last one is lost. */
QX_EXPORT void PStrNulTerminate(PStr p);
QX_EXPORT void PStrNulTerminateIfRoom(PStr p);
/* Splits at the first separator that isn't escaped by a backslash; 1 when there is one. */
QX_EXPORT int32_t PStrSplitEscaped(ConstPStr src, int32_t separator, PStr first, PStr rest);
QX_EXPORT int32_t PStrCaseFind(ConstPStr hay, int32_t start, ConstPStr needle); /* index after the match, or -1 */
QX_EXPORT int32_t PStrCaseEndsWith(ConstPStr p, const char* suffix);  /* suffix in lower case */
/* Whether something was replaced. If the result would exceed 255 bytes, out is empty and the answer 0. */
QX_EXPORT int32_t PStrReplaceAll(PStr out, ConstPStr in, const char* find, const char* replacement);
/* The ELF hash; upper: of the text in upper case. */
QX_EXPORT uint32_t PStrHash(ConstPStr p, int32_t upper);

/* Packed lists: a signed 32-bit count, then short strings back to back. Indices are clamped to the list. */
typedef struct {
    int32_t cnt;
    uint8_t str[1];
} CPStr;
typedef CPStr** CPStrHandle;
typedef int32_t (*PStrCompareProc)(ConstPStr a, ConstPStr b);

QX_EXPORT int32_t CPStrSize(const CPStr* list);                       /* the size in bytes */
QX_EXPORT PStr CPStrIndex(CPStrHandle h, int32_t i);                  /* valid until the list changes */
QX_EXPORT MgErr CPStrInsert(CPStrHandle h, ConstPStr p, int32_t i);
/* Exact 0: the handle only grows. */
QX_EXPORT MgErr CPStrInsertEfficient(CPStrHandle h, ConstPStr p, int32_t i, int32_t exact);
QX_EXPORT void CPStrRemove(CPStrHandle h, int32_t i);
QX_EXPORT MgErr CPStrReplace(CPStrHandle h, ConstPStr p, int32_t i);
QX_EXPORT int32_t CPStrCmp(const CPStr* a, const CPStr* b);
QX_EXPORT int32_t CPStrEqual(const CPStr* a, const CPStr* b);
QX_EXPORT int32_t CPStrFind(CPStrHandle h, ConstPStr p, PStrCompareProc compare); /* index or -1 */
QX_EXPORT MgErr CPStrClear(CPStrHandle h);
QX_EXPORT MgErr CPStrSetEmptyCount(CPStrHandle* var, int32_t n);      /* n empty strings */

/* Packed lists of long strings: each element is a 32-bit length and the bytes, padded to a multiple of four. */
typedef struct {
    int32_t cnt;
    uint8_t str[4];
} CLStr;
QX_EXPORT LStrPtr CLStrIndex(CLStr* list, int32_t i);

/* Long strings. Null stands for the empty string. */
QX_EXPORT int32_t LStrCmp(const LStr* a, const LStr* b);
QX_EXPORT int32_t LStrCaseCmp(const LStr* a, const LStr* b);
QX_EXPORT int32_t LHStrCmp(LStrHandle a, LStrHandle b);
QX_EXPORT int32_t LHStrCaseCmp(LStrHandle a, LStrHandle b);
QX_EXPORT int32_t LHStrEqual(LStrHandle a, LStrHandle b);
QX_EXPORT int32_t PtrLenStrCmp(const uint8_t* p, int32_t plen, const uint8_t* q, int32_t qlen);
QX_EXPORT int32_t PtrLenStrCaseCmp(const uint8_t* p, int32_t plen, const uint8_t* q, int32_t qlen);
QX_EXPORT int32_t PStrLStrCaseCmp(ConstPStr p, const LStr* l);

/* Copies everything; returns the number of bytes. */
QX_EXPORT int32_t LToCStr(const LStr* l, char* dst);
QX_EXPORT int32_t LToCStrN(const LStr* l, char* dst, int32_t size);   /* returns the number of bytes copied */
/* 124: the text contains a NUL. */
QX_EXPORT MgErr LToCStrNoNul(const LStr* l, char* dst, int32_t size, int32_t* outLen);
QX_EXPORT int32_t CStrToLStr(const char* c, LStrPtr l);
QX_EXPORT int32_t LToPStr(const LStr* l, PStr p);
QX_EXPORT int32_t PToLStr(ConstPStr p, LStrPtr l);
/* Store a text in the variable's handle, which is made, resized or, for an empty text, disposed. */
QX_EXPORT MgErr LStrFromPtr(LStrHandle* var, int32_t n, const void* ptr);
QX_EXPORT MgErr PToLHStr(ConstPStr p, LStrHandle* var);
QX_EXPORT MgErr CToLHStr(const char* c, LStrHandle* var);
QX_EXPORT void LStrToLower(LStrHandle h);
QX_EXPORT void LStrToUpper(LStrHandle h);

/* Append to a string. A handle must not be null. 2 when the text would exceed 2147483647 bytes; it is then
 * unchanged. */
QX_EXPORT MgErr LHStrAppendLStrEfficient(LStrHandle h, const LStr* l); /* keeps additional room in the handle */
QX_EXPORT MgErr LHStrAppendLStr(LStrHandle h, const LStr* l);
QX_EXPORT MgErr LHStrAppendPStr(LStrHandle* var, ConstPStr p);
QX_EXPORT MgErr LHStrAppendCStr(LStrHandle* var, const char* c);
QX_EXPORT MgErr LHStrAppendChar(LStrHandle h, int32_t c);
QX_EXPORT MgErr LHStrPrependCStr(LStrHandle* var, const char* c);     /* does nothing to a null handle */
QX_EXPORT MgErr LHStrAppendNul(LStrHandle h);                         /* the NUL counts as text */

/* Arrays of long strings; the array owns its elements, which may be null. */
typedef struct {
    int32_t cnt;
    int32_t padding;
    LStrHandle elt[1];
} LStrArray;
typedef LStrArray** LStrArrayHandle;

QX_EXPORT MgErr LStrArraySetSize(LStrArrayHandle* var, int32_t n);    /* 0 disposes the array */
QX_EXPORT MgErr CPStrToLStrArray(CPStrHandle list, LStrArrayHandle* var);
QX_EXPORT MgErr CPStrToLStrArrayN(CPStrHandle list, int32_t n, LStrArrayHandle* var);
QX_EXPORT MgErr LStrArrayToCPStr(const LStrArrayHandle* var, int32_t n, CPStrHandle* list);

/* The formatter. A conversion is %[n$][-][0][width][.precision][type]c:
 *
 *   d i u x o b   decimal, unsigned, hexadecimal, octal and binary integers; 64 bits with I or ll
 *   e f g         reals in exponent and fixed notation
 *   c             a byte; with width 2 or 4 so many characters from a number's bytes
 *   s p P H       C string, PStr (an LStr with I or ll), LStr, LStrHandle
 *   h             a text as pointer and 32-bit length
 *   z             a path
 *   a             an address of 64 bits
 *   q r           a point (two 16-bit halves of a number), and a pointer to a rectangle of four 16-bit numbers
 *
 * Any other one, such as %.*s or %X, ends the process. A text that doesn't end with 0 goes through h.
 *
 * A number's type can be given in braces, as in %{uW}d; the argument is a pointer to it then. The codes are iB iW iL iQ
 * uB uW uL uQ fS fD fX cS cD cX, and * takes the type code from an argument in front.
 * %,; makes the comma the decimal separator of what follows, and %; restores the usual one. A backslash begins an
 * escape: \n, \t, \s for a blank, \41 for a byte in hexadecimal.
 *
 * Positions (n$) go from 1 to 10; either all conversions have one or none. Lengths don't count the terminator. */
QX_EXPORT int32_t SPrintf(char* buffer, const char* format, ...);
QX_EXPORT int32_t SPrintfp(char* buffer, ConstPStr format, ...);
/* Prints into a handle of exactly the right size, terminator included; null makes a new one. When memory runs out,
 * the result is null or the unchanged handle. */
QX_EXPORT UHandle HPrintf(UHandle text, const char* format, ...);
/* Cuts the text, and always terminates it. */
QX_EXPORT int32_t SPrintfN(char* buffer, int32_t size, const char* format, ...);
/* Writes no terminator. size -1: no limit; a null buffer only counts. */
QX_EXPORT int32_t SPrintfv(char* buffer, int32_t size, const char* format, int32_t formatLength, va_list args);
QX_EXPORT int32_t PPrintf(PStr p, const char* format, ...);
QX_EXPORT int32_t PPrintfp(PStr p, ConstPStr format, ...);
QX_EXPORT MgErr LStrPrintf(LStrHandle h, const char* format, ...);

/* Convert between UTF-8 and other encodings, given by the number of a code page or by the locale. Characters that
 * can't be converted become "?". The result may be null for an empty text; 1 for an unknown code page. */
QX_EXPORT MgErr ConvertUTF8StringToSystem(LStrHandle source, LStrHandle* destination);
QX_EXPORT MgErr ConvertSystemStringToUTF8(LStrHandle source, LStrHandle* destination);
QX_EXPORT MgErr ConvertUTF8StringToCodePage(LStrHandle source, LStrHandle* destination, int32_t codePage);
QX_EXPORT MgErr ConvertCodePageStringToUTF8(LStrHandle source, LStrHandle* destination, int32_t codePage);

/* The decimal separator, which is the same for the whole process. */
QX_EXPORT int32_t GetDecimalPointChar(void);
QX_EXPORT void SetDecimalPointChar(int32_t c);

/* Replace parts of the string in a variable. A string that becomes empty is freed; 1683 when it would reach 2 GB.
 * After an error nothing has changed. The replacement must not be a part of the string itself. */
/* Replaces a range, which ends at the latest with the string; does nothing when offset is outside. *replaced gets
 * the old text; replaced may be null. */
QX_EXPORT MgErr ReplaceSubString(LStrHandle* string, const uint8_t* replacement, int32_t replacementLength,
                                 int32_t offset, int32_t length, LStrHandle* replaced);
/* Searches from an offset on, and replaces the first or every occurrence. Empty search bytes match before every byte
 * and at the end. count and behind may be null; behind gets the offset after the last replacement, or -1. */
QX_EXPORT MgErr SearchReplaceString(LStrHandle* string, const uint8_t* search, int32_t searchLength,
                                    const uint8_t* replacement, int32_t replacementLength, int32_t offset, int32_t all,
                                    int32_t ignoreCase, int32_t* count, int32_t* behind);

#endif

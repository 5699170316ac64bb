// Edits text in place where it lies: in a long-string handle, a short string, a C buffer or the object itself. Built on
// the stack over storage that somebody else owns and that keeps the result:
//
//     QXSubString text(QXSubString::kResizable, &error.message);
//     text.AppendPrintf(" (%d)", code);
//     text.ReplaceAll("\r\n", "\n");
//
// Operations that change the text answer 0, 1 when the storage cannot hold it, or an error of the memory manager; the
// text is unchanged then. Arguments may be parts of the text itself.
#pragma once
#include <cstdarg>
#include <iosfwd>

#include "mgcore/MgTypes.h"

class QXSubString {
public:
    enum Resizable { kResizable };
    enum Class : int32_t {
        kView = 1,
        kFixedView2 = 2,
        kFixedView3 = 3,
        kPStrBuffer = 4,    // 256 bytes; at most 254 of text, and a NUL behind them
        kCBuffer = 5,       // a buffer of a given capacity, which includes the NUL
        kLStrView = 7,
        kHandleVar = 10,    // a handle that is made, resized and disposed as needed
        kPStrInHandle = 11, // a short string within a larger block, which grows and shrinks with it
        kOwn = 12,
    };

    QXSubString();  // an empty text, stored in the object itself
    ~QXSubString();
    QXSubString(const QXSubString&) = delete;
    QXSubString& operator=(const QXSubString&) = delete;

    // Read-only views.
    explicit QXSubString(const LStrHandle* var);
    explicit QXSubString(LStrHandle text);
    QXSubString(const void* text, int32_t length);
    explicit QXSubString(const char* text);
    explicit QXSubString(LStr* text);
    // Text that can change.
    QXSubString(int32_t capacity, char* buffer, int32_t length);
    QXSubString(int32_t capacity, char* text);
    QXSubString(Resizable, LStrHandle* var);
    QXSubString(Resizable, PStr buffer);
    QXSubString(Resizable, UHandle* var, size_t offset);  // offset: of the short string's length byte

    const uint8_t* Data() const { return m_data; }  // null for an empty text without storage
    int32_t Length() const { return m_length; }

    MgErr Resize(int32_t length);  // new bytes have any value
    MgErr Set(const void* text, int32_t length);
    MgErr Set(LStrHandle text);
    MgErr Set(const LStrHandle* var);
    MgErr Set(const QXSubString& text);
    MgErr Set(ConstPStr text);
    MgErr SetCStr(const char* text);

    // A negative index, or one past the end, means the end.
    MgErr Replace(const void* text, int32_t length, int32_t at, int32_t count);
    MgErr Replace(const QXSubString& text, int32_t at, int32_t count);
    MgErr Replace(const char* text, int32_t at, int32_t count);
    MgErr Insert(const void* text, int32_t length, int32_t at) { return Replace(text, length, at, 0); }
    MgErr Insert(const QXSubString& text, int32_t at) { return Replace(text, at, 0); }
    MgErr Insert(const char* text, int32_t at) { return Replace(text, at, 0); }
    MgErr Append(const void* text, int32_t length) { return Insert(text, length, m_length); }
    MgErr Append(const QXSubString& text) { return Insert(text, m_length); }
    MgErr AppendCStr(const char* text) { return Insert(text, m_length); }
    // Replaces all occurrences or, after an error, none. An empty find replaces nothing. counter may be null.
    MgErr ReplaceAll(const QXSubString& find, const QXSubString& replacement, int32_t* counter = nullptr);
    MgErr ReplaceAll(const char* find, const char* replacement, int32_t* counter = nullptr);

    MgErr VPrintf(const char* format, va_list args, bool append);
    MgErr Printf(const char* format, ...);
    MgErr AppendPrintf(const char* format, ...);

    int32_t Compare(const void* text, int32_t length) const;
    int32_t Compare(const QXSubString& text) const { return Compare(text.m_data, text.m_length); }
    int32_t Compare(const char* text) const { return Compare(QXSubString(text)); }
    int32_t CaseCompare(const void* text, int32_t length) const;
    int32_t CaseCompare(const QXSubString& text) const { return CaseCompare(text.m_data, text.m_length); }

    // The first index from start on, or -1.
    int32_t Find(const void* text, int32_t length, int32_t start = 0) const;
    int32_t Find(const QXSubString& text, int32_t start = 0) const { return Find(text.m_data, text.m_length, start); }
    int32_t Find(const char* text, int32_t start = 0) const { return Find(QXSubString(text), start); }
    int32_t CaseFind(const void* text, int32_t length, int32_t start = 0) const;
    int32_t CaseFind(const char* text, int32_t start = 0) const;
    int32_t FindFirstOf(const void* set, int32_t length, int32_t start = 0) const;
    int32_t FindFirstOf(const char* set, int32_t start = 0) const;

    void ToCStr(char* buffer, int32_t size) const;
    void ToPStr(PStr p) const;  // cut to 255 bytes
    MgErr ToStdString(std::string* out) const;

private:
    QXSubString(const void* text, int32_t length, Class storageClass);
    bool Overlaps(const void* text) const;
    bool IsResizable() const { return m_class == kPStrBuffer || m_class == kCBuffer || m_class >= kHandleVar; }
    MgErr ResizeOwn(int32_t length);
    void TakeFromHandle(LStrHandle text);

    uint8_t* m_data;
    int32_t m_length;
    int32_t m_class;
    union {
        int32_t m_capacity;    // for kCBuffer
        LStrHandle* m_var;     // for kHandleVar
        UHandle* m_blockVar;   // for kPStrInHandle
    };
    struct {  // for kOwn
        uint32_t inHandle;
        LStrHandle handle;
        uint8_t text[256];
    } m_own;
};

// The same changes for a long string in a variable. An empty text disposes of the handle.
MgErr LStrHandleResize(LStrHandle* var, int32_t length);
MgErr LStrHandleSetBytes(LStrHandle* var, const void* bytes, int32_t length);
void LStrHandleToCStr(const LStrHandle* var, char* buffer, int32_t size);
void LStrHandleToPStr(const LStrHandle* var, PStr p);
MgErr LStrHandleToStdString(const LStrHandle* var, std::string* out);
MgErr LStrHandlePrintf(LStrHandle* var, const char* format, ...);
MgErr LStrHandleAppendPrintf(LStrHandle* var, const char* format, ...);

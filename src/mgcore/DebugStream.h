// Reports of internal conditions. A message is built where the condition is seen and sent when it goes out of scope:
//
//     DbgMsg(kDWarn) << "QXResFile::Open: map validation failure " << err;
//
// A severity-4 message ends the process after the sink has handled it.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/DebugOutput.h"

enum DbgSeverity : int32_t {
    kDPrintf = 0,        // diagnostic trace
    kDDump = 1,          // diagnostic dump
    kDWarnInternal = 2,  // internal warning
    kDWarn = 3,          // warning
    kDAbort = 4,         // fatal internal error
};

class DebugStream;

// A value that writes itself into a message.
class DbgFmtToDebugStream {
public:
    virtual void Write(DebugStream& stream) const = 0;

protected:
    ~DbgFmtToDebugStream() = default;
};

// One message on the stack. It keeps the first 2047 bytes of its text. It needs no handles, so that the memory manager
// can report, too.
class DebugStream {
public:
    DebugStream(const char* file, int32_t line, int32_t severity);  // file is borrowed: a static text
    ~DebugStream();
    DebugStream(const DebugStream&) = delete;
    DebugStream& operator=(const DebugStream&) = delete;

    DebugStream& SetHash(uint32_t hash) {
        m_hash = hash;
        return *this;
    }
    void AppendBytes(const char* begin, const char* end);  // a null bound appends nothing

    DebugStream& operator<<(const char* text);  // null appends nothing
    DebugStream& operator<<(char c);
    DebugStream& operator<<(bool value);
    DebugStream& operator<<(int16_t value);
    DebugStream& operator<<(int32_t value);
    DebugStream& operator<<(uint8_t value);  // a number, not a character
    DebugStream& operator<<(uint16_t value);
    DebugStream& operator<<(uint32_t value);
    DebugStream& operator<<(long value);
    DebugStream& operator<<(long long value);
    DebugStream& operator<<(unsigned long value);
    DebugStream& operator<<(unsigned long long value);
    DebugStream& operator<<(float value);
    DebugStream& operator<<(double value);
    DebugStream& operator<<(const void* value);
    DebugStream& operator<<(const LStr* text);
    DebugStream& operator<<(LStrHandle text);
    DebugStream& operator<<(const DbgFmtToDebugStream& formatter);

private:
    const char* m_file;
    int32_t m_line;
    int32_t m_severity;
    uint32_t m_hash;    // identifies the place in the code that reports
    char* m_text;       // 2048 bytes, always terminated
    char* m_position;   // where the next byte goes
    char* m_end;        // the last byte of the buffer
    void* m_slot;       // pool entry that owns the buffer; null when it came from malloc
    void* m_reserved;
};

// Identifies the place of a message by its source name and line.
constexpr uint32_t DbgSiteHash(const char* file, int32_t line) {
    uint32_t hash = 2166136261u ^ static_cast<uint32_t>(line);
    while (*file) hash = (hash ^ static_cast<uint8_t>(*file++)) * 16777619u;
    return hash;
}

#define DbgMsg(severity) \
    DebugStream(QX_SOURCE_NAME, __LINE__, severity).SetHash(DbgSiteHash(QX_SOURCE_NAME, __LINE__))

// These write values that have no operator of their own.
class DbgFmtCStr final : public DbgFmtToDebugStream {
public:
    explicit DbgFmtCStr(const char* text) : m_text(text) {}
    void Write(DebugStream& stream) const override;

private:
    const char* m_text;
};

class DbgFmtPStr final : public DbgFmtToDebugStream {
public:
    explicit DbgFmtPStr(ConstPStr text) : m_text(text) {}
    void Write(DebugStream& stream) const override;

private:
    ConstPStr m_text;
};

// "0x" and 16 hexadecimal digits.
class DbgFmtPtr final : public DbgFmtToDebugStream {
public:
    explicit DbgFmtPtr(const void* ptr) : m_ptr(ptr) {}
    void Write(DebugStream& stream) const override;

private:
    const void* m_ptr;
};

// Always four characters; those that cannot be printed are blanks.
class DbgFmtQuadChar final : public DbgFmtToDebugStream {
public:
    explicit DbgFmtQuadChar(uint32_t code) : m_code(code) {}
    void Write(DebugStream& stream) const override;

private:
    uint32_t m_code;
};

// A number through a printf format that holds exactly one conversion: of an integer of any length, or of a real.
class DbgFmtNum : public DbgFmtToDebugStream {
public:
    template <class T>
    DbgFmtNum(const char* format, T value) {
        if constexpr (static_cast<T>(0.5) != static_cast<T>(0))
            RenderReal(format, value);
        else
            RenderInteger(format, static_cast<long long>(value));  // "%x" and "%llx" both find their argument
    }
    void Write(DebugStream& stream) const final;

private:
    void RenderInteger(const char* format, long long value);
    void RenderReal(const char* format, double value);
    char m_text[32];
};
using DbgFmtHex = DbgFmtNum;

bool DbgFmtCheckFormat(const char* format);  // true when the format holds exactly one conversion

DebugOutputProc GetDebugOutputProc();  // null: the default procedure
void DebugOutputDispatch(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text,
                         void* reserved);
void DefaultDebugOutputProc(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text,
                            void* reserved);

int32_t StopHere(const char* text);  // for a debugger's breakpoint; always answers 0

class IServiceObject;
IServiceObject* GetDebugStreamService();

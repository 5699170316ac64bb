// Sinks for formatted text. They take no locks: who shares one between threads guards it.
#pragma once
#include <cstdarg>
#include <cstdio>

#include "mgcore/MgTypes.h"

class FileLoc;

// The order of the virtual functions is fixed.
class StringOutput {
public:
    enum Mode : int32_t { kTruncate = 0, kAppend = 1 };

    virtual ~StringOutput() = default;
    virtual void Open(int32_t mode) = 0;
    virtual uint64_t Printf(const char* format, ...) = 0;  // in the formatter's language; returns the prints so far
    virtual uint64_t VPrintf(const char* format, va_list args) = 0;
    virtual void Flush() = 0;
};

// Counts the prints. A print from within a print, as when writing a log reports something, is dropped.
class StringOutputBase : public StringOutput {
public:
    uint64_t Printf(const char* format, ...) final;
    uint64_t VPrintf(const char* format, va_list args) final;
    void Flush() override {}

protected:
    virtual void VPrintData(const char* format, va_list args) = 0;

private:
    uint64_t m_prints = 0;
    bool m_busy = false;
};

// Writes to a file, at most 2047 bytes a print. Prints while it isn't open are dropped, but count.
class StringOutputFile final : public StringOutputBase {
public:
    static StringOutputFile* New(const FileLoc& location);  // keeps a copy of it; null when memory runs out
    ~StringOutputFile() override;
    StringOutputFile(const StringOutputFile&) = delete;
    StringOutputFile& operator=(const StringOutputFile&) = delete;
    void Open(int32_t mode) override;
    void Flush() override;

private:
    explicit StringOutputFile(FileLoc* location) : m_location(location) {}
    void VPrintData(const char* format, va_list args) override;

    FILE* m_stream = nullptr;  // null while not open
    FileLoc* m_location;       // owned; may be null
    char m_text[2048];
};

class StringOutputStdErr final : public StringOutputBase {
public:
    void Open(int32_t) override {}

private:
    void VPrintData(const char* format, va_list args) override;
};

// Prints to two others; either may be null.
class StringOutputFork final : public StringOutput {
public:
    StringOutputFork(StringOutput* first, StringOutput* second, bool owns)
        : m_first(first), m_second(second), m_owns(owns) {}
    ~StringOutputFork() override;
    StringOutputFork(const StringOutputFork&) = delete;
    StringOutputFork& operator=(const StringOutputFork&) = delete;
    void Open(int32_t mode) override;
    uint64_t Printf(const char* format, ...) override;
    uint64_t VPrintf(const char* format, va_list args) override;  // the count of the second when there is one
    void Flush() override;

private:
    StringOutput* m_first;
    StringOutput* m_second;
    bool m_owns;
};

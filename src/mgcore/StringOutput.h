// Destinations for formatted text. They take no locks: threads that share one must guard it.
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
    // The format is the formatter's; answers the number of prints so far.
    virtual uint64_t Printf(const char* format, ...) = 0;
    virtual uint64_t VPrintf(const char* format, va_list args) = 0;
    virtual void Flush() = 0;
};

// Counts prints. A print from within another one, for instance a report about writing a log, is dropped.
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

// Writes to a file, at most 2047 bytes in one print. Prints while it isn't open are dropped, but counted.
class StringOutputFile final : public StringOutputBase {
public:
    static StringOutputFile* New(const FileLoc& location);  // copies the location; null when memory runs out
    ~StringOutputFile() override;
    StringOutputFile(const StringOutputFile&) = delete;
    StringOutputFile& operator=(const StringOutputFile&) = delete;
    void Open(int32_t mode) override;
    void Flush() override;

private:
    explicit StringOutputFile(FileLoc* location) : m_location(location) {}
    void VPrintData(const char* format, va_list args) override;

    FILE* m_stream = nullptr;  // null while the file isn't open
    FileLoc* m_location;       // owned; may be null
    char m_text[2048];
};

class StringOutputStdErr final : public StringOutputBase {
public:
    void Open(int32_t) override {}

private:
    void VPrintData(const char* format, va_list args) override;
};

// Prints to two others, of which either may be null.
class StringOutputFork final : public StringOutput {
public:
    StringOutputFork(StringOutput* first, StringOutput* second, bool owns)
        : m_first(first), m_second(second), m_owns(owns) {}
    ~StringOutputFork() override;
    StringOutputFork(const StringOutputFork&) = delete;
    StringOutputFork& operator=(const StringOutputFork&) = delete;
    void Open(int32_t mode) override;
    uint64_t Printf(const char* format, ...) override;
    // Answers the count of the second output, if there is one.
    uint64_t VPrintf(const char* format, va_list args) override;
    void Flush() override;

private:
    StringOutput* m_first;
    StringOutput* m_second;
    bool m_owns;
};

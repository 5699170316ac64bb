// Text for logs that also a signal handler can write: no locks, no memory, no locale.
#pragma once
#include <cstddef>
#include <cstdint>

class LogText {  // what does not fit is cut; always terminated
public:
    LogText(char* buffer, size_t size) : m_begin(buffer), m_next(buffer), m_last(buffer + size - 1) { *m_next = 0; }
    LogText(const LogText&) = delete;
    LogText& operator=(const LogText&) = delete;

    LogText& operator<<(const char* text);
    LogText& operator<<(int64_t number);
    LogText& Hex(uint64_t number, int digits = 1, bool upperCase = false);  // at least so many digits
    LogText& Pointer(const void* address);                                  // as "%p" of the C library

    const char* Begin() const { return m_begin; }
    size_t Size() const { return static_cast<size_t>(m_next - m_begin); }

private:
    char* m_begin;
    char* m_next;
    char* m_last;
};

template <size_t size>
class LogTextBuffer : public LogText {
public:
    LogTextBuffer() : LogText(m_buffer, size) {}

private:
    char m_buffer[size];
};

void PrepareLogText();  // learns what never changes: not in a signal handler
void FollowLogZone();   // the user may have chosen another one: not in a signal handler, and one thread at a time

int64_t LogUTCOffset(int64_t seconds);               // of the local time, at a time since 1970 from the preparation on
void AppendLogTime(LogText& text, bool withMillis);  // the local date and time
// How each log and each entry of the failure log begins. Both texts may be null. The two halves are for who still has
// to find out the end of the description.
void AppendLogHeader(LogText& text, const char* description, const char* revision);
void AppendLogHeaderStart(LogText& text, const char* description);
void AppendLogHeaderEnd(LogText& text, const char* revision);

void AppendLogFrame(LogText& text, void* address);  // a line of a call stack; looking up its symbol may take a lock

// Opens a log whose name others can guess: links, and files that are not the user's own, are refused.
// One that has grown to 4 MB gets ".old" behind its name, and is begun anew.
int OpenOwnLog(const char* path, bool append);

// Writes all of it, whatever interrupts.
void WriteLogText(int file, const LogText& text);

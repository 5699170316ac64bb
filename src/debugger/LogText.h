// Makes text for logs without locks, memory allocation or locales, so that signal handlers can use it, too.
#pragma once
#include <cstddef>
#include <cstdint>

class LogText {  // text that doesn't fit is cut; always zero-terminated
public:
    LogText(char* buffer, size_t size) : m_begin(buffer), m_next(buffer), m_last(buffer + size - 1) { *m_next = 0; }
    LogText(const LogText&) = delete;
    LogText& operator=(const LogText&) = delete;

    LogText& operator<<(const char* text);
    LogText& operator<<(int64_t number);
    LogText& Hex(uint64_t number, int digits = 1, bool upperCase = false);  // digits: the least number of them
    LogText& Pointer(const void* address);                                  // like "%p" in the C library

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

void PrepareLogText();  // prepares the constant parts; not for signal handlers
// Call it when the time zone may have changed; not for signal handlers, and only one thread at a time.
void FollowLogZone();

// The offset of the local time; seconds: since 1970, and not before the preparation.
int64_t LogUTCOffset(int64_t seconds);
void AppendLogTime(LogText& text, bool withMillis);  // appends the local date and time
// The header of each log, and of each entry in the failure log. Both texts may be null. The two halves are for callers
// that add to the description in between.
void AppendLogHeader(LogText& text, const char* description, const char* revision);
void AppendLogHeaderStart(LogText& text, const char* description);
void AppendLogHeaderEnd(LogText& text, const char* revision);

void AppendLogFrame(LogText& text, void* address);  // a line of a call stack; finding its symbol may take a lock

// Opens a log whose name others can guess. Refuses links, and files that aren't the user's own. A log that has grown to
// 4 MB is renamed, with ".old" at the end, and a new one begins.
int OpenOwnLog(const char* path, bool append);

// Writes the whole text, even if signals interrupt it.
void WriteLogText(int file, const LogText& text);

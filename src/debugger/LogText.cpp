/*
 * Builds log text in buffers that the callers provide, and writes it with plain system calls.
 * PrepareLogText has to run first: it fills a table with the offsets of the time zone and a block
 * of constant header lines. Afterwards the append functions only read both, so that a time stamp
 * needs neither localtime_r nor a lock. FollowLogZone makes the table again when the present
 * offset no longer agrees with it. Log files are checked after they are opened and before anything
 * in them is changed.
 */
#include "debugger/LogText.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "mgcore/AutoDescriptor.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/OpSystemInfo.h"

static char gConstantHeader[1024];  // the lines that are the same in every header

// One entry for the present offset and 40 for changes, which is enough for four changes in each of
// the ten years searched.
constexpr int kMostZoneChanges = 41;
// Sorted by time. The first entry also applies to all times before the second one.
static struct {
    int64_t from, offset;  // from: a time; both in seconds
} gZoneChanges[kMostZoneChanges];
static int gZoneChangeCount;

// --- Text

LogText& LogText::operator<<(const char* text) {
    while (*text && m_next < m_last) *m_next++ = *text++;
    *m_next = 0;
    return *this;
}

// Fills the buffer from its end and answers the first digit, which points into the buffer. 24
// characters hold the 20 decimal digits of the largest number and the zero; leastDigits may be 23
// at most. For example, 255 with base 16 and four digits becomes "00ff", and 0 with one digit
// becomes "0".
static const char* Digits(char (&buffer)[24], uint64_t number, uint64_t base, int leastDigits, const char* digits) {
    char* next = buffer + sizeof buffer - 1;
    *next = 0;
    for (int i = 0; i < leastDigits || number; i++, number /= base) *--next = digits[number % base];
    return next;
}

LogText& LogText::operator<<(int64_t number) {
    char buffer[24];
    if (number < 0) *this << "-";
    // The negation is done without a sign, since the smallest int64_t has no positive counterpart:
    // it becomes 9223372036854775808 here.
    const uint64_t magnitude = number < 0 ? -static_cast<uint64_t>(number) : static_cast<uint64_t>(number);
    return *this << Digits(buffer, magnitude, 10, 1, "0123456789");
}

LogText& LogText::Hex(uint64_t number, int digits, bool upperCase) {
    char buffer[24];
    return *this << Digits(buffer, number, 16, digits, upperCase ? "0123456789ABCDEF" : "0123456789abcdef");
}

LogText& LogText::Pointer(const void* address) {
    return address ? (*this << "0x").Hex(reinterpret_cast<uintptr_t>(address)) : *this << "(nil)";
}

// --- Times and headers

static int64_t UTCOffset(time_t at) {
    tm local = {};
    localtime_r(&at, &local);
    return local.tm_gmtoff;
}
// Finds the future changes of the time zone's offset, since looking them up later would take a lock. The process may
// run for years.
static void FindZoneChanges(time_t now) {
    // Two changes within one step that cancel each other out stay unnoticed, so the step must be
    // shorter than any period that matters.
    constexpr time_t kStep = 14 * 86400, kFarthest = 10 * 365 * time_t{86400};
    int count = 0;
    gZoneChanges[count++] = {0, UTCOffset(now)};
    for (time_t at = now; at < now + kFarthest && count < kMostZoneChanges; at += kStep) {
        const int64_t next = UTCOffset(at + kStep);
        if (next == gZoneChanges[count - 1].offset) continue;
        time_t before = at, from = at + kStep;
        // The offset at "from" is the new one, and at "before" it is still another. Halving
        // 1209600 seconds takes at most 21 rounds until the two are neighbours, and then "from" is
        // the first second with the new offset.
        while (from - before > 1) {
            const time_t middle = before + (from - before) / 2;
            (UTCOffset(middle) == next ? from : before) = middle;
        }
        gZoneChanges[count++] = {from, next};
    }
    gZoneChangeCount = count;
}
int64_t LogUTCOffset(int64_t seconds) {
    // Searches from the latest change backwards. Before the preparation the count is 0; then max()
    // selects the first entry, whose offset is still 0, and the times are in UTC.
    int i = gZoneChangeCount - 1;
    while (i > 0 && gZoneChanges[i].from > seconds) i--;
    return gZoneChanges[std::max(i, 0)].offset;
}

void FollowLogZone() {
    const time_t now = time(nullptr);
    // Must come before the comparison, since localtime_r alone needn't notice that the zone has
    // changed.
    tzset();
    if (UTCOffset(now) != LogUTCOffset(now)) FindZoneChanges(now);
}

void PrepareLogText() {
    FindZoneChanges(time(nullptr));

    const MGAppInterface* app = MGApp();
    const OpSystemInfo* system = GetOpSystemInfo();
    LogText text(gConstantHeader, sizeof gConstantHeader);
    text << "#OSName: " << system->GetSystemName() << "\n#OSVers: " << system->GetOSVersion()
         << "\n#OSBuild: " << system->GetVersionNumber();
    text << "\n#AppName: " << (app ? app->GetAppName() : "<NULL_MGApp_unk_fname>")
         << "\n#Version: " << (app ? app->GetVersionString() : "<NULL_MGApp_unk_vers>")
         << "\n#AppKind: " << (app && app->IsRunTime() ? "AppLib" : "Horvel")
         << "\n#AppModDate: " << (app ? app->GetAppModDate() : "<NULL_MGApp_unk_date>") << "\n";
}

// Adds a zero for each missing digit; the number mustn't be negative. With three digits, 7 is
// below 10 and below 100 and becomes "007", while 42 is only below 100 and becomes "042".
static void AppendNumber(LogText& text, int64_t number, int digits) {
    for (int64_t limit = 10; digits > 1; digits--, limit *= 10)
        if (number < limit) text << "0";
    text << number;
}

void AppendLogTime(LogText& text, bool withMillis) {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    // If years begin in March, the leap day is their last day, and each 400 years have the same length. They count from
    // the year 0: a machine without a clock starts in 1970, and west of Greenwich before.
    const int64_t seconds = now.tv_sec + LogUTCOffset(now.tv_sec) + 719468 * int64_t{86400};
    // The 719468 days added above lie between March 1 of the year 0 and January 1, 1970. As an
    // example, February 29, 2024 is day 19782 since 1970, and so day 739250 here: era 5, day 8765
    // of the era, year 23, day 365 of that year, month 11. This gives day 29, month 2 and the year
    // 2000 + 23 + 1.
    const int64_t days = seconds / 86400;
    const int64_t era = days / 146097;
    const int64_t dayOfEra = days % 146097;
    // Takes out the leap days, so that a division by 365 is enough: one in 1460 days, except at
    // the ends of centuries. The last term keeps day 146096, the leap day at the end of the era,
    // in year 399.
    const int64_t yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    const int64_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    // From March on, each five months have 153 days: 31, 30, 31, 30 and 31.
    const int64_t month = (5 * dayOfYear + 2) / 153;  // counted from March
    const int64_t parts[] = {month < 10 ? month + 3 : month - 9, dayOfYear - (153 * month + 2) / 5 + 1,
                             seconds / 3600 % 24, seconds / 60 % 60, seconds % 60};
    const char* const before[] = {"-", "-", " ", ":", ":"};
    // January and February are months 10 and 11 here, and belong to the next calendar year.
    text << yearOfEra + era * 400 + (month >= 10);
    for (int i = 0; i < 5; i++) AppendNumber(text << before[i], parts[i], 2);
    if (withMillis) AppendNumber(text << ".", now.tv_nsec / 1000000, 3);
}

void AppendLogHeaderStart(LogText& text, const char* description) {
    AppendLogTime(text << "####\n#Date: ", false);
    text << "\n";
    // The line stays open for additions. Whoever calls the halves with a description has to end
    // the line before AppendLogHeaderEnd.
    if (description) text << "#Desc: " << description;
}

void AppendLogHeaderEnd(LogText& text, const char* revision) {
    if (revision) text << "#RCS: " << revision << "\n";
    text << gConstantHeader;
}

void AppendLogHeader(LogText& text, const char* description, const char* revision) {
    AppendLogHeaderStart(text, description);
    if (description) text << "\n";
    AppendLogHeaderEnd(text, revision);
}

void AppendLogFrame(LogText& text, void* address) {
    Dl_info info{};
    if (dladdr(address, &info) && !info.dli_sname) {  // the place in the file leads addr2line to hidden functions
        info.dli_sname = info.dli_fname;
        info.dli_saddr = info.dli_fbase;
    }
    // If the address belongs to no loaded file, dladdr leaves the name null, and the line ends
    // with "<unknown> + 0".
    const bool known = info.dli_sname;
    const auto value = reinterpret_cast<uintptr_t>(address);
    text << "0x";
    text.Hex(value, 16, true) << " - " << (known ? info.dli_sname : "<unknown>") << " + ";
    text.Hex(known ? value - reinterpret_cast<uintptr_t>(info.dli_saddr) : 0, 1, true) << "\n";
}

// --- Log files

// Renames a log that has become too large, since crashing services may be restarted for months. Crash handlers call
// this, on stacks of a few kilobytes.
static void SetAsideWhenLarge(const char* path) {
    constexpr off_t kMost = 4 << 20;
    char aside[512];
    struct stat info;
    // lstat looks at a link itself, not at its target. A log that can't be examined or belongs to
    // another user keeps its name.
    if (lstat(path, &info) || info.st_size < kMost || info.st_uid != geteuid()) return;
    // The size of ".old" includes the zero, so paths of up to 507 characters fit. With a longer
    // one the log just goes on growing.
    if (strlen(path) + sizeof ".old" > sizeof aside) return;
    strcpy(stpcpy(aside, path), ".old");
    // Replaces an older file of that name, so at most one former log is kept. After a failure the
    // present log is continued.
    rename(path, aside);
}

int OpenOwnLog(const char* path, bool append) {
    if (append) SetAsideWhenLarge(path);
    // Non-blocking, in case there is a pipe with this name.
    const int file = WithHighNumber(
        open(path, O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK, 0644), OwnFile::kLogs);
    if (file < 0) return -1;
    struct stat info;
    // Asks the descriptor and not the path, so the answer is about the very file that will be
    // written, even if the name is changed meanwhile. A second hard link is refused, since the
    // file would then have another name elsewhere.
    const bool isOwn = !fstat(file, &info) && S_ISREG(info.st_mode) && info.st_uid == geteuid() && info.st_nlink == 1;
    // Emptying waits for the checks, which is why open doesn't get O_TRUNC: a refused file keeps
    // its contents.
    if (isOwn && (append || !ftruncate(file, 0))) return file;
    close(file);
    return -1;
}

void WriteLogText(int file, const LogText& text) {
    for (size_t done = 0; done < text.Size();) {
        const ssize_t count = write(file, text.Begin() + done, text.Size() - done);
        // An interrupted call is repeated, and a partial one continues behind the bytes already
        // written. After another error the rest is dropped.
        if (count < 0 && errno != EINTR) return;
        if (count > 0) done += static_cast<size_t>(count);
    }
}

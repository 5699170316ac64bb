// The messages of a real-time target about the programs that its host has sent. On the UI thread.
//
//     entry    u32 kind | i32 error code | u32 seconds, as TimeInSecs | u32 size | text
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

enum class DownloadLogKind : uint32_t { kError, kWarning, kInformation, kInternal };
struct DownloadLogEntry {
    DownloadLogKind kind = DownloadLogKind::kError;
    MgErr code = kErrNone;
    uint32_t seconds = 0;
    std::string text;
};
std::vector<uint8_t> WriteDownloadLog(const std::vector<DownloadLogEntry>& entries);
bool ReadDownloadLog(const std::vector<uint8_t>& bytes, std::vector<DownloadLogEntry>* entries);

// Fetches the target's messages about the last download: all of them with the setting reportsAllOfDownloads, otherwise
// only the errors.
std::vector<DownloadLogEntry> FetchDownloadLog(uint64_t context);
std::string FormatDownloadLogEntry(const DownloadLogEntry& entry);
void ReportDownloadLogToContext(uint64_t context);  // adds the errors of the last download to those of the context
// Reports errors to the context, and all other messages to the given function, for a user who watches the download.
using DownloadReporter = void (*)(const std::string& line, void* argument);
void ReportDownloadLog(uint64_t context, DownloadReporter report, void* argument);

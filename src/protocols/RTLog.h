// What a real-time target has to say of the programs that its host has sent. On the UI thread.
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

// What is to be told of the last download, and asks the target for it: all of it with the setting
// reportsAllOfDownloads, else the errors.
std::vector<DownloadLogEntry> FetchDownloadLog(uint64_t context);
std::string FormatDownloadLogEntry(const DownloadLogEntry& entry);
void ReportDownloadLogToContext(uint64_t context);  // into its errors
// Only errors go there; who watches the download hears of the rest.
using DownloadReporter = void (*)(const std::string& line, void* argument);
void ReportDownloadLog(uint64_t context, DownloadReporter report, void* argument);

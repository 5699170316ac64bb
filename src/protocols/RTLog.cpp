#include "protocols/RTLog.h"

#include <algorithm>

#include "context/ContextParts.h"
#include "execsupp/qxerrors.h"
#include "mgcore/BinData.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "protocols/RTLines.h"
#include "protocols/RTTargets.h"
#include "qxrt/Time.h"

std::vector<uint8_t> WriteDownloadLog(const std::vector<DownloadLogEntry>& entries) {
    constexpr size_t kRoom = 1024;
    HandleOutputBuf buffer(kRoom);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    for (const DownloadLogEntry& entry : entries) {
        out.Write(static_cast<uint32_t>(entry.kind));
        out.Write(entry.code);
        out.Write(entry.seconds);
        out.WriteLStrString(entry.text);
    }
    const UHandle bytes = buffer.ReleaseHandle(false);
    return bytes ? std::vector<uint8_t>(*bytes, *bytes + buffer.Count()) : std::vector<uint8_t>();
}
bool ReadDownloadLog(const std::vector<uint8_t>& bytes, std::vector<DownloadLogEntry>* entries) {
    MemInputBuf buffer(bytes.data(), bytes.size());
    BinDataReader in(&buffer, GetSwappingEndianizer());
    while (buffer.BytesLeft() && !in.Status()) {
        DownloadLogEntry entry;
        entry.kind = static_cast<DownloadLogKind>(in.Read<uint32_t>() & 3);
        entry.code = in.Read<MgErr>();
        entry.seconds = in.Read<uint32_t>();
        in.ReadLStrString(entry.text);
        if (!in.Status()) entries->push_back(std::move(entry));
    }
    return !in.Status();
}

static bool ReportsAll() {
    return GetSetting("reportsAllOfDownloads");
}
std::vector<DownloadLogEntry> FetchDownloadLog(uint64_t context) {
    std::vector<DownloadLogEntry> entries;
    const Held<RTHostConnection> link(GetRTLink(context));
    RTMessage answer;
    if (!link || link->Ask(RTMessage(kOpRequestLog), &answer)) return entries;
    ReadDownloadLog(answer.data, &entries);
    if (!ReportsAll())
        std::erase_if(entries, [](const DownloadLogEntry& one) { return one.kind != DownloadLogKind::kError; });
    return entries;
}

std::string FormatDownloadLogEntry(const DownloadLogEntry& entry) {
    static constexpr const char* kNames[] = {"", "Warning", "Info", "Internal"};
    if (entry.kind != DownloadLogKind::kError) {
        return std::string(DateCString(entry.seconds, 0)) + " " + kNames[static_cast<uint32_t>(entry.kind)] + ": " +
               entry.text;
    }
    AutoDSHandle<LStrHandle> known;
    std::string text = std::to_string(entry.code);
    if (GetErrorText(entry.code, nullptr, known.Var())) text = LStrHandleToStdString(known.Get());
    text.erase(text.find_last_not_of("\r\n") + 1);
    return entry.text.empty() ? text : text + "\n" + entry.text;
}

void ReportDownloadLogToContext(uint64_t context) {
    ReportDownloadLog(context, nullptr, nullptr);
}
void ReportDownloadLog(uint64_t context, DownloadReporter report, void* argument) {
    const std::vector<DownloadLogEntry> entries = FetchDownloadLog(context);
    const QXContext* const its = QXContext::Find(context);
    if (!its) return;
    for (const DownloadLogEntry& entry : entries) {
        const std::string text = "\n" + FormatDownloadLogEntry(entry);
        if (report && entry.kind != DownloadLogKind::kError)
            report(text, argument);
        else
            its->Parts().errors.Add(static_cast<MgErr>(entry.kind), text);
    }
}

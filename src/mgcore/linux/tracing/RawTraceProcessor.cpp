#include "mgcore/linux/tracing/RawTraceProcessor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cctype>
#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/linux/tracing/TraceFiles.h"

namespace LinuxTracing {

namespace {

constexpr uint32_t kPageHeader = 16;
constexpr uint32_t kMostCommit = 4096 - kPageHeader;
constexpr uint32_t kDeltaBits = 27;
constexpr uint64_t kStampBits = 59;  // the bits of an absolute time; higher ones are taken from the time before
enum RecordType : uint32_t { kLongData = 0, kPadding = 29, kTimeExtend = 30, kTimeStamp = 31 };

void DumpPage(const uint8_t* page) {
    std::string hex, text;
    for (int i = 0; i < 256; i++) {
        static const char kDigits[] = "0123456789abcdef";
        hex += {kDigits[page[i] >> 4], kDigits[page[i] & 15]};
        text += std::isprint(page[i]) ? static_cast<char>(page[i]) : '.';
    }
    DbgMsg(kDDump) << hex.c_str() << "\n" << text.c_str();
}

}  // namespace

bool RawTraceProcessor::Open() {
    const std::string name = "/tracing/per_cpu/cpu" + std::to_string(m_cpu) + "/trace_pipe_raw";
    m_file = open(TracePath(name).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    return IsOpen();
}

void RawTraceProcessor::Close() {
    if (IsOpen()) close(m_file);
    m_file = -1;
    m_time = kNoTime;
    m_data = nullptr;
    m_dataSize = 0;
}

void RawTraceProcessor::ReadPage() {
    if (!IsOpen()) return;
    const ssize_t got = read(m_file, m_page, sizeof m_page);
    if (got < 1) return Close();
    std::memset(m_page + got, 0, sizeof m_page - static_cast<size_t>(got));
    uint64_t header[2];
    std::memcpy(header, m_page, sizeof header);
    m_time = header[0];
    m_commit = header[1] & 0xFFFFF;
    m_position = m_size = 0;
    if (m_commit > kMostCommit) {
        DumpPage(m_page);
        m_commit = 0;
        ThrowMgErr(kErrBadFlattened, "m_page.commit > PAGE_SIZE_BYTES");
    }
}

uint32_t RawTraceProcessor::WordAt(uint32_t position) const {
    if (position + 4 > m_commit) ThrowMgErr(kErrBadFlattened, "Corruption: ring_buffer_event size > PAGE_SIZE_BYTES");
    uint32_t word;
    std::memcpy(&word, m_page + kPageHeader + position, sizeof word);
    return word;
}

void RawTraceProcessor::PlaceOnData() {
    while (IsOpen()) {
        if (m_position >= m_commit) {
            ReadPage();
            continue;
        }
        const uint32_t header = WordAt(m_position), type = header & 31;
        const uint64_t delta = header >> 5;
        if (type == kPadding && !delta) {
            m_position = m_commit;
            continue;
        }
        const bool hasWord = type == kLongData || type >= kPadding;
        const uint32_t word = hasWord ? WordAt(m_position + 4) : 0;
        if (type == kLongData && !word) {
            ThrowMgErr(kErrBadFlattened, "trace_entry: type_len==0 and array[0]==0 (mutually inconsistent)");
        }
        uint64_t words;  // the length with the header
        if (type == kTimeExtend || type == kTimeStamp)
            words = 2;
        else if (hasWord)
            words = (uint64_t{word} + 3) / 4 + 1;
        else
            words = type + 1;
        if (m_position + 4 * words > m_commit) {
            DbgMsg(kDWarn) << "ring_buffer_event::size(): size=" << words << " (corrupt!)";
            ThrowMgErr(kErrBadFlattened, "Corruption: ring_buffer_event size > PAGE_SIZE_BYTES");
        }
        m_size = static_cast<uint32_t>(4 * words);

        if (type == kTimeStamp) {
            const uint64_t stamp = delta | uint64_t{word} << kDeltaBits;
            m_time = (stamp & ((uint64_t{1} << kStampBits) - 1)) | (m_time >> kStampBits << kStampBits);
        } else {
            m_time += delta + (type == kTimeExtend ? uint64_t{word} << kDeltaBits : 0);
        }
        if (type < kPadding) {
            const uint32_t start = type == kLongData ? 8 : 4;
            m_data = m_page + kPageHeader + m_position + start;
            m_dataSize = type == kLongData ? (word > 4 ? word - 4 : 0) : m_size - start;
            return;
        }
        m_position += m_size;
    }
}

void RawTraceProcessor::Advance() {
    m_position += m_size;
    m_size = 0;
    PlaceOnData();
}

}  // namespace LinuxTracing

// Messages take their text from a small pool of static buffers, or from malloc when all are in use: never from the
// memory manager, which reports through them itself.
#include "mgcore/DebugStream.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StackChain.h"
#include "mgcore/ThMutex.h"

namespace {

constexpr size_t kTextSize = 2048;
constexpr int kPoolSize = 4;

struct PoolEntry {
    uint32_t inUse;  // claimed by a compare-and-swap, released by a plain store
    char text[kTextSize];
};
PoolEntry gPool[kPoolSize];
bool gPoolEnabled;  // while the service runs
uint32_t gFailedCheckOuts;

// Where messages found no free buffer; kept in development versions only.
constexpr size_t kMostClashes = 100;
struct ClashList {
    ThMutex mutex = nullptr;  // "DbgStreamVec": guards chains
    std::vector<StackChainFS<16>> chains;
    std::string fileName;
};
ClashList* gClashes;

DebugOutputProc gSink;

void RecordClash() {
    StackChainFS<16> chain;
    chain.Record(2);
    ThMutexScope lock(gClashes->mutex);
    if (gClashes->chains.size() < kMostClashes) gClashes->chains.push_back(chain);
}

PoolEntry* CheckOutDebugStreamBuffer() {
    if (!gPoolEnabled) return nullptr;
    for (PoolEntry& entry : gPool) {
        uint32_t free = 0;
        if (!__atomic_load_n(&entry.inUse, __ATOMIC_RELAXED) &&
            __atomic_compare_exchange_n(&entry.inUse, &free, 1, false, __ATOMIC_ACQUIRE, __ATOMIC_RELAXED))
            return &entry;
    }
    __atomic_add_fetch(&gFailedCheckOuts, 1, __ATOMIC_RELAXED);
    if (gClashes) RecordClash();
    return nullptr;
}

template <class T>
DebugStream& AppendNumber(DebugStream& stream, const char* format, T value) {
    char text[512];  // the longest double has 317 characters
    const int length = std::snprintf(text, sizeof text, format, value);
    stream.AppendBytes(text, text + length);
    return stream;
}

void WriteClashReport() {
    FILE* file = std::fopen(gClashes->fileName.c_str(), "w+");
    if (!file) return;
    std::fprintf(file, "=== DebugStream CLASH nFailed=%d\n", gFailedCheckOuts);
    for (const StackChain& chain : gClashes->chains) {
        for (const StackFrame& frame : DecodeStack(chain, true))
            std::fprintf(file, "0x%08lx - %s + 0x%lx\n", frame.address, frame.name, frame.offset);
        std::fputc('\n', file);
    }
    if (gFailedCheckOuts > gClashes->chains.size())
        std::fprintf(file, "... and %d more call chains\n",
                     static_cast<int>(gFailedCheckOuts - gClashes->chains.size()));
    std::fclose(file);
}

class DebugStream_Service final : public RefcountedServiceObject_T<DebugStream_Service> {
    const char* GetName() const override { return "DebugStream_Service"; }

    MgErr Initialize() override {
        for (PoolEntry& entry : gPool) __atomic_store_n(&entry.inUse, 0, __ATOMIC_RELEASE);
        gFailedCheckOuts = 0;
        const MGAppInterface* app = MGApp();
        constexpr uint32_t kReleaseStage = 8;
        if (app && (MGGetAppEditorVersion(app) >> 12 & 15) != kReleaseStage) {
            gClashes = new ClashList;
            gClashes->fileName = std::string("DebugStreamClash.") + app->GetAppName() + ".txt";
            if (ThMutexCreate(&gClashes->mutex, "DbgStreamVec")) {
                delete gClashes;
                gClashes = nullptr;
            }
        }
        gPoolEnabled = true;
        return kErrNone;
    }

    MgErr Uninitialize() override {
        gPoolEnabled = false;
        const uint32_t failed = gFailedCheckOuts;
        if (gClashes) {
            if (failed && !gClashes->chains.empty()) WriteClashReport();
            ThMutexDestroy(gClashes->mutex);
            delete gClashes;
            gClashes = nullptr;
        }
        if (failed)
            DbgMsg(kDWarnInternal) << failed
                                   << " failed checkouts in CheckOutDebugStreamBuffer, which forced us to malloc the "
                                      "debugstream buffer. Please tell the maintainers of the engine.";
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetDebugStreamService() { return DebugStream_Service::Instance(); }

DebugStream::DebugStream(const char* file, int32_t line, int32_t severity)
    : m_file(file), m_line(line), m_severity(severity), m_hash(0), m_reserved(nullptr) {
    PoolEntry* entry = CheckOutDebugStreamBuffer();
    m_slot = entry;
    m_text = entry ? entry->text : static_cast<char*>(std::malloc(kTextSize));
    if (!m_text) std::abort();  // nothing can be reported any more
    m_position = m_text;
    m_end = m_text + kTextSize - 1;
    *m_position = 0;
}

DebugStream::~DebugStream() {
    DebugOutputDispatch(m_file, m_line, m_severity, m_hash, m_text, m_reserved);
    if (m_slot)
        __atomic_store_n(&static_cast<PoolEntry*>(m_slot)->inUse, 0, __ATOMIC_RELEASE);
    else
        std::free(m_text);
}

void DebugStream::AppendBytes(const char* begin, const char* end) {
    if (!begin || !end || end <= begin) return;
    const size_t room = static_cast<size_t>(m_end - m_position), size = static_cast<size_t>(end - begin);
    const size_t count = size < room ? size : room;
    std::memcpy(m_position, begin, count);
    m_position += count;
    *m_position = 0;
}

DebugStream& DebugStream::operator<<(const char* text) {
    if (text) AppendBytes(text, text + std::strlen(text));
    return *this;
}
DebugStream& DebugStream::operator<<(char c) {
    AppendBytes(&c, &c + 1);
    return *this;
}
DebugStream& DebugStream::operator<<(bool value) { return *this << (value ? "true" : "false"); }
DebugStream& DebugStream::operator<<(int16_t value) { return AppendNumber(*this, "%d", value); }
DebugStream& DebugStream::operator<<(int32_t value) { return AppendNumber(*this, "%d", value); }
DebugStream& DebugStream::operator<<(uint8_t value) { return AppendNumber(*this, "%u", value); }
DebugStream& DebugStream::operator<<(uint16_t value) { return AppendNumber(*this, "%u", value); }
DebugStream& DebugStream::operator<<(uint32_t value) { return AppendNumber(*this, "%u", value); }
DebugStream& DebugStream::operator<<(long value) { return AppendNumber(*this, "%ld", value); }
DebugStream& DebugStream::operator<<(long long value) { return AppendNumber(*this, "%lld", value); }
DebugStream& DebugStream::operator<<(unsigned long value) { return AppendNumber(*this, "%lu", value); }
DebugStream& DebugStream::operator<<(unsigned long long value) { return AppendNumber(*this, "%llu", value); }
DebugStream& DebugStream::operator<<(float value) { return AppendNumber(*this, "%f", value); }
DebugStream& DebugStream::operator<<(double value) { return AppendNumber(*this, "%f", value); }
DebugStream& DebugStream::operator<<(const void* value) { return AppendNumber(*this, "%p", value); }
DebugStream& DebugStream::operator<<(const LStr* text) {
    if (text && text->cnt > 0) {
        const char* bytes = reinterpret_cast<const char*>(text->str);
        AppendBytes(bytes, bytes + text->cnt);
    }
    return *this;
}
DebugStream& DebugStream::operator<<(LStrHandle text) { return *this << static_cast<const LStr*>(text ? *text : nullptr); }
DebugStream& DebugStream::operator<<(const DbgFmtToDebugStream& formatter) {
    formatter.Write(*this);
    return *this;
}

void DbgFmtCStr::Write(DebugStream& stream) const { stream << m_text; }

void DbgFmtPStr::Write(DebugStream& stream) const {
    if (!m_text) return;
    const char* bytes = reinterpret_cast<const char*>(m_text + 1);
    stream.AppendBytes(bytes, bytes + m_text[0]);
}

void DbgFmtPtr::Write(DebugStream& stream) const {
    AppendNumber(stream, "0x%016llx", static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(m_ptr)));
}

void DbgFmtQuadChar::Write(DebugStream& stream) const {
    for (int shift = 0; shift < 32; shift += 8) {
        const uint8_t byte = m_code >> shift & 255;
        stream << static_cast<char>(byte >= 32 && byte <= 126 ? byte : ' ');
    }
}

bool DbgFmtCheckFormat(const char* format) {
    int conversions = 0;
    for (; format && *format; format++) {
        if (*format != '%') continue;
        if (!*++format) return false;
        if (*format != '%') conversions++;
    }
    return conversions == 1;
}

void DbgFmtNum::Render(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    if (DbgFmtCheckFormat(format))
        std::vsnprintf(m_text, sizeof m_text, format, arguments);
    else
        std::strcpy(m_text, "__DbgFmtType: Bad Format__");
    va_end(arguments);
}
void DbgFmtNum::Write(DebugStream& stream) const { stream << m_text; }

void SetDebugOutputProc(DebugOutputProc proc) { gSink = proc; }

void DebugOutputDispatch(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text,
                         void* reserved) {
    (gSink ? gSink : DefaultDebugOutputProc)(file, line, severity, hash, text, reserved);
}

void DefaultDebugOutputProc(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text, void*) {
    if (severity < kDWarn) return;
    char message[1024];
    std::snprintf(message, sizeof message, "ERR %lx: %s(%d): %s", static_cast<unsigned long>(hash), file, line, text);
    std::fputs(message, stderr);
    if (severity == kDAbort) std::abort();
}

int32_t StopHere(const char* text) {
    if (text) std::fputs(text, stderr);
    DebugStream("DebugOutputCore", 34, kDPrintf) << "StopHere: " << text;
    return 0;
}

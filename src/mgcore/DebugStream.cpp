// Messages take their text from a small pool of static buffers, or from malloc when all are in use. They never use the
// memory manager, which itself reports with them.
#include "mgcore/DebugStream.h"

#include <pthread.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>

#include "mgcore/MGAppInterface.h"
#include "mgcore/QuietLock.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StackChain.h"

namespace {

constexpr size_t kTextSize = 2048;
constexpr int kPoolSize = 4;

struct PoolEntry {
    uint32_t inUse;  // set by a compare-and-swap, cleared by a plain store
    char text[kTextSize];
};
PoolEntry gPool[kPoolSize];
uint32_t gPoolEnabled;  // 1 while the service runs; atomic
uint32_t gFailedCheckOuts;
char gNoText[1];  // stands for the text of messages that get no buffer; never written

// The places in the code whose messages found no free buffer; only in development versions. The memory is reserved
// beforehand, because the memory manager may be the one that reports.
struct ClashList {
    static constexpr size_t kMost = 100;
    std::string fileName;
    size_t count = 0;
    StackChainFS<16> chains[kMost];
};
// Guards gClashes; works after the service has ended, too, as messages do.
pthread_mutex_t gClashMutex = PTHREAD_MUTEX_INITIALIZER;
ClashList* gClashes;  // also compared with null without the lock

std::atomic<DebugOutputProc> gSink;

void RecordClash() {
    if (!__atomic_load_n(&gClashes, __ATOMIC_RELAXED)) return;
    StackChainFS<16> chain;
    chain.Record(2);
    pthread_mutex_lock(&gClashMutex);
    if (gClashes && gClashes->count < ClashList::kMost) gClashes->chains[gClashes->count++] = chain;
    pthread_mutex_unlock(&gClashMutex);
}

ClashList* ExchangeClashes(ClashList* clashes) {
    pthread_mutex_lock(&gClashMutex);
    ClashList* old = __atomic_exchange_n(&gClashes, clashes, __ATOMIC_RELAXED);
    pthread_mutex_unlock(&gClashMutex);
    return old;
}

PoolEntry* CheckOutDebugStreamBuffer() {
    if (!__atomic_load_n(&gPoolEnabled, __ATOMIC_RELAXED)) return nullptr;
    for (PoolEntry& entry : gPool) {
        uint32_t free = 0;
        if (!__atomic_load_n(&entry.inUse, __ATOMIC_RELAXED) &&
            __atomic_compare_exchange_n(&entry.inUse, &free, 1, false, __ATOMIC_ACQUIRE, __ATOMIC_RELAXED))
            return &entry;
    }
    __atomic_add_fetch(&gFailedCheckOuts, 1, __ATOMIC_RELAXED);
    RecordClash();
    return nullptr;
}

template <class T>
DebugStream& AppendNumber(DebugStream& stream, const char* format, T value) {
    char text[512];  // the longest double has 317 characters
    const int length = std::snprintf(text, sizeof text, format, value);
    stream.AppendBytes(text, text + length);
    return stream;
}

void WriteClashReport(const ClashList& clashes, uint32_t failed) {
    FILE* file = std::fopen(clashes.fileName.c_str(), "w+");
    if (!file) return;
    std::fprintf(file, "=== DebugStream CLASH nFailed=%u\n", failed);
    for (size_t i = 0; i < clashes.count; i++) {
        for (const StackFrame& frame : DecodeStack(clashes.chains[i], true))
            std::fprintf(file, "0x%08lx - %s + 0x%lx\n", frame.address, frame.name, frame.offset);
        std::fputc('\n', file);
    }
    if (failed > clashes.count) std::fprintf(file, "... and %zu more call chains\n", failed - clashes.count);
    std::fclose(file);
}

class DebugStream_Service final : public RefcountedServiceObject_T<DebugStream_Service> {
    const char* GetName() const override { return "DebugStream_Service"; }

    MgErr Initialize() override {
        // The flags of the buffers aren't cleared: a message may have outlived the last run of the service.
        __atomic_store_n(&gFailedCheckOuts, 0, __ATOMIC_RELAXED);
        const MGAppInterface* app = MGApp();
        constexpr uint32_t kReleaseStage = 8;
        if (app && (MGGetAppEditorVersion(app) >> 12 & 15) != kReleaseStage) {
            if (auto* clashes = new (std::nothrow) ClashList) {
                clashes->fileName = std::string("DebugStreamClash.") + app->GetAppName() + ".txt";
                ExchangeClashes(clashes);
            }
        }
        __atomic_store_n(&gPoolEnabled, 1, __ATOMIC_RELAXED);
        return kErrNone;
    }

    MgErr Uninitialize() override {
        __atomic_store_n(&gPoolEnabled, 0, __ATOMIC_RELAXED);
        const uint32_t failed = __atomic_load_n(&gFailedCheckOuts, __ATOMIC_RELAXED);
        if (ClashList* clashes = ExchangeClashes(nullptr)) {
            if (clashes->count) WriteClashReport(*clashes, failed);
            delete clashes;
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
    if (m_text) {
        *m_text = 0;
        m_end = m_text + kTextSize - 1;
    } else {  // out of memory: the sink still learns file, line and severity
        m_text = m_end = gNoText;
    }
    m_position = m_text;
}

namespace {

struct WaitingMessage {
    WaitingMessage* next;
    const char* file;
    int32_t line, severity;
    uint32_t hash;
    void* reserved;
    char text[1];  // the first byte of a longer text
};
thread_local uint32_t gPostponed;  // the number of open scopes
thread_local WaitingMessage *gFirstWaiting, *gLastWaiting;

}  // namespace

DbgPostpone::DbgPostpone() {
    gPostponed++;
}

DbgPostpone::~DbgPostpone() {
    if (--gPostponed) return;
    while (WaitingMessage* const message = gFirstWaiting) {
        gFirstWaiting = message->next;
        DebugOutputDispatch(message->file, message->line, message->severity, message->hash, message->text,
                            message->reserved);
        std::free(message);
    }
}

DebugStream::~DebugStream() {
    if (!gPostponed || m_severity == kDAbort) {
        DebugOutputDispatch(m_file, m_line, m_severity, m_hash, m_text, m_reserved);
    // Without memory the message is lost.
    } else if (void* const room = std::malloc(sizeof(WaitingMessage) + std::strlen(m_text))) {
        auto* const message = new (room) WaitingMessage{nullptr, m_file, m_line, m_severity, m_hash, m_reserved, {}};
        std::strcpy(message->text, m_text);
        (gFirstWaiting ? gLastWaiting->next : gFirstWaiting) = message;
        gLastWaiting = message;
    }
    if (m_slot)
        __atomic_store_n(&static_cast<PoolEntry*>(m_slot)->inUse, 0, __ATOMIC_RELEASE);
    else if (m_text != gNoText)
        std::free(m_text);
}

void DebugStream::AppendBytes(const char* begin, const char* end) {
    if (!begin || !end || end <= begin || m_position == m_end) return;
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
DebugStream& DebugStream::operator<<(LStrHandle text) {
    return *this << static_cast<const LStr*>(text ? *text : nullptr);
}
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

template <class T>
static void Render(char (&text)[32], const char* format, T value) {
    if (DbgFmtCheckFormat(format))
        std::snprintf(text, sizeof text, format, value);
    else
        std::strcpy(text, "__DbgFmtType: Bad Format__");
}
void DbgFmtNum::RenderInteger(const char* format, long long value) {
    Render(m_text, format, value);
}
void DbgFmtNum::RenderReal(const char* format, double value) {
    Render(m_text, format, value);
}
void DbgFmtNum::Write(DebugStream& stream) const { stream << m_text; }

void SetDebugOutputProc(DebugOutputProc proc) { gSink = proc; }
DebugOutputProc GetDebugOutputProc() { return gSink; }

void DebugOutputDispatch(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text,
                         void* reserved) {
    const DebugOutputProc sink = gSink;
    (sink ? sink : DefaultDebugOutputProc)(file, line, severity, hash, text, reserved);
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

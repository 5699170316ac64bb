// Guards around blocks, and checks of the heap. Each guard is "ZEK14MEM"; the digits name the version that wrote it.
#include <cstdlib>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManagerPriv.h"

MemorySettings gMemorySettings;
uint32_t gMemoryChecking;

namespace {

constexpr char kGuard[kGuardSize + 1] = "ZEK14MEM";
constexpr size_t kDigits = 3;  // the position of the two digits

bool gInHeapCheck;  // atomic

// Reads a mode from an environment variable, or else from the general one. An unknown word changes nothing.
void ReadGuardMode(const char* variable, uint8_t* mode) {
    const char* word = std::getenv(variable);
    if (!word) word = std::getenv("QXGuardBytes");
    if (!word) return;
    if (!std::strcmp(word, "off")) *mode = 0;
    if (!std::strcmp(word, "alloc")) *mode = kGuardReserve | kGuardWrite;
    if (!std::strcmp(word, "check")) *mode = kGuardReserve | kGuardWrite | kGuardCheck;
}

void ReadCheckLevel(uint8_t* level) {
    constexpr struct {
        const char* word;
        uint8_t level;
    } kWords[] = {
        {"all", 2}, {"2", 2}, {"resize", 1}, {"1", 1}, {"", 0}, {"off", 0}, {"none", 0}, {"0", 0},
    };
    const char* word = std::getenv("QXHandleCheck");
    if (!word) return;
    for (const auto& row : kWords)
        if (!std::strcmp(word, row.word)) *level = row.level;
}

// Runs before the constructors of static objects, which may allocate.
[[gnu::constructor(101)]] void ReadAtLoad() {
    ReadMemorySettings();
}

bool IsGuard(const uint8_t* at) {
    return !std::memcmp(at, kGuard, kDigits) && !std::memcmp(at + kDigits + 2, kGuard + kDigits + 2, 3);
}

}  // namespace

void ReadMemorySettings() {
    MemorySettings settings;
    ReadGuardMode("QXGuardBytes_Handle", &settings.handleMode);
    ReadGuardMode("QXGuardBytes_Ptr", &settings.ptrMode);
    ReadGuardMode("QXGuardBytes_NewDelete", &settings.newMode);
    ReadCheckLevel(&settings.checkLevel);
    settings.plain = !(settings.newMode & kGuardCheck) && !((settings.ptrMode | settings.handleMode) & kGuardReserve);
    // With AddressSanitizer the room for guards isn't written, but watched.
    settings.handleGuard = kAddressSanitizer || settings.handleMode & kGuardReserve ? kGuardSize : 0;
    gMemorySettings = settings;
}

void WriteGuards(uint8_t* data, size_t size) {
    std::memcpy(data - kGuardSize, kGuard, kGuardSize);
    std::memcpy(data + size, kGuard, kGuardSize);
}

bool CheckGuards(const uint8_t* data, bool isHandle) {
    if (!data) {
        DbgMsg(kDWarn) << "NULL ptr passed to CheckGuards";
        return false;
    }
    const uint8_t* front = data - kGuardSize;
    uint64_t size;
    if (isHandle)
        size = HeaderOf(data)->capacity;
    else
        std::memcpy(&size, front - sizeof size, sizeof size);
    const uint8_t* back = data + size;
    const char* digits = reinterpret_cast<const char*>(front) + kDigits;
    enum { kUnderrun, kOverrun, kMisuse } kind;
    if (!IsGuard(front))
        kind = kUnderrun;
    else if (!IsGuard(back))
        kind = kOverrun;
    else if (std::memcmp(digits, back + kDigits, 2))
        kind = kUnderrun;
    else if (std::memcmp(digits, kGuard + kDigits, 2))
        kind = kMisuse;
    else
        return true;
    ReportGuardViolation(data, kind, digits, size, isHandle);
    return false;
}

void ReportGuardViolation(const uint8_t* data, int32_t kind, const char* versionDigits, size_t size, bool isHandle) {
    constexpr const char* kTexts[] = {
        "Memory corruption detected:  buffer underrun at pointer ",
        "Memory corruption detected:  buffer overrun at pointer ",
        "Memory misuse detected:  buffer at ",
    };
    DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarn);
    message.SetHash(DbgSiteHash(kTexts[kind], 0));
    message << kTexts[kind] << static_cast<const void*>(data);
    if (kind == 2) message << " was passed from Qarnix version " << versionDigits[0] << versionDigits[1];
    message << (isHandle ? " (handle of " : " (pointer block of ") << size << " bytes)";
}

bool HandleGuardChecksEnabled() {
    return !gMemorySettings.plain && gMemorySettings.handleMode & kGuardCheck;
}

int32_t DSCheckHandleGuardBytes(UHandle h) {
    if (gMemorySettings.plain || !(gMemorySettings.handleMode & kGuardWrite)) return 1;
    if (h) return CheckGuards(*h, true);
    DbgMsg(kDWarn) << "NULL handle passed to DSCheckHandleGuardBytes";
    return 0;
}

void SetMemoryChecking(bool on) {
    __atomic_store_n(&gMemoryChecking, on, __ATOMIC_RELAXED);
}

bool ToggleMemoryChecking() {
    const bool on = !IsMemoryChecking();
    DbgMsg(kDPrintf) << "turning memory checking " << (on ? "on" : "off");
    SetMemoryChecking(on);
    return on;
}

MgErr DSHeapCheck(int32_t verbose) {
    if (__atomic_exchange_n(&gInHeapCheck, true, __ATOMIC_ACQUIRE)) return kErrNone;
    const MgErr err = MemCheck();
    if (verbose) {
        MemStatsRecord stats;
        FillMemStats(&stats);
        DbgMsg(kDPrintf) << "Free: totFreeSize " << stats.totFreeSize << ", maxFreeSize " << stats.maxFreeSize;
        DbgMsg(kDPrintf) << "Allocated to QX: totAllocSize " << stats.totAllocSize;
        DbgMsg(kDPrintf) << "Total: totPhysSize " << stats.totPhysSize;
    }
    DSDisposePtr(DSNewPtr(2));  // the C library checks its own heap when it frees something
    __atomic_store_n(&gInHeapCheck, false, __ATOMIC_RELEASE);
    return err;
}
MgErr AZHeapCheck(int32_t verbose) {
    return DSHeapCheck(verbose);
}

void HeapCheckNow() {
    ToggleMemoryChecking();
    DSHeapCheck(1);
    ToggleMemoryChecking();
}

void HeapCheckIfEnabled() {
    if (IsMemoryChecking()) DSHeapCheck(1);
}

/*
 * Passes the work of timed loops on to functions that are looked up by name in a shared library,
 * and turns settings given as text into the numbers it takes. TimedLoopLoadLibrary counts its
 * users and fills the table in gTiming, which the other calls reach through Get; the last unload
 * empties it. In between, reserving gives an alarm its reference, which activation and disposal
 * then use. While gTiming.status is not zero, waiting, activating, deactivating and aborting
 * return it without using the table. Other failures are reported in an ErrorCluster.
 */
#include "execsupp/TimedLoops.h"

#include <dlfcn.h>
#include <link.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>

#include "execsupp/TextResults.h"
#include "execsys/DSHeader.h"
#include "extcode/ExternalCode.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"
#include "vi/VI.h"

namespace {

// These index both kNames and gTiming.functions, so the order must be the same in all. kFunctions
// is their number and also means "no function" in MakerOf.
enum Function {
    kWait,
    kNewCounter,
    kNewTicks,
    kNewAlarm,
    kDeleteSource,
    kDeleteAlarm,
    kActivate,
    kDeactivate,
    kAbort,
    kWaitForInstance,
    kSetInstance,
    kFunctions
};
constexpr const char* kNames[kFunctions] = {
    "Wait80__ZULDAN_qxalarms",           "TSrcNewTSC__ZULDAN_qxalarms",
    "TSrcNewTickTimer__ZULDAN_qxalarms", "AlarmNew__ZULDAN_qxalarms",
    "TSrcDeleteName__ZULDAN_qxalarms",   "AlarmDeleteRef__ZULDAN_qxalarms",
    "AlarmActivate80__ZULDAN_qxalarms",  "DeactivateAlarm__ZULDAN_qxalarms",
    "AbortAlarm__ZULDAN_qxalarms",       "WaitForInstanceMutex__ZULDAN_qxalarms",
    "SetInstanceMutex__ZULDAN_qxalarms"};
constexpr const char* kLibrary = "libqxalarms.so";

struct {
    ExtLib_t* library;
    uint32_t users;
    int32_t status = kErrNoTiming;
    ExtProc functions[kFunctions];
} gTiming;
std::mutex gTimingMutex;  // guards loading and unloading: two programs may start, or end, at the same moment

// F must be the true signature of the function, as the cast checks nothing. The result is null if
// the function has not been loaded.
template <class F>
F* Get(Function function) {
    return reinterpret_cast<F*>(gTiming.functions[function]);
}

// Reads the digits at the front; a null, empty or unreadable text gives 0.
int32_t NumberOf(LStrHandle text) {
    const std::string_view digits = TextOf(text);
    int32_t number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return number;
}
void SetError(ErrorCluster* error, MgErr code, const char* source) {
    error->status = 1;
    error->code = code;
    CToLHStr(source, &error->source);
}

enum SourceType { kNoSource = 0, kMilliseconds = 1, kProcessorCounter = 2, kExternalTicks = 8, kMostSources = 8 };
// Types other than these three need no source of their own, which kFunctions tells the callers.
Function MakerOf(int32_t type) {
    return type == kProcessorCounter                         ? kNewCounter
           : type == kMilliseconds || type == kExternalTicks ? kNewTicks
                                                             : kFunctions;
}

// Makes the timing source if one is needed, then the alarm. On failure the reference records how
// far it got, for Unreserve: kNoSource if there is no source, kNone if only the alarm is missing.
void Reserve(LStrHandle name, TimedLoopAlarm* alarm, ErrorCluster* error, int32_t priority, int32_t number,
             LStrHandle source, int32_t type, bool keepSource) {
    if (!keepSource && (type < 0 || type > kMostSources)) {
        alarm->reference = TimedLoopAlarm::kNoSource;  // the number may be that of another loop's schedule
        return SetError(error, kErrBadTiming, "Invalid timing source type");
    }
    // With keepSource the source is taken as existing, except that external ticks are made even
    // then.
    const Function maker = !keepSource || type == kExternalTicks ? MakerOf(type) : kFunctions;
    if (maker != kFunctions) {
        uint64_t scratch[4] = {};
        Get<void(LStrHandle, void*, ErrorCluster*)>(maker)(source, scratch, error);
        if (error->status) alarm->reference = TimedLoopAlarm::kNoSource;
    }
    // TimedLoopReserveUnreserveProc clears the error first, or an old one would stop the work
    // here.
    if (error->status) return;
    char alarmName[256];
    SPrintfN(alarmName, sizeof alarmName, "%Id%s", number, std::string(TextOf(name)).c_str());
    Get<void(const char*, int32_t, TimedLoopAlarm*, ErrorCluster*)>(kNewAlarm)(alarmName, priority, alarm, error);
    if (error->status) alarm->reference = TimedLoopAlarm::kNone;
}

// Undoes what Reserve achieved: nothing after kNoSource, just the source after kNone, both if the
// reference is 0 or more. With keepSource the source stays.
void Unreserve(TimedLoopAlarm* alarm, ErrorCluster* error, LStrHandle source, int32_t type, bool keepSource) {
    if (!keepSource && alarm->reference == TimedLoopAlarm::kNoSource) return;
    if (!keepSource && MakerOf(type) != kFunctions) {
        uint64_t scratch[4] = {};
        Get<void(LStrHandle, void*, ErrorCluster*)>(kDeleteSource)(source, scratch, error);
    }
    if (alarm->reference >= 0) Get<void(TimedLoopAlarm*, ErrorCluster*)>(kDeleteAlarm)(alarm, error);
}

// Converts the text that tells how a loop stays in step into the library's number.
int32_t ModeOf(LStrHandle text) {
    // The texts "3" to "7" give -2 to 2; all others, an empty one included, give 0. So "5" gives 0
    // as well.
    constexpr int32_t kFirst = 3;
    constexpr int32_t kModes[] = {-2, -1, 0, 1, 2};
    const int32_t mode = NumberOf(text) - kFirst;
    return mode >= 0 && mode < 5 ? kModes[mode] : 0;
}

}  // namespace

int32_t TimedLoopLoadLibrary() {
    const std::lock_guard lock(gTimingMutex);
    // The attempt counts even if loading then fails, so each load needs its unload. Later users
    // get the earlier count, here 1 for the second.
    if (gTiming.users++) return static_cast<int32_t>(gTiming.users) - 1;
    // Seen by calls on other threads during loading, as they read the status without taking the
    // mutex.
    gTiming.status = kErrTimingIsLoading;
    MgErr err = LoadLibFromResDir(kLibrary, &gTiming.library);
    // The first function that can't be found ends the loop, and the status then keeps other calls
    // away from the half-filled table.
    for (int32_t i = 0; i < kFunctions && !err; i++)
        err = LoadExternalFunc(kNames[i], gTiming.library, &gTiming.functions[i]);
    gTiming.status = err ? kErrNoTiming : MgErr{kErrNone};
    return err;
}

int32_t TimedLoopUnloadLibrary(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e, uint64_t f) {
    const std::lock_guard lock(gTimingMutex);
    if (!gTiming.users || --gTiming.users) return kErrNone;
    using AnyFunction = void(uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t);
    // The pointer may be null, since the last user also comes here after a failed load.
    if (AnyFunction* const wait = Get<AnyFunction>(kWaitForInstance)) wait(a, b, c, d, e, f);
    link_map* its = nullptr;
    if (gTiming.library && !dlinfo(gTiming.library, RTLD_DI_LINKMAP, &its)) {
        // The name is copied before unloading, because the link map may vanish with the library.
        const std::string file = its->l_name;
        UnloadExternalLib(gTiming.library);
        // Others may have loaded the library, too, and the next program may use it again: they would wait for ever.
        if (void* const stays = dlopen(file.c_str(), RTLD_NOW | RTLD_NOLOAD)) {
            // RTLD_NOLOAD finds the library only if it is still in memory, so the pointers in the
            // table are still valid. The handle keeps it there during the call, and dlclose gives
            // back that extra reference.
            if (AnyFunction* const set = Get<AnyFunction>(kSetInstance)) set(a, b, c, d, e, f);
            dlclose(stays);
        }
    }
    // Clears the old pointers and puts back the status that refuses calls until the next load.
    gTiming = {.library = nullptr, .users = 0, .status = kErrNoTiming, .functions = {}};
    return kErrNone;
}

int32_t ScheduleWait(TimedLoopNode* node, uint64_t, uint64_t wait, uint64_t a, uint64_t b, uint64_t c) {
    if (gTiming.status) return gTiming.status;
    using Wait = int32_t(TimedLoopNode*, uint32_t, uint64_t, uint64_t, uint64_t, uint64_t);
    // The library gets the wait twice, first its low 32 bits and then the whole.
    const int32_t result = Get<Wait>(kWait)(node, static_cast<uint32_t>(wait), wait, a, b, c);
    // An error that the node already has is kept, and the result fills in only where there is
    // none.
    if (result && !node->error.status) {
        node->error.status = 1;
        node->error.code = result;
    }
    return result;
}

MgErr TimedLoopReserveUnreserveProc(LStrHandle name, TimedLoopAlarm* alarm, ErrorCluster* error, int32_t priority,
                                    int32_t number, LStrHandle source, LStrHandle sourceType, int32_t keepSource,
                                    int32_t reserve) {
    // Only reserving starts with a clean error; disposal keeps what the loop has reported.
    if (reserve) error->status = 0, error->code = 0;
    if (gTiming.status) {
        SetError(error, gTiming.status, "Loading tlsched_library");
        return kErrNotFound;
    }
    const int32_t type = NumberOf(sourceType);
    if (reserve)
        Reserve(name, alarm, error, priority, number, source, type, keepSource != 0);
    else
        Unreserve(alarm, error, source, type, keepSource != 0);
    // Failures of the two functions are found in the error cluster and not in this result.
    return kErrNone;
}

int32_t TimedLoopActivateAlarm(TimedLoopAlarm* alarm, TimedLoopNode* node, int32_t timingKind, uint32_t,
                               int32_t plainName) {
    constexpr int32_t kScanEngineMode = 5;
    if (gTiming.status) return gTiming.status;
    if (NumberOf(node->mode) == kScanEngineMode) CToLHStr("Synchronize to Scan Engine", &node->name);
    // Stays 4 unless the kind of timing is 1 or 2. For those an empty text gives 3, "6" gives 1
    // and "7" gives 2; other texts are refused before the library is called.
    int32_t secondary = 4;
    if (timingKind == 1 || timingKind == 2) {
        const std::string_view text = TextOf(node->secondarySource);
        secondary = text.empty() ? 3 : text == "6" ? 1 : text == "7" ? 2 : 0;
        if (!secondary) {
            SetError(&node->error, kErrBadTiming, "Bad secondary timing source");
            return kErrBadTiming;
        }
    }
    const bool isOfClone = !plainName && node->program && node->program->vi && node->program->vi->IsClone();
    // With reference 12 the loop "A" of a clone becomes "A:12", so clones with different alarms
    // have different names.
    const std::string mark = ":" + std::to_string(alarm->reference);
    if (isOfClone && !TextOf(node->name).ends_with(mark))  // the name may still have the mark from the last run
        CToLHStr((std::string(TextOf(node->name)) + mark).c_str(), &node->name);
    using Activate = void(TimedLoopAlarm*, TimedLoopNode*, int32_t, int32_t, int32_t, int32_t);
    Get<Activate>(kActivate)(alarm, node, ModeOf(node->mode), secondary, timingKind, isOfClone);
    return kErrNone;
}

int32_t TimedLoopDeActivateAlarm(int32_t alarm, TimedLoopNode* node) {
    if (gTiming.status) return gTiming.status;
    DbgMsg(kDPrintf) << "DEACTIVATE";
    Get<void(int32_t, TimedLoopNode*)>(kDeactivate)(alarm, node);
    return kErrNone;
}

int32_t TimedLoopAbortAlarm(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e, uint64_t f) {
    if (gTiming.status) return gTiming.status;
    Get<void(uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t)>(kAbort)(a, b, c, d, e, f);
    return kErrNone;
}

// The full copy adds the schedule and the plans to the results of the last turn. Name, mode,
// secondary source and program are never copied: the destination keeps its own, and the two nodes
// share no handles through this function.
MgErr DataNodeSpecialCopy(const TimedLoopNode* source, TimedLoopNode* destination, int32_t full) {
    if (full) {
        std::copy_n(source->schedule, 2, destination->schedule);
        destination->isScheduled = source->isScheduled;
        std::copy_n(source->period, 2, destination->period);
        destination->hasPeriod = source->hasPeriod;
        std::copy_n(source->planned, 4, destination->planned);
        destination->processor = source->processor;
        std::copy_n(source->nextValues, 4, destination->nextValues);
        destination->options = source->options;
    }
    std::copy_n(source->actual, 4, destination->actual);
    std::copy_n(source->turns, 3, destination->turns);
    destination->wakeReason = source->wakeReason;
    destination->error.status = source->error.status;
    destination->error.code = source->error.code;
    if (source->error.status || source->error.code) return CopyLStr(source->error.source, &destination->error.source);
    // Without an error the destination's string is emptied in place and keeps its memory.
    if (destination->error.source) (*destination->error.source)->cnt = 0;
    return kErrNone;
}

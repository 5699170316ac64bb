// Stands for the driver library of GPIB boards. gpib0 has all it needs; gpib1 has no asynchronous transfers. What
// devices are sent they answer. GpibLog tells what the library was asked to do.
#include "IO/GpibLibrary.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <set>
#include <string>
#include <utility>

// Keeps one text per descriptor: ibwrt replaces it, and ibrd hands it over and empties it. Calls
// leave their outcome in globals that Ibsta, Iberr and Ibcnt read, so these have to be asked
// before the next call changes them. ibrda only notes where to put the bytes; ibwait carries the
// read out later, by way of ibrd. There is one slot for such a read, shared by all descriptors.
// Nothing here is locked, so calls must not overlap.
static std::string gLog;
static bool gIsSilent;
static std::map<int32_t, std::map<int32_t, int32_t>> gOptions;  // by descriptor
static std::map<int32_t, std::string> gAnswers;
static std::set<int32_t> gClosed;
static struct {
    int32_t descriptor;
    void* bytes;
    int64_t count;
    int32_t waits;  // until it is over
} gReading;
// The first ibdev gives 100, which keeps the descriptors of devices apart from those of the
// boards, 0 and 1.
static int32_t gStatus, gError, gCount, gLastDevice = 99;

#define GPIB(type, name) extern "C" type name
static int32_t Answer(int32_t status, int32_t error = 0) {
    gError = error;
    return gStatus = status;
}
static void Log(const char* what, int32_t descriptor, const std::string& detail = {}) {
    if (gIsSilent) return;
    gLog += std::string(what) + " " + std::to_string(descriptor) + (detail.empty() ? "" : " " + detail) + "\n";
}
GPIB(const char*, GpibLog)() {
    return gLog.c_str();
}
GPIB(void, GpibClearLog)() {
    gLog.clear();
}
GPIB(void, GpibStopLog)() {
    gIsSilent = true;
}
GPIB(int32_t, Ibsta)() {
    return gStatus;
}
GPIB(int32_t, Iberr)() {
    return gError;
}
GPIB(int32_t, Ibcnt)() {
    return gCount;
}

GPIB(int32_t, ibfindA)(const char* name) {
    // The digit at index 4 is the board: "gpib1" gives 1. The name must have at least five
    // characters.
    const int32_t board = name[4] - '0';
    if (board > 1) return Answer(kGpibError), -1;
    gClosed.erase(board);
    Answer(kGpibComplete);
    return board;
}
GPIB(int32_t, ibdev)(int32_t board, int32_t primary, int32_t, int32_t timeout, int32_t, int32_t) {
    if (board > 1) return Answer(kGpibError), -1;
    Log("ibdev", board, std::to_string(primary) + " t" + std::to_string(timeout));
    Answer(kGpibComplete);
    return ++gLastDevice;
}
GPIB(int32_t, ibconfig)(int32_t ud, int32_t option, int32_t value) {
    Log("ibconfig", ud, std::to_string(option) + "=" + std::to_string(value));
    // The previous value goes out as the error, so Iberr returns it after this call; it is 0 for
    // an option not set before.
    return Answer(kGpibComplete, std::exchange(gOptions[ud][option], value));
}
GPIB(int32_t, ibask)(int32_t ud, int32_t option, int32_t* value) {
    *value = option == kOptionSystemController ? 1 : gOptions[ud][option];
    return Answer(kGpibComplete);
}
GPIB(int32_t, ibwrt)(int32_t ud, const void* bytes, int64_t count) {
    gAnswers[ud].assign(static_cast<const char*>(bytes), size_t(count));
    Log("ibwrt", ud, gAnswers[ud]);
    gCount = int32_t(count);
    return Answer(kGpibComplete);
}
GPIB(int32_t, ibwrta)(int32_t ud, const void* bytes, int64_t count) {
    // It is the presence of option -1 that counts, not its value: setting it even to 0 makes a
    // descriptor refuse asynchronous writes.
    if (ud == 1 || gOptions[ud].count(-1)) return Answer(kGpibError | kGpibComplete, kGpibNoCapability);
    return ibwrt(ud, bytes, count);
}
GPIB(int32_t, ibrd)(int32_t ud, void* bytes, int64_t count) {
    std::string& answer = gAnswers[ud];
    // A read shorter than the answer loses the rest, as the whole answer is cleared below.
    gCount = int32_t(std::min<int64_t>(count, int64_t(answer.size())));
    std::memcpy(bytes, answer.data(), size_t(gCount));
    answer.clear();
    return Answer(kGpibComplete | kGpibEnd);
}
GPIB(int32_t, ibrda)(int32_t ud, void* bytes, int64_t count) {
    gReading = {ud, bytes, count, 2};
    return Answer(0);
}
GPIB(int32_t, ibwait)(int32_t ud, int32_t) {
    if (gClosed.count(ud)) return Answer(kGpibError);
    if (!gReading.bytes || gReading.descriptor != ud) return Answer(kGpibComplete);
    // Waits count down only once there is an answer. With waits at 2, the first ibwait after that
    // still returns 0 and the second does the read.
    if (gAnswers[ud].empty() || --gReading.waits) return Answer(0);
    // Taking the pointer out ends the pending read, so a further ibwait finds none and reports
    // completion.
    return ibrd(ud, std::exchange(gReading.bytes, nullptr), gReading.count);
}
GPIB(int32_t, ibstop)(int32_t ud) {
    Log("ibstop", ud);
    gReading = {};
    gCount = 0;
    return Answer(kGpibError | kGpibComplete, 4);
}
GPIB(int32_t, ibsic)(int32_t ud) {
    return Log("ibsic", ud), Answer(kGpibComplete | kGpibInCharge);
}
GPIB(int32_t, ibonl)(int32_t ud, int32_t) {
    if (gReading.descriptor == ud) gReading = {};
    // From here on ibwait fails for this descriptor. For a board, ibfindA lifts that again.
    gClosed.insert(ud);
    return Log("ibonl", ud), Answer(kGpibComplete);
}
GPIB(int32_t, ibrsp)(int32_t, uint8_t* byte) {
    return *byte = 0x41, Answer(kGpibComplete);
}
GPIB(void, SendIFC)(int16_t board) {
    Log("SendIFC", board), Answer(kGpibComplete);
}
GPIB(void, EnableRemote)(int16_t, const uint16_t*) {
    Answer(kGpibComplete);
}
GPIB(void, FindLstn)(int16_t, const uint16_t* list, uint16_t* results, int32_t limit) {
    // Each listed address counts as a listener. The list has to end with 0xFFFF, and gCount is
    // left as the number found.
    for (gCount = 0; list[gCount] != 0xFFFF && gCount < limit; gCount++) results[gCount] = list[gCount];
    Answer(kGpibComplete);
}

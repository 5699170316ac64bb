// The driver library of GPIB boards, which is loaded when it is first called, and looked for again while there is none.
// Its functions are those of the public standard for such drivers. Any thread may call them.
#pragma once
#include <cstdint>

// Bits of the status word, which can be set together: 0xC000 is an error with a timeout. Programs
// get them as an array in which element i is bit i, so kGpibComplete is element 8, and
// TradGPIBWait takes its mask in the same order. A status that equals kGpibError, with no other
// bit, is also what GpibNoteOutcome stores when the library lacks the function.
enum GpibStatus : uint16_t {
    kGpibError = 0x8000,
    kGpibTimeout = 0x4000,
    kGpibEnd = 0x2000,
    kGpibServiceRequest = 0x1000,
    kGpibDeviceRequests = 0x0800,
    kGpibComplete = 0x0100,
    kGpibInCharge = 0x0020,
    kGpibTrigger = 0x0002,
    kGpibClear = 0x0001,
};
// Begin reacts to it by making the transfer with the waiting function and by clearing
// hasAsyncCalls, so that later transfers on the board don't try again.
constexpr int32_t kGpibNoCapability = 11;  // an error of asynchronous transfers

// These numbers go to ibconfig and ibask as they are, so they must keep the values of the
// standard. Set options through GpibConfigure, because kOptionEOS needs another function with some
// libraries.
enum GpibOption : int32_t {
    kOptionPrimary = 1,
    kOptionSecondary = 2,
    kOptionTimeout = 3,
    kOptionEOT = 4,
    kOptionReaddress = 6,
    kOptionSystemController = 10,
    kOptionRemoteEnable = 11,
    kOptionDMA = 18,
    kOptionStatusBit = 32,
    kOptionServiceRequest = 33,
    kOptionEOS = 37,
};

// Functions for boards and devices by their descriptors. Each answers the status word; the first two answer a
// descriptor, or -1.
#define GPIB_DESCRIPTOR_FUNCTIONS(F)                                                                      \
    F(ibfindA, (const char* name))                                                                        \
    F(ibdev, (int32_t board, int32_t primary, int32_t secondary, int32_t timeout, int32_t eot, int32_t eos)) \
    F(ibconfig, (int32_t ud, int32_t option, int32_t value))                                              \
    F(ibeos, (int32_t ud, int32_t eos))                                                                   \
    F(ibask, (int32_t ud, int32_t option, int32_t* value))                                                \
    F(ibwrt, (int32_t ud, const void* bytes, int64_t count))                                              \
    F(ibwrta, (int32_t ud, const void* bytes, int64_t count))                                             \
    F(ibrd, (int32_t ud, void* bytes, int64_t count))                                                     \
    F(ibrda, (int32_t ud, void* bytes, int64_t count))                                                    \
    F(ibwait, (int32_t ud, int32_t mask))                                                                 \
    F(ibstop, (int32_t ud))                                                                               \
    F(ibtrg, (int32_t ud))                                                                                \
    F(ibclr, (int32_t ud))                                                                                \
    F(ibsic, (int32_t ud))                                                                                \
    F(ibpct, (int32_t ud))                                                                                \
    F(ibloc, (int32_t ud))                                                                                \
    F(ibrsp, (int32_t ud, uint8_t* response))                                                             \
    F(ibrpp, (int32_t ud, uint8_t* response))                                                             \
    F(ibppc, (int32_t ud, int32_t value))                                                                 \
    F(ibonl, (int32_t ud, int32_t on))                                                                    \
    F(ibgts, (int32_t ud, int32_t flag))                                                                  \
    F(ibcac, (int32_t ud, int32_t flag))                                                                  \
    F(ibcmd, (int32_t ud, const void* bytes, int64_t count))

// Functions for boards by their numbers. Lists of addresses end with 0xFFFF.
#define GPIB_BOARD_FUNCTIONS(F)                                                                       \
    F(AllSpoll, (int16_t board, const uint16_t* addresses, uint16_t* results))                        \
    F(DevClear, (int16_t board, uint16_t address))                                                    \
    F(DevClearList, (int16_t board, const uint16_t* addresses))                                       \
    F(EnableLocal, (int16_t board, const uint16_t* addresses))                                        \
    F(EnableRemote, (int16_t board, const uint16_t* addresses))                                       \
    F(FindLstn, (int16_t board, const uint16_t* addresses, uint16_t* results, int32_t limit))         \
    F(FindRQS, (int16_t board, const uint16_t* addresses, uint16_t* result))                          \
    F(PassControl, (int16_t board, uint16_t address))                                                 \
    F(PPoll, (int16_t board, uint16_t* result))                                                       \
    F(PPollConfig, (int16_t board, uint16_t address, int32_t line, int32_t sense))                    \
    F(PPollUnconfig, (int16_t board, const uint16_t* addresses))                                      \
    F(RcvRespMsg, (int16_t board, void* bytes, int64_t count, int32_t termination))                   \
    F(ReadStatusByte, (int16_t board, uint16_t address, uint16_t* result))                            \
    F(Receive, (int16_t board, uint16_t address, void* bytes, int64_t count, int32_t termination))    \
    F(ReceiveSetup, (int16_t board, uint16_t address))                                                \
    F(ResetSys, (int16_t board, const uint16_t* addresses))                                           \
    F(Send, (int16_t board, uint16_t address, const void* bytes, int64_t count, int32_t eot))         \
    F(SendCmds, (int16_t board, const void* bytes, int64_t count))                                    \
    F(SendDataBytes, (int16_t board, const void* bytes, int64_t count, int32_t eot))                  \
    F(SendIFC, (int16_t board))                                                                       \
    F(SendList, (int16_t board, const uint16_t* addresses, const void* bytes, int64_t count, int32_t eot)) \
    F(SendLLO, (int16_t board))                                                                       \
    F(SendSetup, (int16_t board, const uint16_t* addresses))                                          \
    F(SetRWLS, (int16_t board, const uint16_t* addresses))                                            \
    F(TestSRQ, (int16_t board, uint16_t* result))                                                     \
    F(TestSys, (int16_t board, const uint16_t* addresses, uint16_t* results))                         \
    F(Trigger, (int16_t board, uint16_t address))                                                     \
    F(TriggerList, (int16_t board, const uint16_t* addresses))                                        \
    F(WaitSRQ, (int16_t board, uint16_t* result))

// Made from the two lists above, which Resolve goes through as well. A function that is added to a
// list gets its pointer here and is looked up in the library without further changes.
struct GpibFunctions {  // null where the library lacks a function
// The member has the very name of the library's function, because Resolve turns that name into the
// text it looks up. Functions of the first list answer an int32_t, those of the second nothing,
// and this decides which GpibCall is chosen.
#define F(name, arguments) int32_t(*name) arguments = nullptr;
    GPIB_DESCRIPTOR_FUNCTIONS(F)
#undef F
#define F(name, arguments) void(*name) arguments = nullptr;
    GPIB_BOARD_FUNCTIONS(F)
#undef F
    int32_t (*status[3])() = {};  // status, error and count of the calling thread's last call
    // Read by GpibConfigure, which then calls ibeos instead of ibconfig.
    bool hasOwnEOS = false;       // the end-of-string option has a function of its own
};
// The table is static, so the reference stays valid. Ask again for each call all the same: the
// table of nulls isn't filled when a library is found later.
const GpibFunctions& Gpib();  // without a library all functions are null

// The outcome of the thread's last call. After ibconfig the error is the old value of the option.
struct GpibOutcome {
    // The low 16 bits of the driver's status word.
    uint16_t status;
    // The error is a code only when the status has kGpibError; NodeCall::Finish therefore passes
    // on 0 in other cases. The count is the number of bytes that a transfer has moved.
    int32_t error, count;
};
// Refers to a variable of the thread that the next GpibCall overwrites. Copy the outcome if
// another driver call, even one hidden in BoardDescriptor, comes before its last use.
const GpibOutcome& GpibLast();
// With false it asks the driver nothing and stores kGpibError, error 0 and count 0.
void GpibNoteOutcome(bool called);

// Calls a function of the table by its member pointer and notes the outcome. The parameter types
// and the argument types are deduced separately, so arguments convert at the call: Begin can pass
// a void* where ibwrta takes a const void*.
template <class... Parameters, class... Arguments>
int32_t GpibCall(int32_t (*GpibFunctions::*function)(Parameters...), Arguments... arguments) {
    const auto found = Gpib().*function;
    // A missing function answers 0x8000, which is positive. Whoever expects a descriptor must
    // therefore test GpibLast().status besides the sign.
    const int32_t answer = found ? found(arguments...) : int32_t{kGpibError};
    // Must follow the call directly and on the same thread, since the driver's status functions
    // tell of the last call.
    GpibNoteOutcome(found != nullptr);
    return answer;
}
// For functions without an answer; their success shows in GpibLast() alone.
template <class... Parameters, class... Arguments>
void GpibCall(void (*GpibFunctions::*function)(Parameters...), Arguments... arguments) {
    const auto found = Gpib().*function;
    if (found) found(arguments...);
    GpibNoteOutcome(found != nullptr);
}
// Sets an option. Learn and ApplyLocked use it for the end-of-string option too, and Learn counts
// on finding the old value in GpibLast().error afterwards.
int32_t GpibConfigure(int32_t descriptor, GpibOption option, int32_t value);

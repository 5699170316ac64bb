// Queues and notifiers, module 34.
#include "gencode/CallbackModules.h"
#include "sync/SyncObjects.h"

namespace gencode {

// The position is the routine's number. QueueFetchNoWait stands at both 25 and 26; with one of
// them removed, the two notifier routines after it would lose their numbers 27 and 28.
static const Routine kRoutines[] = {
    /*  0 */ ROUTINE(InitRelaunchData),  ROUTINE(UninitRelaunchData),  ROUTINE(NotifierObtain),
    /*  3 */ ROUTINE(NotifierRelease1),  ROUTINE(NotifierStatus),      ROUTINE(NotifierSend),
    /*  6 */ ROUTINE(NotifierWait),      ROUTINE(NotifierWaitWithHist), ROUTINE(SetSeqNumIntoSeqCountMap),
    /*  9 */ ROUTINE(UninitSeqCountMap), ROUTINE(NotifierWaitMany),    ROUTINE(NotifierWaitManyWithHist),
    /* 12 */ ROUTINE(NotifierCancel),    ROUTINE(NotifierTimeout),     ROUTINE(NotifierSpecialTimeoutForMultiple),
    /* 15 */ ROUTINE(QueueObtain),       ROUTINE(QueueRelease1),       ROUTINE(QueueStatus),
    /* 18 */ ROUTINE(QueueEnqueue),      ROUTINE(QueueLossyEnqueue),   ROUTINE(QueuePreview),
    /* 21 */ ROUTINE(QueueDequeue),      ROUTINE(QueueFlush),          ROUTINE(QueueTimeoutRead),
    /* 24 */ ROUTINE(QueueTimeoutWrite), ROUTINE(QueueFetchNoWait),    ROUTINE(QueueFetchNoWait),
    /* 27 */ ROUTINE(NotifierWaitNoWait), ROUTINE(NotifierWaitWithHistNoWait),
};

namespace {
// 29 is the table's length, from InitRelaunchData at 0 to NotifierWaitWithHistNoWait at 28.
struct QueueNotifierGencodeCallbacks final : CallbackModule_T<QueueNotifierGencodeCallbacks, 34, 29> {
    static constexpr const char* kName = "QueueNotifierGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// The static local is constructed when first asked for and lives until the program ends, so the
// pointer can be kept.
ICallbackModule* GetQueueNotifierCallbacks() {
    static QueueNotifierGencodeCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode

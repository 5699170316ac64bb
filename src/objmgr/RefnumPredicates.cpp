#include "objmgr/RefnumPredicates.h"

#include <map>
#include <mutex>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Occurrences.h"
#include "tdcore/TDOMIdImp.h"

static std::mutex gMutex;  // guards the functions; not held while one runs
static std::map<int32_t, IsARefnumFunction>& Functions() {
    static auto* functions = new std::map<int32_t, IsARefnumFunction>;
    return *functions;
}

MgErr RegisterIsARefnumFunction(int32_t kind, IsARefnumFunction function) {
    if (!function) {
        DbgMsg(kDWarnInternal) << "RegisterIsARefnumFunction : fnPtr should not be NULL";
        return kErrBadArg;
    }
    const std::lock_guard hold(gMutex);
    return TryMgErr([&] { Functions()[kind] = function; });
}

static const RefnumTest gOccurrences({kRefnumOccurrence}, [](int64_t, int64_t refnum, int64_t) -> int64_t {
    return refnum && OccurIsValid(static_cast<MagicCookie>(refnum));
});
// Automation doesn't exist on this system; instruments of this kind have no list of their numbers.
static const RefnumTest gAutomation({kRefnumAuto, kRefnumDotNet},
                                    [](int64_t, int64_t, int64_t) -> int64_t { return 0; });
static const RefnumTest gTevrin({kRefnumTevrin},
                                [](int64_t, int64_t refnum, int64_t) -> int64_t { return refnum != 0; });

int64_t CallIsARefnumFunction(int32_t kind, int64_t first, int64_t refnum, int64_t third) {
    IsARefnumFunction function = nullptr;
    {
        const std::lock_guard hold(gMutex);
        if (const auto found = Functions().find(kind); found != Functions().end()) function = found->second;
    }
    if (function) return function(first, refnum, third);
    DbgMsg(kDWarn) << "CallIsARefnumFunction : bad refnum kind = " << kind;
    return 0;
}

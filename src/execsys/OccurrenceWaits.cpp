// Elements of programs wait for occurrences.
#include "qxrt/Execution.h"
#include "qxrt/Occurrences.h"

MgErr OnOccurrenceWithTimeoutForExec(MagicCookie handler, int32_t ignorePast, int32_t timeoutMs, QE*) {
    return OnOccurrenceWithTimeout(handler, ignorePast, timeoutMs);
}
MgErr OnOccurrenceAndOccurAtTimeForExec(MagicCookie handler, int32_t ignorePast, MagicCookie occurrence, uint32_t dueMs,
                                        QE*) {
    // The wait is set up first; if that fails, or no occurrence is given, none is timed. Otherwise
    // the caller gets the result of OccurAtTime.
    const MgErr err = OnOccurrence(handler, ignorePast);
    return err || !occurrence ? err : OccurAtTime(occurrence, dueMs);
}

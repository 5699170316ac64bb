// Errors that leave a node without anybody to take them: event structures are told, and the user. The program waits for
// the user. When the program is aborted before that, the user isn't told.
#include <map>
#include <mutex>

#include "context/QXContext.h"
#include "events/EventRecords.h"
#include "execsupp/Above.h"
#include "execsupp/CallChain.h"
#include "execsupp/ErrorClusters.h"
#include "execsupp/TextResults.h"
#include "execsys/ExecObservers.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"

namespace {

struct Report {
    QE* element;  // waits until the user has seen the report
    UnhandledError error;
};
struct Reports {
    std::mutex mutex;
    uintptr_t last = 0;
    std::map<uintptr_t, Report> waiting;  // by their numbers
};
Reports& AllReports() {
    static auto& reports = *new Reports;
    return reports;
}

void GoOnWithoutReport(void* number) {
    Reports& reports = AllReports();
    QE* element;
    {
        const std::lock_guard lock(reports.mutex);
        const auto report = reports.waiting.extract(reinterpret_cast<uintptr_t>(number));
        if (!report) return;
        element = report.mapped().element;
    }
    EnQRunQ(element);
}

void Show(uint64_t number, uint64_t, uint64_t, uint64_t) {
    Reports& reports = AllReports();
    UnhandledError error;
    {
        const std::lock_guard lock(reports.mutex);
        const auto report = reports.waiting.find(number);
        if (report == reports.waiting.end()) return;
        error = report->second.error;
    }
    ShowAutomaticErrorReport(error);
    GoOnWithoutReport(reinterpret_cast<void*>(number));
}

// Has the UI thread show the error. False: the element doesn't wait.
bool Post(QE* element, UnhandledError&& error) {
    Reports& reports = AllReports();
    uintptr_t number = 0;
    if (TryMgErr([&] {
            const std::lock_guard lock(reports.mutex);
            reports.waiting.emplace(reports.last + 1, Report{element, std::move(error)});
            number = ++reports.last;
        }))
        return false;
    void* const argument = reinterpret_cast<void*>(number);
    // From here on its abort, or the report, may let the element go on at any time.
    const MgErr err = RTSetCleanupProc(GoOnWithoutReport, argument, kCleanOnClumpAbort);
    if (!err && !PostUserProcEvent(Show, number, 0, 0, 0)) return true;
    const std::lock_guard lock(reports.mutex);
    return !reports.waiting.erase(number);
}

// True when the program was called asynchronously: its caller gets the errors then.
bool IsCalledByProxy(const DSHeader* program) {
    while (const DSHeader* const caller = CallerDataSpace(program)) program = caller;
    return program->vi && program->vi->GetKind() == kPxCallerVI;
}

void TellOfError(DSHeader* program, const ErrorCluster* cluster, int32_t code, uint32_t node) {
    constexpr uint32_t kNobodyTakesIt = 2;
    AutoDSHandle<LStrHandle> source;
    if (!cluster) SetText(source.Var(), "ErrorOutOccurred had no errorClustPtr");
    const ErrorCluster without = {1, code, source.Get()};
    TellObservers<&ExecutionObserver::OnErrorIO>(kNobodyTakesIt, program, cluster ? cluster : &without, node);
}

}  // namespace

int32_t ErrorOutOccurred(DSHeader* dataSpace, QE* element, const ErrorCluster* cluster, int32_t code, int32_t nameList,
                         uint32_t trace, int32_t isTraced) {
    constexpr int32_t kGoesOn = 1, kWaits = 0;
    if (isTraced && HasExecObservers()) TellOfError(dataSpace, cluster, code, trace);
    VirtualInstrument* const vi = dataSpace->vi;
    if (!vi || !(vi->flags & viReportsErrors)) return kGoesOn;
    const QXContext* const context = QXContext::Find(ContextOfVI(vi));
    const bool isShown = context && context->ReportsErrors() && UserSeesErrors() && !IsCalledByProxy(dataSpace);
    const bool isHeard = IsEventRegistered(EventSource(), kAutoErrorOccurredEvent);
    if (!isShown && !isHeard) return kGoesOn;
    UnhandledError error{vi, code, {}, {}};
    if (TryMgErr([&] {
            const bool isGiven = cluster && cluster->status;
            if (isGiven) error.code = cluster->code;
            error.source = isGiven ? std::string(TextOf(cluster->source)) : nameList ? NodeName(nameList, 0) : "";
            error.callers = CallChainText(dataSpace);
        }))
        return kGoesOn;
    if (isHeard)
        RaiseEvent<AutoErrorOccurredD>(EventSource(), kAutoErrorOccurredEvent, true, error.code,
                                       EventText(error.source.data(), error.source.size()));
    return isShown && element && Post(element, std::move(error)) ? kWaits : kGoesOn;
}

// Shows dialogs of programs to the viewer who operates their panels.
#include "dialogs/Above.h"
#include "execsys/DSHeader.h"
#include "execsys/PostedProcedures.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "protocols/RTLines.h"
#include "vi/VISet.h"

namespace {

class Dialog final : public FPAsyncRef {
public:
    Dialog(uint32_t viKey, PostedProcRecord* record, std::function<void(bool)> answered)
        : FPAsyncRef(kDialog, viKey), m_record(record), m_answered(std::move(answered)) {}
    void Complete() override {
        if (m_answered && PostedProcRecIsValid(m_record)) m_answered(answer > 0);  // false without an answer
        PostedProcRecFire(m_record);
    }

private:
    PostedProcRecord* const m_record;
    const std::function<void(bool)> m_answered;
};

}  // namespace

bool AskViewer(const PostedProcBlock& posted, const ProgramQuestion& question) {
    constexpr uint32_t kAnyPlace = 32767;
    const DSHeader* const program = posted.caller ? posted.caller->owner : nullptr;
    VirtualInstrument* const vi = program ? program->vi : nullptr;
    const RemoteFPObserver* const viewer = vi ? FindRemoteObserverOfCallers(*vi, nullptr) : nullptr;
    // On a real-time target nobody else can answer, even if the host has closed the panel.
    const Held<FPServerConnection> host = vi && !viewer ? FindHostsPanels(ContextOfVI(vi)) : Held<FPServerConnection>();
    FPConnection* const line = viewer ? &viewer->connection : host.get();
    if (!line || !line->IsServingEnd() || line->isDebugging) return false;
    auto& connection = static_cast<FPServerConnection&>(*line);
    const uint32_t viKey = viewer ? viewer->viKey : 0;
    auto alert = std::make_shared<FPAlert>();
    alert->text = question.message;
    alert->title = question.firstButton;
    alert->button = question.secondButton;
    alert->defaultButton = 1;
    alert->layout[0] = alert->layout[1] = kAnyPlace;
    // From here on the program waits for the request, which ends at the latest with the connection.
    alert->cookie = connection.requests.Add(std::make_unique<Dialog>(viKey, posted.record, question.answered));
    if (!alert->cookie) return true;
    const uint32_t cookie = alert->cookie;
    const uint32_t opCode = question.hasSecond ? kFPServerTwoButtonAlert : kFPServerOneButtonAlert;
    if (connection.PostMessage(opCode, viKey, std::move(alert)))
        if (const std::unique_ptr<FPAsyncRef> request = connection.requests.Take(cookie, FPAsyncRef::kDialog))
            request->Complete();
    return true;
}

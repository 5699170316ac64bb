// Dialogs of programs, for the viewer who operates their panels.
#include "dialogs/Above.h"
#include "execsys/DSHeader.h"
#include "execsys/PostedProcedures.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"

namespace {

class Dialog final : public FPAsyncRef {
public:
    Dialog(uint32_t viKey, PostedProcRecord* record, uint8_t* to)
        : FPAsyncRef(kDialog, viKey), m_record(record), m_answer(to) {}
    void Complete() override {
        if (m_answer && PostedProcRecIsValid(m_record)) *m_answer = answer > 0;  // false without an answer
        PostedProcRecFire(m_record);
    }

private:
    PostedProcRecord* const m_record;
    uint8_t* const m_answer;
};

}  // namespace

bool AskViewer(const PostedProcBlock& posted, const ProgramQuestion& question) {
    constexpr uint32_t kAnyPlace = 32767;
    const DSHeader* const program = posted.caller ? posted.caller->owner : nullptr;
    VirtualInstrument* const vi = program ? program->vi : nullptr;
    const RemoteFPObserver* const viewer = vi ? FindRemoteObserverOfCallers(*vi, nullptr) : nullptr;
    if (!viewer || !viewer->connection.IsServingEnd() || viewer->connection.isDebugging) return false;
    auto& connection = static_cast<FPServerConnection&>(viewer->connection);
    auto alert = std::make_shared<FPAlert>();
    alert->text = question.message;
    alert->title = question.firstButton;
    alert->button = question.secondButton;
    alert->defaultButton = 1;
    alert->layout[0] = alert->layout[1] = kAnyPlace;
    // From here on the program waits for the request, which ends with the connection at the latest.
    alert->cookie = connection.requests.Add(std::make_unique<Dialog>(viewer->viKey, posted.record, question.answer));
    if (!alert->cookie) return true;
    const uint32_t cookie = alert->cookie;
    const uint32_t opCode = question.hasSecond ? kFPServerTwoButtonAlert : kFPServerOneButtonAlert;
    if (connection.PostMessage(opCode, viewer->viKey, std::move(alert)))
        if (const std::unique_ptr<FPAsyncRef> request = connection.requests.Take(cookie, FPAsyncRef::kDialog))
            request->Complete();
    return true;
}

#include "project/DeployDialog.h"

#include <climits>

#include "debugger/ErrorTools.h"
#include "dialogs/Dialogs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Time.h"
#include "project/ComObject.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

constexpr int32_t kDeployTexts = 760;

CPCDeployDialog::CPCDeployDialog(bool isSilent) : m_isSilent(isSilent) {
    if (!isSilent) DbgMsg(kDWarnInternal) << "Non-silent CPCDeployDialog in !PWReady and !RunTimeDeploy ";
}
void CPCDeployDialog::ShowStart() {
    SetStatus(DeployStatus::kBegins, m_position + 1);
    SetStatus(DeployStatus::kDeploys, m_position + 1);
}
void CPCDeployDialog::ShowFinish(bool failed, bool warned, bool isEmbedded) {
    SetStatus(failed   ? DeployStatus::kDeployFailed
              : warned ? DeployStatus::kDeployedWithWarnings
                       : DeployStatus::kDeployed,
              isEmbedded ? m_position : m_maximum);
}
void CPCDeployDialog::Step() const {
    if (!m_isSilent) DlgBoxStep(nullptr);
}
bool CPCDeployDialog::CheckCancel() {
    DlgBoxStep(nullptr);
    if (m_isCancelled && !m_isAnnounced) {
        m_isAnnounced = true;
        SetStatus(DeployStatus::kIsCancelled, m_maximum);
    }
    return m_isCancelled;
}

// The dialog as providers see it.

class CDeployDialogInterface : public OneFace<IqxDeployDialogSite, kIqxDeployDialogSiteId> {
public:
    explicit CDeployDialogInterface(CPCDeployDialog& dialog) : m_dialog(&dialog) {}
    void Detach() { m_dialog = nullptr; }
    HResult CheckProgress(uint32_t* isDone) override {
        constexpr int64_t kPatienceMs = 1500;
        constexpr int32_t kWaits = 43;
        if (!m_dialog) return kHResultFail;
        m_dialog->Step();
        const bool isCancelled = m_dialog && m_dialog->CheckCancel();
        if (!m_dialog) return kHResultFail;
        if (!isCancelled) {
            m_cancelledMs = 0;
            m_hasTold = false;
        } else if (!m_cancelledMs) {
            m_cancelledMs = MonotonicMs();
        } else if (!m_hasTold && MonotonicMs() - m_cancelledMs > kPatienceMs) {
            m_hasTold = true;
            m_dialog->Report(GetAppIndString(kDeployTexts, kWaits));
        }
        if (isDone) *isDone = IsDone();
        return isCancelled ? kHResultAborted : kHResultOK;
    }
    HResult AppendLine(const wchar_t* text, uint32_t) override {
        if (!m_dialog || IsDone()) return kHResultFail;
        m_dialog->Report(Utf8FromWide(text));
        return kHResultOK;
    }

private:
    bool IsDone() const { return m_dialog->GetPosition() >= m_dialog->GetMaximum(); }
    CPCDeployDialog* m_dialog;
    int64_t m_cancelledMs = 0;
    bool m_hasTold = false;
};

DeployDialogSite::DeployDialogSite(CPCDeployDialog& dialog) : m_object(NewComObject<CDeployDialogInterface>(dialog)) {}
DeployDialogSite::~DeployDialogSite() {
    m_object->Detach();
    m_object->Release();
}
IqxDeployDialogSite* DeployDialogSite::Get() const {
    return m_object;
}

// Asking for the user's name and password.

namespace {
enum Item : int32_t { kUser = 2, kPassword, kOK, kCancel };
struct Login {
    CredentialsSink* const sink;
    LoginAnswer answer = LoginAnswer::kRefused;
};
int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void* data) {
    auto& login = *static_cast<Login*>(data);
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    if (item == kOK) {
        const std::string user = DlgGetCtrlValText(dialog, kUser), password = DlgGetCtrlValText(dialog, kPassword);
        const bool isRight = !login.sink || !login.sink->TakeCredentials(user.c_str(), password.c_str());
        login.answer = isRight ? LoginAnswer::kAccepted : LoginAnswer::kRefused;
        DlgQuit(dialog, 1);
    }
    if (item == kCancel || event->what == weDlgCancel) {
        login.answer = LoginAnswer::kCancelled;
        DlgQuit(dialog, 0);
    }
    return 0;
}
}  // namespace

LoginAnswer RunCredentialsDialog(CredentialsSink* sink) {
    constexpr uint32_t kLoginDialog = 7550;
    constexpr int32_t kLoginTexts = 34187;
    Login login{sink};
    ObjectHeap* const dialog =
        gDebugSwitches.unattended ? nullptr : LoadEngineDialog(kLoginDialog, HandleEvent, &login);
    if (!dialog) return LoginAnswer::kCancelled;
    DlgSetTitleStd(dialog, GetAppIndString(kLoginTexts, 1));
    DlgMove(dialog, kAnyDialogPlace, kAnyDialogPlace);
    SetReturnButton(dialog, kOK);
    DlgSetKbdFocus(dialog, kUser, 0, INT_MAX);
    DlgBoxLoop(dialog);
    DlgUnload(dialog);
    return login.answer;
}

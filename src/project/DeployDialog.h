// Tells the progress of a deployment, and whether it has been cancelled. The engine has no window of its own for it:
// derive from CPCDeployDialog to get the messages.
#pragma once
#include <cstdint>
#include <string>

#include "project/DeploymentModel.h"

enum class DeployStatus : uint32_t {
    kBegins = 4,
    kDeploys = 5,
    kIsPrepared = 6,
    kIsCancelled = 7,
    kPreprocesses = 8,
    kHasNothingToDeploy = 9,
    kDeployFailed = 19,
    kDeployed = 20,
    kHasNothingToUndeploy = 26,
    kUndeployed = 29,
    kUndeployFailed = 30,
    kDeployedWithWarnings = 37,
    kRefreshesConflicts = 42,
};

class CPCDeployDialog {
public:
    explicit CPCDeployDialog(bool isSilent);
    virtual ~CPCDeployDialog() = default;
    CPCDeployDialog(const CPCDeployDialog&) = delete;
    CPCDeployDialog& operator=(const CPCDeployDialog&) = delete;

    virtual void SetStatus(DeployStatus, uint32_t /* position */) {}
    // Adds a line to the report; this one and AppendStatus aren't called when it is silent.
    virtual void AppendMessage(const std::string&) {}
    virtual void AppendStatus(const std::string&) {}
    virtual void AutoClose(bool /* succeeded */) {}

    bool IsSilent() const { return m_isSilent; }
    uint32_t GetPosition() const { return m_position; }
    uint32_t GetMaximum() const { return m_maximum; }
    void SetPosition(uint32_t position) { m_position = position; }
    void SetMaximum(uint32_t maximum) { m_maximum = maximum; }
    void SetStepCount(uint32_t steps) { m_maximum = steps + 4; }
    void ShowStart();
    void ShowFinish(bool failed, bool warned, bool isEmbedded);
    void Report(const std::string& line) {
        if (!m_isSilent) AppendMessage(line);
    }

    void Step() const;   // lets the engine handle the user's input
    bool CheckCancel();  // also handles input; true when the user has cancelled
    void Cancel() { m_isCancelled = true; }
    bool IsCancelled() const { return m_isCancelled; }

private:
    const bool m_isSilent;
    bool m_isCancelled = false, m_isAnnounced = false;
    uint32_t m_position = 0, m_maximum = 100;
};

// The dialog as an object that providers find attached to the project's site. It outlives the dialog if somebody holds
// it.
class CDeployDialogInterface;
class DeployDialogSite {
public:
    explicit DeployDialogSite(CPCDeployDialog& dialog);
    ~DeployDialogSite();
    DeployDialogSite(const DeployDialogSite&) = delete;
    DeployDialogSite& operator=(const DeployDialogSite&) = delete;
    IqxDeployDialogSite* Get() const;

private:
    CDeployDialogInterface* m_object;  // holds a reference
};

// Asks for a name and a password, and gives them to sink, which may be null. An unattended engine asks nobody.
enum class LoginAnswer : uint32_t { kAccepted = 1, kCancelled = 2, kRefused = 3 };
LoginAnswer RunCredentialsDialog(CredentialsSink* sink);

#include "saveload/LoadFailure.h"

#include <string>

#include "QXManager/Above.h"
#include "linker/Above.h"
#include "linker/DeferredAction.h"
#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/VersionText.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"

constexpr int32_t kWhatFailed = 305, kReasons = 14547;

static void Insert(std::string& text, const std::string& value) {
    const size_t place = text.find("%s");
    if (place != std::string::npos) text.replace(place, 2, value);
}

static std::string ReasonOf(LoadError error, uint32_t savedVersion) {
    if (error.loadCode == kLoadOlderVersion && IsVersionLoadable(savedVersion, kRunningVersion, true))
        error.loadCode = kLoadOlderIfAllowed;
    std::string reason = GetAppIndString(kReasons, error.loadCode);
    Insert(reason, savedVersion ? VersionToString(savedVersion, 0) : "?");
    Insert(reason, VersionToString(kRunningVersion, 0));
    return reason;
}

std::string LoadFailureText(const LinkIdentity& identity, LoadError error, uint32_t savedVersion) {
    const std::string reason = ReasonOf(error, savedVersion);
    std::string text = GetAppIndString(kWhatFailed, 1);
    Insert(text, identity.GetDisplayString());
    return reason.empty() ? text : text + "\n" + reason;
}

// Whether the failure is shown to people. A missing part of an item shows in the item itself.
static bool IsForUser(const LinkIdentity& identity, LoadError error, const LoadState& load) {
    if (load.flags & kLoadMember && error.mgErr == kErrVIKindNotSupported) return false;
    return identity.Matches(load.root);
}

class Telling final : public DeferredAction {
public:
    Telling(MgErr err, const std::string& text) : m_err(err), m_text(text) {}
    void Run() override {
        // Otherwise the window of the progress would stay until the error has been read.
        PostLoadProgress(kLoadEnds, LinkIdentity(), PathRef());
        ErrDialogStd(m_err, m_text);
    }

private:
    const MgErr m_err;
    const std::string m_text;
};

// Shows the error when the whole load has ended: people may go on working until then.
void TellUserAfterLoad(MgErr err, const std::string& text, const LoadState& load) {
    if (load.flags & (kLoadQuietly | kLoadFailsSilently) || load.isCancelled) return;
    const DeferralScope deferral;
    TryMgErr([&] { QueueDeferredAction(new Telling(err, text)); });
}

void ReportLoadFailure(const LinkIdentity& identity, LoadError error, LoadState& load, uint32_t savedVersion) {
    DbgMsg(kDPrintf) << "can't load vi:" << identity << ", error code= " << DbgFmtHex("0x%08x", error.loadCode)
                     << ", mgerr= " << error.mgErr;
    if (!IsForUser(identity, error, load)) return;
    load.whyNot = ReasonOf(error, savedVersion);
    TellUserAfterLoad(error.mgErr, LoadFailureText(identity, error, savedVersion), load);
}

#include "saveload/LoadFailure.h"

#include <map>

#include "QXManager/Above.h"
#include "archives/QXLibp.h"
#include "linker/Above.h"
#include "linker/DeferredAction.h"
#include "linker/FileLocator.h"
#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/VersionText.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"

constexpr int32_t kWhatFailed = 305, kReasons = 14547;

std::string FillIn(std::string text, std::initializer_list<std::string> values) {
    size_t at = 0;
    for (const std::string& value : values) {
        if ((at = text.find("%s", at)) == text.npos) break;
        text.replace(at, 2, value);
        at += value.size();  // the value may have a "%s", too
    }
    return text;
}

std::string LoadFailureReason(LoadError error, uint32_t savedVersion) {
    if (error.loadCode == kLoadOlderVersion && IsVersionLoadable(savedVersion, kRunningVersion, true))
        error.loadCode = kLoadOlderIfAllowed;
    return FillIn(GetAppIndString(kReasons, error.loadCode),
                  {savedVersion ? VersionToString(savedVersion, 0) : "?", VersionToString(kRunningVersion, 0)});
}

std::string LoadFailureText(const LinkIdentity& identity, LoadError error, uint32_t savedVersion) {
    const std::string reason = LoadFailureReason(error, savedVersion);
    const std::string text = FillIn(GetAppIndString(kWhatFailed, 1), {identity.GetDisplayString()});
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

// By the files. Users ask later why a VI can't run: then the load that knew why its callee is missing has long ended.
namespace {
struct Failure {
    std::string reason;
    FileState file;  // as it was then
};
std::map<std::string, Failure>& LastFailures() {
    static std::map<std::string, Failure> all;
    return all;
}
FileState StateOf(const PathRef& item) {  // of its packed library, if it lies in one
    PathRef library;
    const bool isPacked = !QXLibpDivideQXLibpPath(item, &library, nullptr);
    return FileState::Of((isPacked ? library : item).ToString(PathRefFormatUnix()));
}
}  // namespace
std::string LastLoadFailure(const PathRef& file) {
    const std::string name = file.ToString(PathRefFormatUnix());
    const auto last = LastFailures().find(name);
    if (last == LastFailures().end()) return "";
    const FileState now = StateOf(file), &then = last->second.file;
    return now.IsOtherThan(then) || then.IsOtherThan(now) ? "" : last->second.reason;
}

void ReportLoadFailure(const LinkIdentity& identity, LoadError error, LoadState& load, uint32_t savedVersion) {
    DbgMsg(kDPrintf) << "can't load vi:" << identity << ", error code= " << DbgFmtHex("0x%08x", error.loadCode)
                     << ", mgerr= " << error.mgErr;
    const std::string reason = LoadFailureReason(error, savedVersion);
    const PathRef file = RealPath(identity);
    // Who only looks for the file knows less than the load before, and less than the file itself tells.
    if (error.loadCode != kLoadNoFile) LastFailures()[file.ToString(PathRefFormatUnix())] = {reason, StateOf(file)};
    if (!IsForUser(identity, error, load)) return;
    load.whyNot = reason;
    TellUserAfterLoad(error.mgErr, LoadFailureText(identity, error, savedVersion), load);
}

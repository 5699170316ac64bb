// VIs of this machine that a page in a browser shows. Anybody may have made the page: no VI is loaded, let alone run,
// before the settings allow it and the user trusts the server.
#include <algorithm>
#include <cstring>

#include "archives/DefaultPaths.h"
#include "context/QXContext.h"
#include "dialogs/Alerts.h"
#include "execsupp/ErrorClusters.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "protocols/PluginPanels.h"
#include "server/References.h"
#include "tdcore/QualifiedName.h"
#include "vi/VIDisposal.h"

namespace {

// kTexts is the list that GetAppIndString reads from, and the other constants are entries in it,
// so they have to agree with the order of the texts there.
constexpr int32_t kTexts = 26003, kQuestion = 1, kRunOnce = 2, kTrust = 3, kCancel = 4, kMore = 5,
                  kHowToAllow = 6, kTitle = 7, kDenied = 8;
constexpr char kTrusted[] = "TrustedServers";

// Gives null when the folder isn't found or the file can't be opened. The caller must check for
// that: MayRunForServer takes it as a refusal, so missing settings allow nothing.
Held<ConfigManager> OpenSettings() {
    const AutoPath folder{PathRef(PathRef::kAbsolute)};
    ConfigManager* settings = nullptr;
    MgErr err = GetAppFolder(kDefaultDataFolder, folder);
    if (!err) err = CfgOpenConfigFile(AutoPath(PathRef{Path(folder)}.Append("QXBrowserPlugin.ini")), &settings);
    if (!settings) DbgMsg(kDWarn) << "RunLocalMgr::GetConfig: couldn't get our own ConfigManager. err=" << err;
    return Held<ConfigManager>::Adopt(settings);
}

std::string TextAbout(int32_t entry, const std::string& viName, const std::string& server) {
    return FillText(GetAppIndString(kTexts, entry), {viName, server});
}

MgErr LoadAndShow(PluginInstance& instance, const std::string& viName) {
    MgErr err = kErrNone;
    static uint32_t pages = 0;  // makes names unique: another page may show the same VI, or have shown it until now
    const std::string contextName = "Browser " + std::to_string(++pages) + ": " + viName;
    QXContext* const context = QXContext::Open(&err, contextName, kAutoReleaseWhenEmpty);
    if (!context) return err;
    instance.context = context;
    QualifiedName name;
    err = name.Insert(viName, 0);
    // The number of the context is part of the identity, so the same VI name and path on two pages
    // give two identities.
    const LinkIdentity identity = LinkIdentity::Intern(name, context->GetNumber(), instance.localPath);
    const uint64_t flags = instance.flags & kPluginLoadsFromPath ? uint64_t{kLoadSearchesNot} : 0;
    VirtualInstrument* const vi = err ? nullptr : LoadVIByIdentity(identity, flags, &err);
    if (!vi) {
        // Nothing has been loaded into the context, so the reference from Open is given back here.
        // A null VI without an error still has to end as one, or the caller would take the page as
        // shown.
        context->ReleaseRef();
        return err ? err : MgErr{kErrNotFound};
    }
    err = ShowInPluginWindow(instance, *vi);
    if (err) CloseVI(*vi);
    return err;
}

}  // namespace

// Two gates in this order: the setting has to allow local runs at all, then the server has to be
// in the list or the user has to agree. A server in the list doesn't help while the setting is
// off.
MgErr MayRunForServer(const std::string& viName, const std::string& server) {
    const Held<ConfigManager> settings = OpenSettings();
    int32_t isAllowed = 0;
    // Read returns an error code, so a setting that can't be read counts as one that is off.
    if (!settings || settings->Read(FourCC("Bool"), std::string("AllowBrowserToRunVIsLocally"), &isAllowed) ||
        !isAllowed) {
        const std::string cancel = GetAppIndString(kTexts, kCancel), title = GetAppIndString(kTexts, kTitle);
        constexpr int32_t kCancels = 2;
        // The answer decides only whether the explanation follows. The run is refused either way.
        if (TwoButtonAlertStd(TextAbout(kDenied, viName, server), GetAppIndString(kTexts, kMore), cancel, kCancels,
                              title))
            OneButtonAlertStd(GetAppIndString(kTexts, kHowToAllow), {}, title);
        return kErrNotSupported;
    }
    std::vector<std::string> trusted;
    // The result of this read isn't checked: as long as the list has no matching name, the user is
    // asked.
    settings->Read(FourCC("NStV"), std::string(kTrusted), &trusted);
    if (std::ranges::any_of(trusted, [&](const std::string& one) { return StdStringCaseEqual(one, server); }))
        return kErrNone;
    enum { kOnce = 1, kFromNowOn = 2, kNo = 3 };
    const int32_t answer = AskUser(
        TextAbout(kQuestion, viName, server),
        {GetAppIndString(kTexts, kRunOnce), GetAppIndString(kTexts, kTrust), GetAppIndString(kTexts, kCancel)}, kNo);
    // Tests for the two answers that agree, so that any other result counts as a refusal.
    if (answer != kOnce && answer != kFromNowOn) return kErrCancelled;
    // A server such as "lab:8000" would come back from the list as the two names "lab" and "8000".
    // It still runs this time, but the user is asked again at the next.
    if (answer == kFromNowOn && server.find(':') == std::string::npos) {  // a colon separates the names in the list
        trusted.insert(trusted.begin(), server);
        settings->Write(FourCC("NStV"), std::string(kTrusted), &trusted, false);
    }
    return kErrNone;
}

MgErr FPRunVILocally(PluginInstance& instance) {
    DbgMsg(kDPrintf) << "Running VI locally.";
    // The name may fill the whole array without a terminating zero, so its length is limited by
    // the array's size.
    const std::string viName(instance.viName, strnlen(instance.viName, sizeof instance.viName));
    const std::string server = instance.server ? instance.server : "";
    const bool isWhole = !viName.empty() && !server.empty() && instance.localPath;
    MgErr err = isWhole ? MayRunForServer(viName, server) : MgErr{kErrBadArg};
    if (!err) err = LoadAndShow(instance, viName);
    // Refusals, incomplete pages and failed loads all end the panel here, so the functions above
    // only return their error.
    if (err) EndPluginPanel(instance, err);
    return err;
}

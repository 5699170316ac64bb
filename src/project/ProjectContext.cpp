/*
 * Gives modules reference-counted faces on a context, on its VIs and on a list of those VIs. The
 * context wrapper stores just the number of its context and looks it up again when called, so a
 * context that has gone makes a call fail instead of leaving a stale pointer. Its methods mostly
 * run through OnContext or OnTarget, which check the argument, find the object and turn exceptions
 * into failure codes. VIs go out through NewVIWrapper, from OpenVI as well as from the list, and a
 * VI wrapper tests its pointer with IsValidVI before touching the VI. News from the context
 * reaches the modules' observers through Notify.
 */
#include "project/ProjectContext.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>

#include "archives/PseudoPaths.h"
#include "context/ContextConfig.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "context/ExecBehaviors.h"
#include "context/QXTarget.h"
#include "linker/LinkIdentity.h"
#include "linker/VILoad.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelOpening.h"
#include "project/ComObject.h"
#include "project/PluginModel.h"
#include "project/Project.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "protocols/RTTargets.h"
#include "protocols/TSListener.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

// By COM convention a positive code is a success, so a caller that tests just for failure takes
// this for OK; it has to compare the value.
constexpr HResult kHResultNothing = 1;

// A VI as modules see it. The VI may be closed by force, and the functions then fail.
class CContextVI : public OneFace<IqxVirtualInstrument, kIqxVirtualInstrumentId> {
public:
    // The VI isn't purgeable while the wrapper lives; the destructor makes it so again.
    explicit CContextVI(VirtualInstrument& vi) : m_vi(&vi) { SetPurgeability(vi, false); }
    ~CContextVI() {
        // The pointer may be stale by now if the VI was closed by force, hence the test before the
        // VI is touched.
        if (IsValidVI(m_vi)) SetPurgeability(*m_vi, true);
    }
    HResult Reserved3() override { return kHResultOK; }
    // Hands out the low four bits of the state alone: a state of 0x12 arrives as 2.
    HResult GetExecState(uint32_t* out) override {
        if (!out) return kHResultNullPointer;
        if (!IsValidVI(m_vi)) return kHResultFail;
        *out = m_vi->GetExecState() & 0xF;
        return kHResultOK;
    }
    HResult GetName(wchar_t** out) override {
        return IsValidVI(m_vi) ? GiveWideStr(m_vi->Identity().GetDisplayString(), out) : kHResultFail;
    }
    // A VI that has been closed, or one without a path, is no failure here, unlike in GetName: the
    // caller gets an empty string and kHResultOK.
    HResult GetPath(LStrHandle* out) override {
        if (!out) return kHResultNullPointer;
        const Path path = IsValidVI(m_vi) ? m_vi->Identity().GetPath() : nullptr;
        const std::string text = path ? path->ToString(PathRefFormatDisplay()) : std::string();
        return StdStringToLStrHandleSafe(text, out) ? kHResultNoMemory : kHResultOK;
    }
    // Gives 0 both for a path that isn't a file and for a VI that has no path or has been closed.
    HResult HasFile(uint32_t* out) override {
        if (!out) return kHResultNullPointer;
        const Path path = IsValidVI(m_vi) ? m_vi->Identity().GetPath() : nullptr;
        *out = path && path->IsFile();
        return kHResultOK;
    }
    HResult Save() override { return kHResultFail; }  // the engine can't save programs
    HResult Run() override {
        if (IsValidVI(m_vi)) m_vi->Execution().Go();
        return kHResultOK;
    }
    // The caller's buffer must have room for 16 bytes; there is no length to check it against.
    HResult GetSignature(uint8_t* bytes) override {
        if (!bytes) return kHResultNullPointer;
        if (!IsValidVI(m_vi)) return kHResultFail;
        const auto& signature = m_vi->Settings().signatures[0];
        std::copy_n(reinterpret_cast<const uint8_t*>(&signature), 16, bytes);
        return kHResultOK;
    }

private:
    VirtualInstrument* const m_vi;
};

// The VIs that were in the context when the list was made, without those that have been closed since.
class CContextEnumVI : public OnlyList<IqxEnumVirtualInstrument, kIqxEnumVirtualInstrumentId> {
public:
    // Takes the first snapshot through Reset, so the list is ready for Next at once.
    explicit CContextEnumVI(uint64_t context) : m_context(context) { Reset(); }
    // Moves on until count VIs have been given or the snapshot ends. With three VIs of which the
    // second has been closed, Next(3) gives two wrappers, sets fetched to 2 and returns
    // kHResultNothing. A count of 0 returns kHResultNothing, too.
    HResult Next(uint32_t count, IqxVirtualInstrument** out, uint32_t* fetched) override {
        uint32_t given = 0;
        while (given < count && m_next < m_vis.size()) {
            VirtualInstrument* const vi = m_vis[m_next++];
            // Without an array, as Skip calls it, a valid VI is just counted. With one, a VI whose
            // wrapper can't be made isn't counted, and the next VI takes its place in the array,
            // so the given entries have no gaps.
            if (IsValidVI(vi) && (!out || !NewVIWrapper(*vi, &out[given]))) given++;
        }
        if (fetched) *fetched = given;
        return given == count && count ? kHResultOK : kHResultNothing;
    }
    // Goes through Next so that closed VIs don't count as skipped, just as they don't count as
    // given.
    HResult Skip(uint32_t count) override { return Next(count, nullptr, nullptr); }
    // Takes a new snapshot rather than just going back to the start, so VIs opened or closed in
    // the meantime change what the list gives afterwards.
    HResult Reset() override {
        m_vis.clear();
        m_next = 0;
        for (TestSetIterator all(m_context); VirtualInstrument* const vi = all.Next();) m_vis.push_back(vi);
        return kHResultOK;
    }

private:
    const uint64_t m_context;
    std::vector<VirtualInstrument*> m_vis;
    size_t m_next = 0;
};

// Compares with the one context that GetContext returns for a project. Other contexts, such as
// those of further targets, don't match, and ApplyServerSettings leaves them to their binding.
bool IsContextOfProject(uint64_t context) {
    return std::ranges::any_of(CProject::All(), [context](const CProject* project) {
        const QXContext* const own = project->GetContext();
        return own && own->GetNumber() == context;
    });
}
// Applies the settings of a project's own context to its server, which belongs to this process; other machines apply
// their settings themselves. Without settings for the port and for listening, the server isn't switched on. All
// settings are read first, since observers of the server may close the project.
MgErr ApplySettingsToServer(const QXContext& context) {
    const uint64_t number = context.GetNumber();
    const SettingsPtr settings = context.Parts().settings;
    if (!settings) return kErrNone;
    // A copy: nothing below changes the stored configuration until SetContextConfig puts the copy
    // back.
    ContextConfig config = *GetContextConfig(number);
    std::string name = config.serviceName;
    int32_t port = config.tcpPort, isOn = 0;
    ReadAccessList(*settings, "server.vi.access", &config.viAccess);
    // Read returns an error code, so a zero result means that the setting is there.
    const bool hasPort = !settings->Read(FourCC("I32 "), std::string("server.tcp.port"), &port);
    const bool hasSwitch = !settings->Read(FourCC("Bool"), std::string("server.tcp.enabled"), &isOn);
    settings->Read(FourCC("NStr"), std::string("server.tcp.serviceName"), &name);

    // A port of 70000 is out of range: the access list read above is still stored, but the port
    // isn't, and the function ends with kErrBadArg. If the stored port is 3363 and 3364 is read,
    // the port moves.
    const bool isPort = port >= 0 && port <= UINT16_MAX, moves = isPort && port != config.tcpPort;
    if (moves) config.tcpPort = port;
    SetContextConfig(number, std::move(config));
    if (!isPort) return kErrBadArg;
    // A server whose port moves is switched off first. It comes back below, and just if both
    // settings are present and the switch is on.
    MgErr err = moves ? TSSetServerStatus(number, false) : MgErr{kErrNone};
    if (err || !hasPort || !hasSwitch) return err;
    // The name is set before the server is switched, so that the server comes up under it; if that
    // fails, the switch isn't touched.
    err = SetServiceName(number, name);
    return err ? err : TSSetServerStatus(number, isOn);
}

// One object with two faces for modules, and at the same time the observer that the context calls.
// It holds one reference to the context, taken in the constructor and given back in the
// destructor.
class CContextWrapper : public IqxContext3, public IqxContextInternal, public CntxtObserver {
public:
    // The three context ids all lead to the one IqxContext3 face; the internal face is another
    // base class and so needs an entry of its own.
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const InterfaceMapEntry map[] = {
            FaceOf<CContextWrapper, IqxContext3>(kIqxContextId), FaceOf<CContextWrapper, IqxContext3>(kIqxContext2Id),
            FaceOf<CContextWrapper, IqxContext3>(kIqxContext3Id),
            FaceOf<CContextWrapper, IqxContextInternal>(kIqxContextInternalId), kNoMoreFaces};
        return map;
    }
    explicit CContextWrapper(QXContext& context) : m_number(context.GetNumber()) { context.AddRef(); }
    // The wrapper leaves the context's observers before it releases its reference. Otherwise the
    // context could go on calling an object that no longer exists, and the release might be the
    // one that ends the context.
    ~CContextWrapper() {
        if (QXContext* const context = GetQXContext()) {
            if (context->HasCntxtObserver(this)) context->RemoveACntxtObserver(this, false);
            context->ReleaseRef();
        }
    }
    QXContext* GetQXContext() override { return QXContext::Find(m_number); }

    HResult GetName(wchar_t** out) override {
        return OnContext(out, [&](const QXContext& context) { return GiveWideStr(context.GetName(), out); });
    }
    HResult SetName(const wchar_t* name) override {
        return OnContext(name, [&](QXContext& context) { return ToResult(context.SetName(Utf8FromWide(name))); });
    }
    HResult GetTargetAddress(wchar_t** out) override {
        return OnTarget(out, [&](const QXTarget& target) { return GiveWideStr(target.GetName(), out); });
    }
    // The address may change just while the target is offline, so an online target is taken
    // offline first. An address that differs from the present one in case alone counts as the same
    // and gives kHResultNothing, without going offline.
    HResult SetTargetAddress(const wchar_t* address) override {
        return OnTarget(address, [&](QXTarget& target) {
            const std::string text = Utf8FromWide(address);
            if (!strcasecmp(text.c_str(), target.GetName().c_str())) return kHResultNothing;
            uint32_t isOnline = 0;
            // SetOnline also reports success while the change is still in progress, so the state
            // is read again; if the target is still online, the old address stays.
            if (!IsOnline(&isOnline) && isOnline && (SetOnline(0) || IsOnline(&isOnline) || isOnline))
                return kHResultFail;
            // The address is kept in two places, as the target's name, which GetTargetAddress
            // reads, and in the binding. Both have to change together.
            target.SetName(text);
            GetQXContext()->Parts().binding->SetAddress(text);
            return kHResultOK;
        });
    }
    HResult OpenVI(const QualifiedNameRecord* item, uint32_t flags, uint64_t options,
                   IqxVirtualInstrument** out) override {
        constexpr uint32_t kShowsPanel = 1;
        if (!item) return kHResultNullPointer;
        return OnContext(out, [&](const QXContext&) {
            LinkIdentity identity = NameRecordToLinkIdentity(*item, m_number);
            // A path in the record may be a pseudo path, which has a meaning just within this
            // context, so it is resolved before the VI is loaded by it.
            const PathRef path(identity.GetPath());
            if (path.IsAPath()) identity = identity.WithPath(AutoPath(ResolvePseudoPath(path, m_number)));
            MgErr err = kErrNone;
            VirtualInstrument* const vi = LoadVIByIdentity(identity, options, &err);
            if (!vi) return kHResultFail;
            if (flags & kShowsPanel) OpenFrontPanel(vi, true);
            return NewVIWrapper(*vi, out);
        });
    }
    HResult Reserved8() override { return kHResultNothing; }
    // Also answers for the other reserved slots that call it: logs a warning and fails.
    HResult Reserved9() override {
        DbgMsg(kDWarnInternal) << "... required RTE project integration.";
        return kHResultFail;
    }
    // Zero goes offline, any other state goes online, and kCntxtHostSide also sets the flag for
    // the host side. A change still in progress counts as success, so callers that need the final
    // state must ask IsOnline. Methods without a pointer to check pass this, which is never null.
    HResult SetOnline(uint32_t state) override {
        return OnTarget(this, [&](QXTarget& target) {
            const MgErr err = TryMgErr([&] {
                return state ? target.GoOnline(m_number, state == kCntxtHostSide) : target.GoOffline(m_number);
            });
            return err && err != kErrInProgress ? kHResultFail : kHResultOK;
        });
    }
    HResult DeploymentBegins() override { return ToResult(DeploymentStarts(m_number)); }
    // The leading colons are needed: within the class the plain name means this method, not the
    // free function.
    HResult DeploymentEnds() override { return ToResult(::DeploymentEnds(m_number)); }
    // A VI that isn't in memory has nothing that could object, so the answer is OK. On a refusal
    // the reason goes into text and the result is 1, which is a COM success code; callers must not
    // take it for consent.
    HResult CanDownloadApp(const QualifiedNameRecord* item, LStrHandle* text) override {
        constexpr HResult kRefused = 1;
        if (!text) return kHResultNullPointer;
        *text = nullptr;
        if (!GetQXContext()) return kHResultFail;
        VirtualInstrument* const vi = FindItemVI(item);
        std::string reason;
        if (!vi || ExecBehaviorOf(*vi).CanDownloadApp(*vi, &reason)) return kHResultOK;
        return StdStringToLStrHandleSafe(reason, text) ? kHResultNoMemory : kRefused;
    }
    // Does nothing and returns OK if the VI isn't in memory, in line with CanDownloadApp.
    HResult DownloadApp(const QualifiedNameRecord* item, uint32_t) override {
        if (!GetQXContext()) return kHResultFail;
        VirtualInstrument* const vi = FindItemVI(item);
        return vi ? ToResult(TryMgErr([&] { return ExecBehaviorOf(*vi).DownloadApp(*vi); })) : kHResultOK;
    }
    HResult EnumVIs(IqxEnumVirtualInstrument** out) override {
        return OnContext(out, [&](const QXContext&) {
            *out = NewComObject<CContextEnumVI>(m_number);
            return kHResultOK;
        });
    }

    HResult AddObserver(IqxContextObserver* observer) override {
        return OnContext(observer, [&](QXContext& context) {
            // RemoveObserver leaves the wrapper installed even when its list becomes empty. The
            // list can thus be empty while the context already knows the wrapper, and the second
            // test keeps it from being installed twice.
            if (m_observers.empty() && !context.HasCntxtObserver(this)) context.InstallACntxtObserver(this);
            m_observers.push_back(InterfaceRef<IqxContextObserver>::Share(observer));
            return kHResultOK;
        });
    }
    // Removes one entry, so an observer that was added twice has to be removed twice.
    HResult RemoveObserver(IqxContextObserver* observer) override {
        const auto found = std::ranges::find(m_observers, observer, &InterfaceRef<IqxContextObserver>::Get);
        if (found == m_observers.end()) return kHResultNothing;
        // The reference is moved out and dropped at the end of the method. If that ends the
        // observer and it calls back, the list is already in order.
        const InterfaceRef<IqxContextObserver> removed = std::move(*found);
        m_observers.erase(found);
        return kHResultOK;
    }
    HResult Reserved18() override { return kHResultOK; }
    HResult Reserved19() override { return Reserved9(); }

    // The array comes from calloc and passes to the caller, messages included. Without errors the
    // caller gets null, a count of 0 and kHResultOK.
    HResult GetErrors(uint32_t* count, ContextErrorRecord** out) override {
        if (!count) return kHResultNullPointer;
        return OnContext(out, [&](const QXContext& context) {
            const QXContextErrors& errors = context.Parts().errors;
            *count = 0;
            *out = errors.Count() ? static_cast<ContextErrorRecord*>(calloc(errors.Count(), sizeof **out)) : nullptr;
            // count goes up with each filled record. If calloc fails for three errors, the loop
            // doesn't run, count stays 0, and the comparison below gives kHResultNoMemory.
            for (size_t i = 0; *out && i < errors.Count(); i++, ++*count) {
                (*out)[i].code = errors.GetCode(i);
                GiveWideStr(errors.GetMessage(i), &(*out)[i].message);
            }
            return errors.Count() == *count ? kHResultOK : kHResultNoMemory;
        });
    }
    HResult ClearErrors() override {
        return OnContext(this, [](const QXContext& context) {
            context.Parts().errors.Clear();
            return kHResultOK;
        });
    }
    HResult ResolvePathOnTarget(const wchar_t* path, wchar_t** out) override {
        if (!path) return kHResultNullPointer;
        return OnContext(out, [&](const QXContext&) {
            const PathRef resolved = ResolvePseudoPath(PathRef(Utf8FromWide(path), PathRefFormatDisplay()), m_number);
            return GiveWideStr(resolved.ToString(PathRefFormatDisplay()), out);
        });
    }
    // The server of a project's own context runs in this process and is set up here; for another
    // context the binding passes the settings on.
    HResult ApplyServerSettings() override {
        return OnContext(this, [this](const QXContext& context) {
            return ToResult(IsContextOfProject(m_number) ? ApplySettingsToServer(context)
                                                         : context.Parts().binding->ApplySettings());
        });
    }
    HResult Reserved24() override { return Reserved9(); }
    HResult Reserved25() override { return Reserved9(); }
    HResult GetTargetURL(wchar_t** out) override { return GetTargetAddress(out); }
    // Being connected on either side, host or target, counts as online.
    HResult IsOnline(uint32_t* out) override {
        return OnContext(out, [&](const QXContext& context) {
            const uint32_t state = context.Parts().binding->GetState();
            *out = state == kCntxtHostSide || state == kCntxtTargetSide;
            return kHResultOK;
        });
    }
    HResult Reserved28() override { return kHResultOK; }
    HResult Reserved29() override { return Reserved9(); }
    HResult Reserved30() override { return kHResultOK; }
    HResult Reserved31() override { return kHResultNotImplemented; }
    HResult Disconnect() override { return SetOnline(0); }
    HResult Reserved33() override { return kHResultOK; }
    HResult ResetTargetConnection() override { return ToResult(ResetRTTarget(m_number)); }

private:
    // Observers may remove other observers, and themselves.
    void Notify(const CntxtNotification& news) override {
        // Keeps the wrapper alive during the loop, since an observer may release the last
        // reference to it.
        const InterfaceRef<IqxContext> self = InterfaceRef<IqxContext>::Share(static_cast<IqxContext3*>(this));
        // Walks a copy that holds references, because an observer may change m_observers during
        // its call. One added meanwhile hears just of later news.
        std::vector<InterfaceRef<IqxContextObserver>> told;
        for (const auto& one : m_observers) told.push_back(InterfaceRef<IqxContextObserver>::Share(one.Get()));
        // Looks each one up again before telling it: if the first observer removes the second, the
        // second is still in the copy but is no longer told.
        for (const auto& one : told)
            if (std::ranges::find(m_observers, one.Get(), &InterfaceRef<IqxContextObserver>::Get) != m_observers.end())
                one->OnContextNews(news.kind, self.Get(), 0);
    }

    VirtualInstrument* FindItemVI(const QualifiedNameRecord* item) const {  // null when the VI isn't in memory
        return item ? FindVIByIdentity(NameRecordToLinkIdentity(*item, m_number)) : nullptr;
    }
    // The particular error is lost here; modules learn just that the call failed.
    static HResult ToResult(MgErr err) { return err ? kHResultFail : kHResultOK; }
    // The frame for calls that need the context. A null argument gives kHResultNullPointer and a
    // missing context kHResultFail, both before work runs. An exception from work also becomes
    // kHResultFail and so doesn't reach the module.
    template <class Work>
    HResult OnContext(const void* needed, Work work) {
        if (!needed) return kHResultNullPointer;
        QXContext* const context = GetQXContext();
        if (!context) return kHResultFail;
        HResult result = kHResultOK;
        // TryMgErr reports just errors, so the result of work comes out through the captured
        // variable.
        return TryMgErr([&] { result = work(*context); }) ? kHResultFail : result;
    }
    // As OnContext, but also fails when the context has no target.
    template <class Work>
    HResult OnTarget(const void* needed, Work work) {
        return OnContext(needed, [&](const QXContext&) {
            QXTarget* const target = FindTargetOf(m_number);
            return target ? work(*target) : kHResultFail;
        });
    }

    const uint64_t m_number;  // holds a reference
    std::vector<InterfaceRef<IqxContextObserver>> m_observers;
};

}  // namespace

// out is null unless the wrapper has been made, and an exception on the way is reported as lack of
// memory, whatever it was.
HResult NewContextWrapper(QXContext& context, IqxContext** out) {
    *out = nullptr;
    return TryMgErr([&] { *out = NewComObject<CContextWrapper>(context); }) ? kHResultNoMemory : kHResultOK;
}
HResult NewVIWrapper(VirtualInstrument& vi, IqxVirtualInstrument** out) {
    *out = nullptr;
    return TryMgErr([&] { *out = NewComObject<CContextVI>(vi); }) ? kHResultNoMemory : kHResultOK;
}

// Contexts that programs make, and the machine that theirs runs on.
#include "archives/PseudoPaths.h"
#include "context/AddOns.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/StringUtils.h"
#include "server/AppMethodsPriv.h"
#include "server/Application.h"

namespace {

MgErr GiveApplication(const AppCall& call, int32_t index, const QXContext& context) {
    if (!call.given.Has(index)) return kErrNone;
    const Held<AppRefCore> application = ApplicationOf(context.GetNumber());
    const uint32_t refnum = application ? NewAppRef(*application) : 0;
    call.given.Give(index, static_cast<int32_t>(refnum));
    return refnum ? MgErr{kErrNone} : MgErr{kErrNoMemory};
}

MgErr NewApplicationContext(const AppCall& call) {
    constexpr uint32_t kOfOwnContext = 2474, kAllowed = 0x2024000E, kAllowedToChildren = 0x04000000;
    const bool isChild = call.request.id == kOfOwnContext;
    const bool isHeld = !call.given.Bool(4, true);
    const std::string name = call.given.Text(1);
    if (!call.given.Has(0) && (!isHeld || name.empty())) return kErrNone;
    const uint32_t allowed = kAllowed | (isChild ? kAllowedToChildren : 0);
    const uint32_t flags = (static_cast<uint32_t>(call.given.Number(3)) & allowed) | kPrivateContext;
    if (CheckContextFlags(flags) != flags) {
        call.request.errorText =
            "The combination of flags passed in as options are not valid. Look at SanityCheckConceptionFlags for more "
            "information";
        return kErrBadArg;
    }
    const Path settings = call.given.GetPath(2);
    const QXContext* const parent = isChild ? QXContext::Find(call.application.context) : GetMainContext();
    MgErr err = kErrNone;
    QXContext* const context =
        OpenAppInstanceFromConfig(&err, parent, name, FIsAbsPath(settings) ? PathRef(settings) : PathRef(), flags);
    if (!context) return err;
    err = GiveApplication(call, 0, *context);
    if (!err && isHeld) context->BeginMethod();
    context->ReleaseRef();
    return err;
}

// The context goes when the VI has left memory.
MgErr OpenVIInNewContext(const AppCall& call) {
    constexpr uint32_t kForVI = kPrivateContext | kApplyChanges_ReaderContext | kBuildContext | kAutoReleaseWhenEmpty;
    call.given.Give(1, 0);
    call.given.Give(5, 0);
    const Path path = call.given.GetPath(2);
    if (!path) return kErrBadArg;
    MgErr err = kErrNone;
    QXContext* const context = OpenAppInstanceFromConfig(&err, QXContext::Find(call.application.context),
                                                         MakeUniqueContextName(), PathRef(), kForVI);
    if (!context) return err;
    const uint64_t number = context->GetNumber();
    const Held<AppRefCore> application = ApplicationOf(number);
    OpenRequest open;
    open.open = kOpenNoDialogsAtAll | static_cast<uint32_t>(call.given.Number(3));
    err = application ? application->OpenVIRefByPath(path, open) : MgErr{kErrNoMemory};
    QXContext* const now = QXContext::Find(number);
    if (!err && now) err = GiveApplication(call, 5, *now);
    if (err && now) now->ReleaseRef();
    if (err) return err;
    call.given.Give(1, static_cast<int32_t>(open.ref->refnum));
    return kErrNone;
}

MgErr GetDefaultApplication(const AppCall& call) {
    call.given.Give(0, static_cast<int32_t>(QXContextGetThisAppRefnum(QXContextGetDefault())));
    return kErrNone;
}

MgErr HoldItsContext(const AppCall& call) {
    constexpr uint32_t kHold = 2147;
    QXContext* const context = QXContext::Find(call.application.context);
    if (!context) return kErrNoContext;
    if (call.request.id == kHold)
        context->BeginMethod();
    else
        context->EndMethod();
    call.given.Give(0, static_cast<int32_t>(context->CountMethods()));
    return kErrNone;
}

MgErr GoOnline(const AppCall& call) {
    if (!QXContext::Find(call.application.context)) return kErrNoContext;
    QXTarget* const target = FindTargetOf(call.application.context);
    return target ? target->GoOnline(call.application.context, true) : MgErr{kErrNone};
}

MgErr ResolveSymbolicPath(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    if (!call.given.Has(2)) return kErrNone;
    if (!path) return kErrBadArg;
    return ResolvePseudoPath(*path, call.application.context).CopyToPath(static_cast<Path*>(call.given.Data(2)));
}

MgErr ExchangeAddOnsRoot(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    if (!path) return kErrBadArg;
    const PathRef before = SetAddOnsRoot(*path);
    if (const QXTarget* const target = FindTargetOf(call.application.context))
        RefreshTargetClassConfiguration(target->GetClassName());
    return call.given.Has(2) ? before.CopyToPath(static_cast<Path*>(call.given.Data(2))) : MgErr{kErrNone};
}

// Settings of the context as texts.
MgErr AccessItsSetting(const AppCall& call) {
    constexpr uint32_t kGet = 2083;
    const QXContext* const context = QXContext::Find(call.application.context);
    const std::string name = call.given.Text(1);
    if (!context) return kErrNoContext;
    if (name.empty() || !call.given.Has(2)) return kErrBadArg;
    const SettingsPtr& settings = context->Parts().binding->GetTargetCfg();
    const bool gets = call.request.id == kGet;
    if (!settings) return gets ? MgErr{kCfgNotFound} : MgErr{kErrNotFound};
    std::string value = gets ? "" : call.given.Text(2);
    if (!gets) return settings->Write(FourCC("NStr"), name, &value, false);
    const MgErr err = settings->Read(FourCC("NStr"), name, &value);
    return err ? err : call.given.Give(2, value);
}

}  // namespace

AppMethod FindContextMethod(uint32_t id) {
    switch (id) {
        case 2019:
            return GoOnline;
        case 2044:
            return ResolveSymbolicPath;
        case 2069:
        case 2474:
            return NewApplicationContext;
        case 2078:
            return GetDefaultApplication;
        case 2083:
        case 2108:
            return AccessItsSetting;
        case 2147:
        case 2148:
            return HoldItsContext;
        case 2402:
            return OpenVIInNewContext;
        case 2467:
            return ExchangeAddOnsRoot;
        default:
            return nullptr;
    }
}

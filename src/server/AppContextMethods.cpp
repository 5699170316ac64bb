// Methods for contexts that programs make, and for the machine on which a program's own context runs.
#include "archives/PseudoPaths.h"
#include "context/AddOns.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "extcode/RuntimeManager.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "server/AppCalls.h"
#include "server/Application.h"
#include "tdcore/QxVariant.h"
#include "tdutils/FunctionChanges.h"
#include "tracing/NativeTracer.h"
#include "typedesc/TraceTypes.h"
#include "vi/TagDataTable.h"
#include "vi/VI.h"
#include "vi/VISet.h"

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
    const Path given = call.given.GetPath(2);
    const PathRef settings = FIsAbsPath(given) && !FIsEmptyPath(given) ? PathRef(given) : PathRef();
    const QXContext* const parent = isChild ? QXContext::Find(call.application.context) : GetMainContext();
    MgErr err = kErrNone;
    QXContext* const context = OpenAppInstanceFromConfig(&err, parent, name, settings, flags);
    if (!context) return err;
    err = GiveApplication(call, 0, *context);
    if (!err && isHeld) context->BeginMethod();
    context->ReleaseRef();
    return err;
}

// Opens a VI in a new context, which goes when the VI has left memory.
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
    context->Parts().toolWord = 1;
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

MgErr ClearToolWord(const AppCall& call) {
    const QXContext* const context = QXContext::Find(call.application.context);
    if (!context) return kErrNoContext;
    context->Parts().toolWord = 0;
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
    return call.given.GivePath(2, ResolvePseudoPath(*path, call.application.context));
}

MgErr ExchangeAddOnsRoot(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    if (!path) return kErrBadArg;
    const PathRef before = SetAddOnsRoot(*path);
    if (const QXTarget* const target = FindTargetOf(call.application.context))
        RefreshTargetClassConfiguration(target->GetClassName());
    return call.given.GivePath(2, before);
}

// Reads or writes a setting of the machine as text.
MgErr AccessItsSetting(const AppCall& call) {
    const bool gets = call.request.id == 2083 || call.request.id == 2109;
    const bool staysInMemory = call.request.id == 2110 && !call.given.Bool(3);
    const QXContext* const context = QXContext::Find(call.application.context);
    const std::string name = call.given.Text(1);
    if (!context) return kErrNoContext;
    if (name.empty() || !call.given.Has(2)) return kErrBadArg;
    const SettingsPtr& settings = context->Parts().binding->GetTargetCfg();
    if (!settings) return gets ? MgErr{kErrNoSetting} : MgErr{kErrNotFound};
    std::string value = gets ? "" : call.given.Text(2);
    if (!gets) return settings->Write(FourCC("NStr"), name, &value, staysInMemory);
    const MgErr err = settings->Read(FourCC("NStr"), name, &value);
    return err ? err : call.given.Give(2, value);
}

// Reads or writes a switch of the engine, which holds until the engine ends.
MgErr GetSwitch(const AppCall& call) {
    const Setting found = FindSwitch(call.given.Text(1));
    if (found.index < 0) return kErrBadArg;
    call.given.Give(0, GetSetting(found) != 0);
    return kErrNone;
}
MgErr SetSwitch(const AppCall& call) {
    const Setting found = FindSwitch(call.given.Text(1));
    if (found.index < 0) return kErrBadArg;
    call.given.Give(3, GetSetting(found) != 0);
    SetSetting(found, call.given.Bool(2));
    return kErrNone;
}

// Sets whether the installed engines load older programs as they are.
MgErr SetLoadsOlder(const AppCall& call) {
    return RTMSetBackwardCompatibleLoadEnabled(call.given.Bool(1));
}
MgErr GetLoadsOlder(const AppCall& call) {
    uint8_t on = 0;
    const MgErr err = RTMIsBackwardCompatibleLoadEnabled(&on);
    if (!err) call.given.Give(0, on != 0);
    return err;
}

// Named values that programs keep with a context.
MgErr SetTag(const AppCall& call) {
    const QXContext* const context = QXContext::Find(call.application.context);
    if (!context) return kErrNoContext;
    std::unique_ptr<TagDataTable>& tags = context->Parts().tags;
    if (!tags) tags = std::make_unique<TagDataTable>();
    const QxVariant none;
    const QxVariant* const value = call.given.Variant(2);
    QxVariant previous;
    MgErr err = tags->Set(call.given.Text(1), value ? *value : none, nullptr, &previous);
    if (!err && call.given.Has(3)) err = QxVariant::CopyInto(&previous, call.given.VariantHolder(3));
    call.given.Give(0, !err);
    return err;
}
MgErr GetOrDeleteTag(const AppCall& call) {
    constexpr uint32_t kDelete = 2142;
    const QXContext* const context = QXContext::Find(call.application.context);
    TagDataTable* const tags = context ? context->Parts().tags.get() : nullptr;
    const std::string name = call.given.Text(1);
    const bool deletes = call.request.id == kDelete;
    const TagDataTable::Tag* const tag = tags ? tags->Find(name) : nullptr;
    const QxVariant none;
    if (call.given.Has(2))  // the value stays when it can't be given
        if (const MgErr err = QxVariant::CopyInto(tag ? tag->value.get() : &none, call.given.VariantHolder(2)))
            return err;
    call.given.Give(0, tag != nullptr);
    if (tag && deletes) tags->Delete(name);
    return tags || deletes ? kErrNone : MgErr{kErrBadArg};
}
MgErr ClearTags(const AppCall& call) {
    const QXContext* const context = QXContext::Find(call.application.context);
    if (!context) return kErrNoContext;
    std::unique_ptr<TagDataTable>& tags = context->Parts().tags;
    call.given.Give(0, tags ? static_cast<int32_t>(tags->All().size()) : 0);
    tags.reset();
    return kErrNone;
}

// Tells whether a VI with the second connector pane can be called where the first is expected, and if not, why.
MgErr CompareConnectorPanes(const AppCall& call) {
    const QxVariant *const expected = call.given.Variant(3), *const target = call.given.Variant(4);
    if (!expected || !target || !expected->Type() || !target->Type() || !expected->Type()->IsFunction() ||
        !target->Type()->IsFunction())
        return kErrBadMethodArg;
    std::string why;
    call.given.Give(1, !DescribeFunctionIncompatibility(expected->Type(), target->Type(), &why));
    return call.given.Has(2) ? call.given.Give(2, why) : MgErr{kErrNone};
}

// Finds the context for a trace. Tools give its name as the traces do, or the name of a VI in it, behind the name of
// the context or of any.
uint64_t FindTracedContext(const std::string& name) {
    const auto findVI = [](const QXContext& context, std::string_view vi) {
        for (TestSetIterator all(context.GetNumber()); const VirtualInstrument* const one = all.Next();)
            if (one->Identity().GetName() == vi) return true;
        return false;
    };
    const size_t slash = name.find('/');
    const QXContext* const its =
        slash == std::string::npos || !slash ? nullptr : QXContext::FindByName(name.substr(0, slash));
    if (its && findVI(*its, std::string_view(name).substr(slash + 1))) return its->GetNumber();
    for (const QXContext* const context : QXContext::All())
        if (findVI(*context, slash ? std::string_view(name) : std::string_view(name).substr(1)))
            return context->GetNumber();
    const QXContext* const named = KWT::FindContext(name);
    return named ? named->GetNumber() : 0;
}

MgErr SwitchTracing(const AppCall& call) {
    const uint64_t context = FindTracedContext(call.given.Text(1));
    if (!context) return kErrBadArg;
    if (!call.given.Bool(2)) {
        KWT::Disable(context);
        return kErrNone;
    }
    KWT::TraceOptions options;
    uint8_t* const wanted[] = {&options.eventStructures, &options.showsTimeouts, &options.queues,
                               &options.userStrings,     &options.execution,     &options.lowLevel,
                               &options.leaks,           &options.errors,        &options.memory};
    const QXDataPtr given = call.given.Value(3);
    const bool isGiven = given.data && !given.type.IsArray() && given.type.NumElts() > std::size(wanted);
    for (int32_t i = 0; isGiven && i < int32_t(std::size(wanted)); i++)
        *wanted[i] = *static_cast<const uint8_t*>(given.Element(i).data) != 0;
    if (isGiven) options.memoryThreshold = static_cast<uint32_t>(given.Element(int32_t(std::size(wanted))).GetInt32());
    return KWT::Enable(context, options);
}

MgErr FetchTraces(const AppCall& call) {
    QXDataPtr traces = call.given.Value(1);
    if (!traces.data) return kErrNone;
    QXLocalValue fetched(GetTraceMasterClusterArrayTDR());
    const MgErr err = KWT::GetTraces(static_cast<UHandle*>(fetched.data));
    const MgErr copyErr = traces.CopyFrom(fetched);
    return err ? err : copyErr;
}

MgErr IsContextTraced(const AppCall& call) {
    call.given.Give(0, false);
    const uint64_t context = FindTracedContext(call.given.Text(1));
    call.given.Give(0, KWT::IsEnabled(context));
    return context ? kErrNone : MgErr{kErrBadArg};
}
MgErr LeaveOutLibrary(const AppCall& call) {
    return KWT::SetVILibFilter(FindTracedContext(call.given.Text(1)), call.given.Bool(2));
}
MgErr TraceNatively(const AppCall& call) {
    const uint64_t context = FindTracedContext(call.given.Text(1));
    return context ? QXNativeEventTracer::Instance().ConfigureFromJSON(context, call.given.Text(2)) : MgErr{kErrBadArg};
}

constexpr struct {
    uint32_t id;
    AppMethod run;
} kMethods[] = {
    {2019, GoOnline},
    {2044, ResolveSymbolicPath},
    {2069, NewApplicationContext},
    {2078, GetDefaultApplication},
    {2083, AccessItsSetting},
    {2108, AccessItsSetting},
    {2109, AccessItsSetting},
    {2110, AccessItsSetting},
    {2139, GetOrDeleteTag},
    {2140, SetTag},
    {2141, ClearTags},
    {2142, GetOrDeleteTag},
    {2147, HoldItsContext},
    {2148, HoldItsContext},
    {2309, SwitchTracing},
    {2310, FetchTraces},
    {2326, IsContextTraced},
    {2372, LeaveOutLibrary},
    {2392, CompareConnectorPanes},
    {2402, OpenVIInNewContext},
    {2428, ClearToolWord},
    {2454, SetLoadsOlder},
    {2455, GetLoadsOlder},
    {2458, TraceNatively},
    {2467, ExchangeAddOnsRoot},
    {2468, SetSwitch},
    {2471, GetSwitch},
    {2474, NewApplicationContext},
};

}  // namespace

AppMethod FindContextMethod(uint32_t id) {
    for (const auto& row : kMethods)
        if (row.id == id) return row.run;
    return nullptr;
}

#include "UDClass/ClassFinishing.h"

#include <algorithm>
#include <string>

#include "UDClass/ClassReplacement.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassAPILinkObj.h"
#include "UDClass/UDClassLibrary.h"
#include "linker/LinkInfo.h"
#include "linker/LoadState.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "saveload/Above.h"
#include "saveload/LoadScope.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

static int32_t gDepth;
static std::vector<UDClassLibrary*>& Waiting() {  // null for libraries that have gone meanwhile
    static auto* const waiting = new std::vector<UDClassLibrary*>;
    return *waiting;
}

void ClassToFinish(UDClassLibrary& library) {
    std::vector<UDClassLibrary*>& waiting = Waiting();
    if (std::find(waiting.rbegin(), waiting.rend(), &library) == waiting.rend()) waiting.push_back(&library);
}
void ForgetClassToFinish(const UDClassLibrary& library) {
    std::replace(Waiting().begin(), Waiting().end(), const_cast<UDClassLibrary*>(&library),
                 static_cast<UDClassLibrary*>(nullptr));
}

// A class that has stayed for its values alone has lost the library around it, too.
static void LoadMethods(const UDClassLibrary& library, LoadState& load) {
    if (LinkRef* const owner = library.GetOwnerRef()) owner->LoadTarget(load);
    LinkRefWalk methods;
    for (LinkRef* const ref : library.GetHeldLinkRefs())
        if (ref->GetType() == kClassToMemberVI && !ref->GetRefee()) methods.refs.push_back(ref);
    for (size_t i = 0; i < methods.refs.size() && !load.isCancelled; i++)
        if (LinkRef* const ref = methods.refs[i]) ref->Load(&load);
}

// Checks that a method is as its class says, since callers rely on that. Otherwise the VI must be compiled again. Data
// that an old file lacks aren't compared.
static void CheckMethod(const LibraryItem& item, VirtualInstrument& vi) {
    const auto saved = [&](std::string_view name, int64_t now) {
        const auto found = item.GetProperties().find(name);
        return found == item.GetProperties().end() ? now : int64_t{int32_t(found->second.GetInteger())};
    };
    const auto differs = [&](std::string_view name, int64_t now) { return saved(name, now) != now; };
    // One flag for reentrancy is enough: which one is set depends on what was done with the VI before it was saved.
    constexpr VIFlags kKept = viSubroutine | viUsesClonePool;
    const bool isStatic = FunctionFirstDynamicInput(vi.Settings().interfaceType) == 0xFFFF;
    const VIFlags flags = MakeVIFlags(uint32_t(saved("ZD.ClassItem.Flags", vi.flags.GetBits())));
    const TDImpPtr pane = UDClassLibrary::GetSavedPane(item);
    const uint32_t comparison = isStatic ? kCmpNames | kCmpIgnoreTypedefTimes | kCmpUserRefnums
                                         : kCmpTerminalsOnly | kCmpTypedefAloneIsFine | kCmpUserRefnums;
    const bool hasPane = !pane || !IsStandardLikeVI(vi.GetKind()) ||
                         !pane.CmpTD(vi.Settings().conPaneType, comparison) ||
                         // Compares the panes as callers see them.
                         !pane.CmpTD(vi.Settings().interfaceType, comparison);
    if (!differs("ZD.ClassItem.IsStaticMethod", isStatic) && (flags & kKept) == (vi.flags & kKept) &&
        bool(flags & viReentrant) == vi.IsReentrant() &&
        !differs("ZD.ClassItem.ExecutionSystem", vi.Settings().execSystem) &&
        !differs("ZD.ClassItem.Priority", vi.Settings().priority) && hasPane)
        return;
    vi.flags5 |= vi5OtherThanClassSays;
    NotifyVIOfChangedLink(vi, "UDClassLibToMemberVILinkRef::SyncItemSettingsToVI", item.library.GetIdentity());
}
static void CheckMethods(const UDClassLibrary& library) {
    for (const LinkRef* const ref : library.GetHeldLinkRefs()) {
        VirtualInstrument* const vi =
            ref->GetType() == kClassToMemberVI && ref->GetRefee() ? ref->GetRefee()->GetVI() : nullptr;
        const LibraryItem* const item = vi ? static_cast<const LibraryToItemRef*>(ref)->GetItem() : nullptr;
        if (item && !(vi->flags & viCodeReleased)) CheckMethod(*item, *vi);
        if (vi) ref->GetRefee()->TestBroken();  // the classes above are in memory now
    }
}

// Rebuilds the tables of methods. A class below another changed one is rebuilt with that.
static void PublishMethods(const std::vector<UDClassLibrary*>& changed) {
    for (const UDClassLibrary* const library : changed) {
        OMUDClass* const udClass = library ? library->GetClassObject() : nullptr;
        const bool isBelow =
            udClass && std::any_of(changed.begin(), changed.end(), [&](const UDClassLibrary* other) {
                return other && other->GetClassObject() && udClass->IsDescendantOf(*other->GetClassObject());
            });
        if (udClass && !isBelow) udClass->RebuildDispatch();
    }
}

static void FinishAll(LoadState* load) {
    std::vector<UDClassLibrary*>& waiting = Waiting();
    if (load) {
        const RegisterLoadInProgress all(load);      // has the log report them at once
        for (size_t i = 0; i < waiting.size(); i++)  // the loop may add more
            if (waiting[i]) LoadMethods(*waiting[i], *load);
    }
    for (const UDClassLibrary* const library : waiting)
        if (library) CheckMethods(*library);
    PublishMethods(waiting);
    std::unordered_set<const UDClassLibrary*> done;
    for (size_t i = 0, count = waiting.size(); i < waiting.size(); i++) {
        if (count != waiting.size()) done.clear();  // a newly loaded class may change the methods above the others
        count = waiting.size();
        if (waiting[i]) UpdateInterfaces(*waiting[i], &done);
        if (waiting[i]) waiting[i]->TestBroken();
    }
    waiting.clear();
    if (OMUDClassMgr::Get()) ReplaceAllClassData();
}

ClassLoad::ClassLoad(LoadState& load) : m_load(load) {
    gDepth++;
}
ClassLoad::~ClassLoad() {
    if (gDepth == 1)
        if (const MgErr err = TryMgErr([&] { FinishAll(&m_load); }))
            DbgMsg(kDWarn) << "not all methods of the classes are loaded: " << err;
    gDepth--;
}

void FinishClassLoads(LoadState* load) {
    if (gDepth || Waiting().empty()) return;
    gDepth++;
    const MgErr err = TryMgErr([&] { FinishAll(load); });
    gDepth--;
    if (err) ThrowMgErr(err, "classes");
}

// Loads the classes to which the links refer: the files with the extension of classes.
MgErr LoadClassesOf(const LinkIdentity& vi, QXDataReader& links, LoadState& load) {
    std::vector<LinkTarget> targets;
    if (const MgErr err = ReadVILinkInfo(links, vi, &targets)) return err;
    const ClassLoad scope(load);
    for (const LinkTarget& target : targets) {
        if (!IsClassFileName(target.path.ElementName())) continue;
        const bool isItem = target.identity.GetName() != target.path.ElementName();
        LoadUDClassLibrary(isItem ? UDClassAPILinkObj::APIIdentToUDClassIdent(target.identity) : target.identity, load);
    }
    return kErrNone;
}

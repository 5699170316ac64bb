#include "UDClass/ClassFinishing.h"

#include <algorithm>
#include <string>

#include "UDClass/ClassReplacement.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassAPILinkObj.h"
#include "UDClass/UDClassLibrary.h"
#include "linker/LinkInfo.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "saveload/Above.h"

static int32_t gDepth;
static std::vector<UDClassLibrary*>& Waiting() {  // null for those that have gone meanwhile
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

static void LoadMethods(const UDClassLibrary& library, LoadState& load) {
    LinkRefWalk methods;
    for (LinkRef* const ref : library.GetHeldLinkRefs())
        if (ref->GetType() == kClassToMemberVI && !ref->GetRefee()) methods.refs.push_back(ref);
    for (size_t i = 0; i < methods.refs.size() && !load.isCancelled; i++)
        if (LinkRef* const ref = methods.refs[i]) ref->Load(&load);
}

// Who is below another changed class is done with that one.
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
    for (size_t i = 0; load && i < waiting.size(); i++)  // more come meanwhile
        if (waiting[i]) LoadMethods(*waiting[i], *load);
    PublishMethods(waiting);
    for (size_t i = 0; i < waiting.size(); i++) {
        if (waiting[i]) UpdateInterfaces(*waiting[i]);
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

// The class files are those with the extension of classes.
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

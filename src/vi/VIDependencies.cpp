/*
 * Finds what a VI leans on by walking the linker's objects and the lists of callees.
 * GetVIDependencies goes breadth-first from a root through callees and held references, and
 * IncludeByKind decides which VIs reached by reference count. GetInlineCallees makes a similar
 * walk, but only over calls marked as inlined. The malleable lookups follow a single reference
 * from an instance to the VI behind it.
 */
#include "vi/VIDependencies.h"

#include <unordered_set>

#include "archives/QXLibp.h"
#include "libraries/LibraryLinkRefs.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "vi/VIState.h"

static bool IncludeByKind(const VirtualInstrument& vi, const DependencyOptions& options, bool viaReference) {
    // Being hidden in a packed library outweighs the kind: with options.hidden, even a standard VI
    // counts without options.standard.
    if (QXLibpVIIsNotExported(vi)) return options.hidden;
    switch (vi.GetKind()) {
        case kUnsupportedVI:
            return options.unsupported;
        case kGlobalVI:
            return options.globals;
        case kControlVI:
            // viaReference is true for what a library or class holds and for BSVR references;
            // without it, private data controls and standard VIs stay out.
            return options.controls && (viaReference || !(vi.flags2 & vi2PrivateData));
        case kStandardVI:
            return options.standard && viaReference;
        default:
            return false;
    }
}

// True for references of a library to its friends, which may use its private members.
static bool IsToFriend(const LinkRef& ref) {
    const uint32_t type = ref.GetType();
    return type == kLibraryToFriend || type == kLibraryToFriendLibrary || type == kLibraryToFriendVI;
}

MgErr GetVIDependencies(LinkObj& root, const DependencyOptions& options, std::set<LinkIdentity>* identities,
                        std::vector<LinkObj*>* objects) {
    if (!identities && !objects) {
        DbgMsg(kDWarn) << "Do not pass NULL for both calleesIdents and calleesObjs in GetVIDependencies for "
                       << root.GetIdentity();
        return kErrGeneric;
    }
    // objects starts empty, but identities adds to what the caller's set already holds.
    if (objects) objects->clear();
    return TryMgErr([&] {
        // The root counts as seen from the start, so a cycle back to it doesn't walk it again;
        // only options.root lists it.
        std::unordered_set<const LinkObj*> seen{&root};
        std::vector<LinkObj*> open{&root};
        const auto tell = [&](LinkObj& object) {
            if (identities) identities->insert(object.GetIdentity());
            if (objects) objects->push_back(&object);
        };
        const auto visit = [&](LinkObj* object) {
            if (!object || !seen.insert(object).second) return;
            tell(*object);
            if (options.deep) open.push_back(object);
        };
        if (options.root) tell(root);
        // visit appends to open during the walk, which may move the vector's storage: hence an
        // index, and a reference to the object rather than to the element.
        for (size_t i = 0; i < open.size(); i++) {
            LinkObj& object = *open[i];
            if (const VirtualInstrument* const vi = object.GetVI())
                for (const VirtualInstrument* const callee : vi->Settings().callees.All())
                    if (options.hidden || !QXLibpVIIsNotExported(*callee)) visit(callee->linkObj);
            for (VILinkRefsIterator refs(&object); refs.More(); refs.Next()) {
                const LinkRef& ref = *refs.Current();
                LinkObj* const refee = ref.GetRefee();
                if (!refee) {
                    if (options.missing && identities && ref.IsMissed()) identities->insert(ref.GetIdentity());
                    continue;
                }
                if (IsToFriend(ref)) continue;
                const VirtualInstrument* const vi = refee->GetVI();
                const bool isMember = !object.GetVI();
                if (vi && IncludeByKind(*vi, options, isMember || ref.GetType() == FourCC("BSVR")))
                    visit(refee->GetRealLinkObj());
                // Put into open without tell: the walk goes through such an item to what it holds,
                // but the item itself isn't reported.
                if (!vi && options.others && options.deep && seen.insert(refee).second)
                    open.push_back(refee);
            }
        }
    });
}

std::vector<VirtualInstrument*> GetInlineCallees(const VirtualInstrument& vi) {
    std::vector<VirtualInstrument*> found;
    std::unordered_set<const VirtualInstrument*> seen;
    const VirtualInstrument* next = &vi;
    // found is both the result and the queue. If A inlines B and C, and B inlines D, the round for
    // A finds B and C, the round for B appends D, and those for C and D add nothing: the answer is
    // B, C, D.
    for (size_t i = 0; next; next = i < found.size() ? found[i++] : nullptr) {
        if (next->GetKind() == kUnsupportedVI || next->GetKind() == kStatechartVI || !next->linkObj) continue;
        for (const LinkRef* const ref : next->linkObj->GetHeldLinkRefs()) {
            const auto* const call = dynamic_cast<const VIToVILinkRef*>(ref);
            VirtualInstrument* const callee = call && call->IsInlined() ? GetLinkObjVI(ref->GetRefee()) : nullptr;
            if (callee && seen.insert(callee).second) found.push_back(callee);
        }
    }
    return found;
}

bool CanInline(const VirtualInstrument& vi, std::vector<InlineObstacle>* reasons) {
    if (!IsStandardLikeVI(vi.GetKind())) {
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarn);
        DbgOutVI(message << "a VI of another kind is considered for inlining: ", &vi);
    }
    const std::pair<InlineObstacle, bool> obstacles[] = {{kInlineDebugged, (vi.GetInstrState() & viDebugCapable) != 0},
                                                         {kInlineRefused, bool(vi.flags2 & vi2NeverInline)},
                                                         {kInlineNotReentrant, !vi.IsReentrant()}};
    bool can = true;
    for (const auto& [reason, holds] : obstacles) {
        // The loop goes on after an obstacle so that reasons gets them all: a VI with
        // viDebugCapable set that isn't reentrant yields 38 and 44.
        can &= !holds;
        if (holds && reasons) reasons->push_back(reason);
    }
    return can;
}

LinkRef* GetMalleableVILinkRef(const VirtualInstrument& vi) {
    if (!IsMalleableInstance(&vi) || !vi.linkObj) return nullptr;
    for (LinkRef* const ref : vi.linkObj->GetHeldLinkRefs())
        if (ref->IsKindOf(FourCC("BSVB")) && ref->GetFlags() & kLinkRefToMalleableVI) return ref;
    return nullptr;
}

const VirtualInstrument* GetMalleableVI(const VirtualInstrument& vi) {
    if (!IsMalleableInstance(&vi)) return &vi;
    const LinkRef* const ref = GetMalleableVILinkRef(vi);
    // The report is for a missing reference only; the result of a reference that exists is
    // returned as it is.
    if (!ref) DbgMsg(kDWarn) << "Malleable VI instance doesn't have VIM linkref: " << vi.Identity();
    return ref ? GetLinkObjVI(ref->GetRefee()) : nullptr;
}

/*
 * Loads the objects behind a class's references and tells the class when they arrive or change
 * their names. A new parent gets a reference back to the class before ParentHasCome runs. Methods
 * are loaded as VIs, while the private data control is left to the class itself. ClassMemberRef
 * remembers a failed load, which the class's error check learns through IsMissing.
 */
#include "UDClass/ClassLibraryRefs.h"

#include "UDClass/UDClassLibrary.h"
#include "libraries/LibraryLoading.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "saveload/Above.h"
#include "vi/AutoFlag.h"

bool ClassParentRef::MayReferTo(const LinkObj& object) const {
    if (!LinkRef::MayReferTo(object)) return false;
    // Refuses the class itself and the classes below it. The base's test must come first, as the
    // casts need a class.
    return !static_cast<const UDClassLibrary&>(object).IsSelfOrDescendantOf(
        static_cast<const UDClassLibrary&>(GetRefer()));
}
LinkObj* ClassParentRef::LoadRefee(LoadState& load, MgErr* err) {
    QXLibrary* const library = LoadQXLibraryFile(err, GetIdentity(), load);
    // A plain library is an error here, since callers cast the parent to a class.
    if (library && !library->IsKindOf(kClassLink)) *err = kErrPastEnd;
    return *err ? nullptr : library;
}
namespace {

// A call may run the method of any class below: so a broken class below breaks those above it.
class ClassChildRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    static constexpr uint32_t kType = FourCC("LCHD");  // exists only in memory
    uint32_t GetType() const override { return kType; }
    uint32_t GetRefeeType() const override { return kClassLink; }
    bool IsFriendRef() const override { return true; }
};

}  // namespace

// Moves the back reference along with the parent: going from A to B disposes of the one in A and
// creates one in B. An unchanged parent keeps its own.
MgErr ClassParentRef::AfterPatch(LinkObj* old) {
    auto& library = static_cast<UDClassLibrary&>(GetRefer());
    if (old && old != GetRefee())
        if (LinkRef* const back = FindLinkRef(old->GetHeldLinkRefs(), library.GetIdentity(), ClassChildRef::kType))
            back->Dispose();
    if (GetRefee() && old != GetRefee())
        if (const MgErr err = (new ClassChildRef(library.GetIdentity(), *GetRefee()))->Patch(&library)) return err;
    if (GetRefee() && old != GetRefee()) library.ParentHasCome();
    return kErrNone;
}
MgErr ClassParentRef::RefeeChanged() {
    GetRefer().TestBroken();
    return kErrNone;
}

bool ClassMemberRef::IsKindOf(uint32_t type) const {
    return type == kClassToMember || type == kLibraryToVI || LibraryToItemRef::IsKindOf(type);
}
LinkObj* ClassMemberRef::LoadRefee(LoadState& load, MgErr* err) {
    const AutoFlag<uint64_t, LoadState*> member(&load, kLoadMember);
    LinkObj* const vi = LoadVILinkObj(err, GetIdentity(), kVILink, load);
    // A cancelled load says nothing about the file, so it doesn't make the method missing and
    // break the class.
    m_isNotFound = !vi && *err != kErrVIKindNotSupported && !load.isCancelled;
    return vi;
}

// Calls find a method by its name, in this class and in the classes above and below it.
void ClassMemberRef::IdentityChanged() {
    // A change of the path alone ends here.
    if (GetIdentity().GetName() == m_name) return;
    m_name = GetIdentity().GetName();
    auto& library = static_cast<UDClassLibrary&>(GetRefer());
    const MgErr err = TryMgErr([&] {
        library.MemberChanged(*this);
        // Without a load state no methods are loaded, but the tables of methods are rebuilt.
        // During an outer class load this returns at once and leaves the work to that load.
        FinishClassLoads(nullptr);
    });
    if (err)
        DbgMsg(kDWarn) << "the class " << library.GetIdentity() << " knows " << GetIdentity()
                       << " by its former name: " << err;
}

LinkObj* PrivateDataRef::LoadRefee(LoadState&, MgErr* err) {
    return static_cast<UDClassLibrary&>(GetRefer()).LoadPrivateData(GetIdentity(), err);
}

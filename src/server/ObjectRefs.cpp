
#include <algorithm>
#include <new>
#include <tuple>

#include "heapobjs/Above.h"
#include "heapobjs/BasicObject.h"
#include "heapobjs/OHExtension.h"
#include "panel/Above.h"
#include "panel/PanelLoading.h"
#include "qxrt/ObjectReferences.h"
#include "server/Application.h"
#include "server/ReferencesPriv.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDQXObjOMId.h"
#include "typedesc/ObjectClasses.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vicontrols/DIdereda.h"
#include "vicontrols/XCtlInstance.h"

QXObjRef::QXObjRef(AppRefCore* itsOwner, VirtualInstrument* vi, uint32_t uid, int32_t classId)
    : ServerRef(Kind::kObject), owner(itsOwner), m_vi(vi), m_uid(uid), m_classId(classId) {}

ObjectHeap* QXObjRef::GetHeap() const {
    const VirtualInstrument* const vi = GetVI();
    return vi ? vi->GetFPHeap() : nullptr;
}
BasicObject* QXObjRef::GetObject() const {
    VirtualInstrument* const vi = GetVI();
    return vi && m_uid ? VIUIDToObj(vi, m_uid) : nullptr;
}
int32_t QXObjRef::GetClassId() const {
    if (!m_classId)
        if (const BasicObject* const object = GetObject()) m_classId = GetQXObjClass(object, m_subKind, true);
    return m_classId;
}

// The order of a VI's references to objects.
static auto KeyOf(const ObjRefs::Key& key) {
    return std::tie(key.uid, key.subKind, key.index, key.flags, key.access);
}

Held<QXObjRef> ObjRefs::FindOrMake(VirtualInstrument* vi, const Key& given, int32_t classId) try {
    constexpr uint32_t kOfBus = 0x100000;  // a bus has the kind and the number of a plot
    RefTables& its = TheRefs();
    Key wanted = given;
    if (classId == kBusRefClass) wanted.flags |= kOfBus;
    const auto isBefore = [](const QXObjRef* ref, const Key& key) {
        return KeyOf({ref->m_uid, ref->m_subKind, ref->m_index, ref->m_flags, ref->m_access}) < KeyOf(key);
    };
    const auto find = [&](std::vector<QXObjRef*>& objects) {
        const auto after = objects.empty() || isBefore(objects.back(), wanted);  // they are mostly made in order
        return after ? objects.end() : std::lower_bound(objects.begin(), objects.end(), wanted, isBefore);
    };
    // Other references belong to the program that has asked for them.
    const bool isShared = wanted.flags & QXObjRef::kKeptByVI;
    const auto isWanted = [&](const QXObjRef* ref) {
        return isShared &&
               KeyOf({ref->m_uid, ref->m_subKind, ref->m_index, ref->m_flags, ref->m_access}) == KeyOf(wanted);
    };
    RefsOfVI* known;
    Held<AppRefCore> owner;
    {
        const RefLock lock(its.mutex);
        known = &its.vis[vi];
        const auto found = find(known->objects);
        if (found != known->objects.end() && isWanted(*found)) return Held<QXObjRef>(*found);
        if (!known->objects.empty()) owner = known->objects.front()->owner;
    }
    if (!owner) owner = ApplicationOf(ContextOfVI(vi));
    auto made = Held<QXObjRef>::Adopt(new QXObjRef(owner.get(), vi, wanted.uid, classId));
    made->m_subKind = wanted.subKind;
    made->m_index = wanted.index;
    made->m_flags = wanted.flags;
    made->m_access = wanted.access;
    const RefLock lock(its.mutex);
    std::vector<QXObjRef*>& objects = its.vis[vi].objects;
    if (objects.size() == objects.capacity()) objects.reserve(objects.size() * 2 + 8);
    const auto place = find(objects);
    if (place != objects.end() && isWanted(*place)) return Held<QXObjRef>(*place);  // another thread was faster
    made->refnum = its.NewNumberLocked(made.get());
    if (!made->refnum) return {};
    objects.insert(place, made.get());
    return made;
} catch (const std::bad_alloc&) {
    return {};
}
Held<QXObjRef> ObjRefs::Implicit(VirtualInstrument* vi, uint32_t uid) {
    return FindOrMake(vi, {uid, 0, -1, QXObjRef::kImplicit, 0}, 0);
}

void ReleaseRefsOfObject(const BasicObject* object) {
    RefTables& its = TheRefs();
    const VirtualInstrument* const vi = object->uid ? HeapGetVI(object->heap) : nullptr;
    const RefLock lock(its.mutex);
    const auto found = its.vis.find(vi);
    if (found == its.vis.end()) return;
    std::vector<QXObjRef*>& objects = found->second.objects;
    const auto [first, last] = std::ranges::equal_range(objects, object->uid, {}, &QXObjRef::GetObjUID);
    for (QXObjRef* const ref : std::vector<QXObjRef*>(first, last)) {
        ObjRefs::Forget(*ref);
        its.ForgetNumberLocked(ref->refnum);
    }
    objects.erase(first, last);
    its.ForgetVIIfUnusedLocked(vi);
}

bool HasReferencesToControls(const VirtualInstrument& vi) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const auto found = its.vis.find(&vi);
    return found != its.vis.end() && std::ranges::any_of(found->second.objects, [](const QXObjRef* ref) {
               return (ref->GetRefFlags() & QXObjRef::kImplicit) != QXObjRef::kImplicit;
           });
}

MgErr ObjRefs::Release(QXObjRef& ref) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    // Another thread has closed it.
    if (ref.m_flags & QXObjRef::kIsClosing || !its.FindLocked(ref.refnum)) return kErrNoObject;
    __atomic_or_fetch(&ref.m_flags, uint32_t{QXObjRef::kIsClosing}, __ATOMIC_ACQ_REL);
    const VirtualInstrument* const vi = ref.GetVI();
    const auto found = its.vis.find(vi);
    if (found == its.vis.end() || !std::erase(found->second.objects, &ref))
        DbgMsg(kDWarn) << "A released reference was none of its VI: " << DbgFmtHex("0x%08x", ref.refnum);
    if (vi) its.ForgetVIIfUnusedLocked(vi);
    its.ForgetNumberLocked(ref.refnum);
    return kErrNone;
}
MgErr ThisApp::ReleaseObjRef(QXObjRef& ref) {
    return ref.GetRefFlags() & QXObjRef::kKeptByVI ? MgErr{kErrNone} : ReleaseObjRefCore(ref);
}
MgErr ThisApp::ReleaseObjRefCore(QXObjRef& ref) {
    return ObjRefs::Release(ref);
}

// Whether the type names the class of the object. A class that a library defines is only that of its own controls:
// "Knobs.lib:Knob.qxxc:Knob".
static bool IsOfNamedClass(const TDImpPtr& type, const BasicObject* object) {
    const TDOMIdRead<TDQXObjOMIdImp> id(GetOMIdPtr(type));
    if (!id || !id->ClassName().Size()) return true;
    const auto* const control = ObjClassId(object) == kDIderedaClass ? static_cast<const DIdereda*>(object) : nullptr;
    if (!control || !control->instance) return false;
    const QualifiedName& library = control->instance->library.GetIdentity().GetQualifiedName();
    return id->ClassName().StartsWithSameNames(library, library.Size());
}

MgErr ObjRefs::TakeStrictType(const TDImpPtr& type, const BasicObject* object, uint32_t* flags) {
    if (!IsOfNamedClass(type, object)) return kErrCannotCast;
    const TDImpPtr& value = RefnumEltTD(type);
    if (!value || value.IsVoid()) return kErrNone;
    if (value.CmpTD(ObjGetTDR(object), kCmpIgnoreTypedefs)) return kErrCannotCast;
    *flags |= QXObjRef::kIsStrict;
    return kErrNone;
}

// Casts a reference to a class of the object, which may also tell the type of its value.
MgErr ThisApp::ObjRefTypeCast(QXObjRef& ref, CastRequest& request) {
    enum Mode : uint32_t { kInputIsAbove = 0x1, kComparesInput = 0x2, kMakesNewRef = 0x4 };
    request.refnum = 0;
    const BasicObject* const object = ref.GetRefFlags() & QXObjRef::kIsClosing ? nullptr : ref.GetObject();
    const int32_t own = object ? GetQXObjClass(object, ref.GetObjSubKind(), true) : 0;
    if (!own) return kErrNoObject;
    if (!request.target.IsQXObjRefnum()) return kErrCannotCast;
    const int32_t target = request.target.OMIdKind();
    const int32_t input = request.input.IsQXObjRefnum() ? int32_t{request.input.OMIdKind()} : ref.GetClassId();
    bool fits = QXObjClassIsA(request.mode & kComparesInput ? input : own, target);
    if (request.mode & kInputIsAbove && !(request.mode & kComparesInput)) fits = fits && QXObjClassIsA(target, input);
    uint32_t flags = ref.GetRefFlags() & QXObjRef::kInherited;
    if (!fits || ObjRefs::TakeStrictType(request.target, object, &flags)) return kErrCannotCast;
    request.refnum = ref.refnum;
    if (!(request.mode & kMakesNewRef)) return kErrNone;
    const Held<QXObjRef> made = ObjRefs::FindOrMake(
        ref.GetVI(), {ref.GetObjUID(), ref.GetObjSubKind(), ref.GetObjIndex(), flags, ref.GetRefAccess()}, target);
    request.refnum = made ? made->refnum : 0;
    return made ? kErrNone : MgErr{kErrNoMemory};
}

MgErr GetObjRefnum(BasicObject* object, int32_t subType, int32_t index, uint32_t classId, const QXObjRef* through,
                   uint32_t* refnum) {
    VirtualInstrument* const vi = HeapGetVI(object->heap);
    *refnum = 0;
    if (!vi || !object->uid) return kErrBadArg;
    const uint32_t inherited = through ? through->GetRefFlags() & QXObjRef::kInherited : 0;
    const ObjRefs::Key key = {object->uid, subType, index, inherited | QXObjRef::kKeptByVI,
                              through ? through->GetRefAccess() & 1 : 0};
    const Held<QXObjRef> ref = ObjRefs::FindOrMake(vi, key, int32_t(classId));
    if (!ref) return kErrNoMemory;
    *refnum = ref->refnum;
    return kErrNone;
}
BasicObject* ObjectOfRefnum(uint32_t refnum) {
    const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
    const bool isObject = ref && !(ref->GetRefFlags() & QXObjRef::kIsClosing) && !ref->GetObjSubKind();
    return isObject ? ref->GetObject() : nullptr;
}
int32_t SubKindOfRef(const QXObjRef* ref) {
    return ref ? ref->GetObjSubKind() : 0;
}
int32_t SubIndexOfRef(const QXObjRef* ref) {
    return ref ? ref->GetObjIndex() : -1;
}
MgErr GetRefOfVI(VirtualInstrument* vi, const QXObjRef*, uint32_t* refnum) {
    const Held<VIRef> ref = vi ? VIRefs::OwnRef(vi) : Held<VIRef>();
    *refnum = ref ? ref->refnum : 0;
    return ref ? kErrNone : MgErr{kErrNoVIRef};
}

// Functions for programs.

MgErr QXObjUIDGetImplicitControlRef(VirtualInstrument* vi, uint32_t uid, uint32_t classId, int32_t index, int32_t kind,
                                    uint32_t* refnum) {
    if (!refnum) return kErrNone;
    *refnum = 0;
    if (!vi) return kErrBadArg;
    const Held<QXObjRef> ref = ObjRefs::FindOrMake(vi, {uid, kind, index, QXObjRef::kImplicit, 0}, int32_t(classId));
    if (!ref) return kErrNoMemory;
    *refnum = ref->refnum;
    return kErrNone;
}
MgErr QXObjRefRelease(uint32_t refnum) {
    const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
    if (!ref || !ref->owner) return kErrNoObject;
    return const_cast<AppRefCore&>(*ref->owner).ReleaseObjRef(*ref);
}
int32_t CompareQXObjRefs(uint32_t a, uint32_t b) {
    if (a == b) return 1;
    const Held<QXObjRef> one = ResolveQXObjRef(a), other = ResolveQXObjRef(b);
    if (!one || !other || !one->owner || !other->owner) return 0;
    if (!one->owner->IsLocal() || !other->owner->IsLocal()) return 0;
    return one->GetVI() && one->GetVI() == other->GetVI() && one->GetObjUID() == other->GetObjUID() &&
           one->GetObjSubKind() == other->GetObjSubKind() && one->GetObjIndex() == other->GetObjIndex();
}
MgErr ObjRefToUid(const uint32_t* refnum, uint32_t* uid) {
    if (!refnum || !uid) return kErrBadArg;
    const Held<QXObjRef> ref = ResolveQXObjRef(*refnum);
    if (!ref) return kErrNoObject;
    *uid = ref->GetObjUID();
    return kErrNone;
}
MgErr UidToObjRef(uint32_t, uint32_t*) {
    return kErrNotSupported;
}

#include "objmgr/OMClass.h"

#include <algorithm>
#include <unordered_set>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/ObjectManager.h"

OMNames MakeOMNames(const std::string& localizedName, const std::string& name, const std::string& dataName) {
    OMNames names{name.empty() ? dataName : name, localizedName, dataName};
    if (localizedName.empty()) names.localizedName = names.name;
    if (dataName.empty()) names.dataName = names.name;
    return names;
}

OMClass::~OMClass() = default;

void OMClass::Init(const TDOMIdImpPtr& id, const OMNames& names) {
    m_id = id;
    m_names = names;
}

bool OMClass::MatchesId(const TDOMIdImpPtr& id) const {
    return Id() && id && !Id()->Compare(id.Get(), 0);
}

OMClass* OMClass::FirstParentClass() const {
    const auto parents = GetParents();
    return parents->empty() ? nullptr : parents->front().omClass.Get();
}

OMClass* OMClass::NearestShownAncestor() const {
    OMClass* ancestor = FirstParentClass();
    while (ancestor && !ancestor->IsShown()) ancestor = ancestor->FirstParentClass();
    return ancestor;
}

bool OMClass::HasFlaggedParent(const TDOMIdImpPtr& id) const {
    const auto parents = GetParents();
    return std::any_of(parents->begin(), parents->end(), [&id](const Parent& parent) {
        return (parent.flag & 1) && parent.omClass->Id() && !parent.omClass->Id()->Compare(id.Get(), 0);
    });
}

// Visits each class once, since very many paths may lead up.
static bool Descends(const OMClass& omClass, const OMClass* other, std::unordered_set<const OMClass*>* seen) {
    const auto parents = omClass.GetParents();
    return std::any_of(parents->begin(), parents->end(), [&](const auto& parent) {
        const OMClass* const above = parent.omClass.Get();
        return above == other || (seen->insert(above).second && Descends(*above, other, seen));
    });
}
bool OMClass::DescendsFrom(const OMClass* other) const {
    std::unordered_set<const OMClass*> seen;
    return Descends(*this, other, &seen);
}

void OMClass::AddEvent(const TDCountedRef<OMEvent>& event) {
    m_events.Edit([&event](auto& events) {
        const auto isAfter = [](const TDCountedRef<OMEvent>& a, const TDCountedRef<OMEvent>& b) {
            return StdStringCaseCmp(a->Names().name, b->Names().name) < 0;
        };
        events.insert(std::upper_bound(events.begin(), events.end(), event, isAfter), event);
        return true;
    });
}

TDCountedRef<OMEvent> OMClass::FindEvent(uint32_t code) const {
    const auto parents = GetParents();
    for (const Parent& parent : *parents)
        if (!parent.flag)
            if (TDCountedRef<OMEvent> inherited = parent.omClass->FindEvent(code)) return inherited;
    const auto events = m_events.Get();
    for (const auto& event : *events)
        if (event->Code() == code) return event;
    return {};
}

bool OMClass::Traverse(Visitor& visitor) {
    bool goesOn = visitor.Visit(this);
    const auto parents = GetParents();
    for (size_t i = parents->size(); goesOn && i-- > 0;) goesOn = (*parents)[i].omClass->Traverse(visitor);
    visitor.Leave(this, goesOn);
    return goesOn;
}

// Managers.

OMClass* OMClassMgr::FindClassById(const TDOMIdImpPtr& id) const {
    const auto classes = GetClasses();
    for (const auto& omClass : *classes)
        if (omClass->MatchesId(id)) return omClass.Get();
    return nullptr;
}

OMClass* OMClassMgr::FindClassByDataName(const std::string& name) const {
    const auto classes = GetClasses();
    for (const auto& omClass : *classes)
        if (StdStringCaseEqual(omClass->Names().dataName, name)) return omClass.Get();
    return nullptr;
}

OMClass* OMClassMgr::FindClass(const TDOMIdImpPtr& id, bool* created) {
    if (created) *created = false;
    if (!id) return nullptr;
    if (OMClass* found = FindClassById(id)) return found;
    if (CreateClassOnDemand(id)) return nullptr;
    OMClass* const made = FindClassById(id);
    if (created) *created = made != nullptr;
    return made;
}

MgErr OMClassMgr::RegisterClass(const TDOMIdImpPtr& id, const OMNames& names) {
    return TryMgErr([&] {
        const ObjMgrLock lock;  // when two threads ask for the same class, only one makes it
        if (FindClassById(id)) return MgErr{kErrNone};
        const TDCountedRef<OMClass> made(NewClass(id));
        made->Init(id, names);
        return AddClass(made.Get());
    });
}

MgErr OMClassMgr::AddClass(OMClass* omClass) {
    if (!AcceptsId(omClass->Id())) return kErrBadArg;
    m_classes.Add(TDCountedRef<OMClass>(omClass));
    return kErrNone;
}

MgErr OMClassMgr::RemoveClass(OMClass* omClass) {
    return m_classes.Edit([omClass](Classes::Items& classes) {
        return std::erase_if(classes, [omClass](const auto& one) { return one.Get() == omClass; }) != 0;
    })
               ? kErrNone
               : MgErr{kErrBadArg};
}

void OMClassMgr::RemoveClasses(const std::vector<OMClass*>& some) {
    const std::unordered_set<const OMClass*> gone(some.begin(), some.end());
    m_classes.Edit([&gone](Classes::Items& classes) {
        return std::erase_if(classes, [&gone](const auto& one) { return gone.contains(one.Get()); }) != 0;
    });
}

MgErr OMClassMgr::AddParentForClass(OMClass* omClass, OMClass* parent, uint32_t flag) {
    // A class that is its own ancestor would make every walk endless.
    if (omClass == parent || parent->DescendsFrom(omClass)) {
        DbgMsg(kDWarn) << "OMClassMgr::AddParentForClass : omCPtr != omParent";
        return kErrBadArg;
    }
    if (omClass->DescendsFrom(parent)) return kErrNone;
    return TryMgErr([&] { omClass->m_parents.Add({TDCountedRef<OMClass>(parent), flag}); });
}

bool OMClassMgr::IsAncestor(const TDOMIdImpPtr& id, const TDOMIdImpPtr& descendant) {
    const OMClass* const start = id ? FindClass(descendant) : nullptr;
    if (!start) return false;
    const std::function<bool(const OMClass*)> hasAncestor = [&](const OMClass* omClass) {
        const auto parents = omClass->GetParents();
        return std::any_of(parents->begin(), parents->end(), [&](const OMClass::Parent& parent) {
            return parent.omClass->MatchesId(id) || hasAncestor(parent.omClass.Get());
        });
    };
    return hasAncestor(start);
}

std::vector<OMClass*> OMClassMgr::FindSubclasses(const OMClass* omClass) const {
    std::vector<OMClass*> found;
    const auto classes = GetClasses();
    for (const auto& one : *classes) {
        const auto parents = one->GetParents();
        if (std::any_of(parents->begin(), parents->end(),
                        [omClass](const auto& p) { return p.omClass.Get() == omClass; }))
            found.push_back(one.Get());
    }
    return found;
}

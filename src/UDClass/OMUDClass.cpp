/*
 * Builds the object of one class and answers questions about its data, hierarchy, wires and
 * methods. Init builds it in steps that depend on each other: the parents, the data types, the
 * names, then the default value. Calls that may come from other threads ask the source under
 * m_sourceMutex, because Detach can clear it while values live on. Names and dispatch tables are
 * published through atomic pointers, the history under its own mutex. The count of values tells
 * the manager when a removed class may go.
 */
#include "UDClass/OMUDClass.h"

#include <algorithm>
#include <cstring>

#include "UDClass/FlatClassData.h"
#include "UDClass/MutationHistory.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDUDClassInst.h"

std::mutex OMUDClass::s_family;

OMUDClass::OMUDClass(Kind kind, const LinkIdentity& identity, ClassSource* source)
    : m_identity(identity),
      m_kind(kind),
      m_isInterface(source && source->IsInterface()),
      m_source(source),
      m_levelTD(GetEmptyClusterTDR()),
      m_dataTD(GetEmptyClusterTDR()) {
    // Present() dereferences m_present, so an entry must exist before anything asks for the name.
    // Init fills in the rest of it.
    Take(std::make_unique<Called>(identity));
    m_dispatch = new DispatchTable;
}

// The references in m_parentRefs are released after this body, so the parents still exist while
// the class takes itself out of their lists. The root is skipped because its list isn't kept.
OMUDClass::~OMUDClass() {
    delete m_dispatch.load();
    DropFormerDefaults();
    if (m_default) DisposeUDClassInst(m_default);
    for (const OMUDClassRef& parent : m_parentRefs) {
        if (parent->IsRoot()) continue;
        const std::lock_guard hold(s_family);
        std::erase(parent->m_children, this);
    }
}

// The parents must have passed their own Init, since their data types and defaults are copied
// here. After an error the object is only partly built and must not be entered in the manager.
MgErr OMUDClass::Init() {
    if (const MgErr err = TakeParents()) return err;
    if (const MgErr err = MakeDataTypes()) return err;
    if (const MgErr err = Fill(m_names[0].get())) return err;
    return MakeDefault();
}

// The parents learn of this class when it is entered in the manager.
MgErr OMUDClass::TakeParents() {
    if (m_kind == kRoot) return kErrNone;
    std::vector<OMUDClass*> parents;
    if (m_source)
        if (const MgErr err = m_source->GetParentClasses(&parents)) return err;
    OMUDClass& root = OMUDClassMgr::Get()->Root();
    if (parents.empty()) parents.push_back(&root);
    // At most one parent may be something other than an interface or the root, and an interface
    // may have no such parent. Otherwise the result is kErrBadArg.
    for (OMUDClass* const parent : parents) {
        // A value has the data of one line of classes; interfaces have no data.
        if (!parent->m_isInterface && !parent->IsRoot() && (m_isInterface || m_parentClass)) return kErrBadArg;
        m_parentRefs.emplace_back(parent);
        m_ancestors.push_back(parent);
        m_ancestors.insert(m_ancestors.end(), parent->m_ancestors.begin(), parent->m_ancestors.end());
        if (!parent->m_isInterface && !m_parentClass) m_parentClass = parent;
    }
    // A class whose parents are all interfaces gets here with null and then inherits the root's
    // empty data.
    if (!m_parentClass) m_parentClass = &root;  // the manager keeps the root alive
    // IsDescendantOf does a binary search, so the list must be sorted by address. Duplicates come
    // from shared ancestors: two interfaces directly below the root give four entries, of which
    // three remain. VisitFamily relies on this count being one of distinct classes.
    std::sort(m_ancestors.begin(), m_ancestors.end());
    m_ancestors.erase(std::unique(m_ancestors.begin(), m_ancestors.end()), m_ancestors.end());
    return kErrNone;
}

// Works on an entry that isn't published yet when a class is renamed, so a failure leaves the
// present names as they are. The first byte of packed holds the length, which limits the packed
// name to 255 bytes.
MgErr OMUDClass::Fill(Called* called) const {
    uint8_t packed[256];
    const LinkIdentity& identity = called->identity;
    if (const MgErr err = QualifiedNameToPackedPStr(identity.GetQualifiedName(), packed)) return err;
    called->instanceTD =
        m_kind == kRoot ? GetRootUDClassInstTD() : MakeUDClassInstTD(0, identity.GetContext(), packed, nullptr);
    if (!called->instanceTD) return kErrNoMemory;
    called->id = GetOMIdPtr(called->instanceTD);
    std::string name = m_source ? m_source->GetClassDisplayName() : std::string();
    if (name.empty()) name = identity.GetName();
    const std::string data(reinterpret_cast<const char*>(packed + 1), packed[0]);
    called->names = {identity.GetDisplayString(), name.substr(0, 255), data};
    if (m_kind == kRegular) called->flatHead = MakeFlatHead(*this, data);
    return kErrNone;
}
// The vector holds pointers, so its growth doesn't move an entry that another thread got from
// Present(). The release store pairs with the acquire load there and makes the contents of the
// entry visible along with the pointer.
void OMUDClass::Take(std::unique_ptr<Called> called) {
    m_names.push_back(std::move(called));
    m_present.store(m_names.back().get(), std::memory_order_release);
}
bool OMUDClass::WasCalled(const QualifiedName& name) const {
    return std::any_of(m_names.begin(), m_names.end(),
                       [&](const auto& one) { return one->identity.GetQualifiedName() == name; });
}

MgErr OMUDClass::MakeDataTypes() {
    m_isLevelPlain = m_kind == kRoot;
    if (m_kind == kRoot) return kErrNone;
    TDImpPtr own;
    if (m_kind == kPlaceholder) {  // the value in its saved form
        own = (MakeClusterTD("mOneLvlTDR") << MakeStringTD("flatData").Canonical()).Canonical();
    } else if (!m_isInterface) {
        if (const MgErr err = m_source->GetPrivateDataType(&own)) return err;
        if (!own.IsCluster()) {
            DbgMsg(kDWarnInternal) << "UDClass subTD mOneLvlTDR must be cluster for " << Identity();
            return kErrBadArg;
        }
        own = own.WritableCluster();
        if (!own) return kErrNoMemory;
        if (const MgErr err = own.SetName(ClassShortName(Name()).substr(0, 255))) return err;
        own = own.Canonical();
        m_version = m_source->GetClassVersion();
        m_genealogy = m_source->GetGenealogy();
    }
    const bool hasLevel = own.NumElts();
    if (own) m_levelTD = own;
    // Settled once: a valid level without variants or classes doesn't depend on other classes, so
    // IsLevelValid needn't ask its type again.
    m_isLevelPlain = !hasLevel || (!own.ContainsVariantOrClass() && own.IsValid());
    m_dataTD = m_isInterface ? GetEmptyClusterTDR() : m_parentClass->m_dataTD;
    // The level goes behind the parent's elements, so the inherited ones keep their places. With
    // two elements in the parent's type, m_levelIndex becomes 2. A class without data of its own
    // keeps -1 and shares the parent's type.
    if (hasLevel) {
        TDWMultiContainer all = MakeClusterTDFromTD(m_dataTD);
        if (!all) return kErrNoMemory;
        m_levelIndex = int32_t(all->NumElts());
        if (const MgErr err = all.AppendEltTD(own)) return err;
        m_dataTD = all.Canonical();
        m_levelOffset = int32_t(m_dataTD.EltOffset(uint32_t(m_levelIndex)));
    }
    m_holdsInsts = m_dataTD.ContainsVariantOrClass();
    return kErrNone;
}

// Fills the data in three layers, each overwriting the one before: the defaults of the type, the
// parent's default for the inherited part, and the source's defaults for the class's own level.
// m_default is set only when all of this has succeeded.
MgErr OMUDClass::MakeDefault() {
    UDClassInst* inst = nullptr;
    if (const MgErr err = NewUDClassInst(*this, &inst)) return err;
    MgErr err = m_dataTD.InflateDefData(inst->data, false, true);
    if (!err && m_parentClass && m_parentClass->m_dataTD.NumElts() && !m_isInterface)
        err = m_parentClass->m_dataTD.CopyData(m_parentClass->m_default->data, inst->data, 0, Context());
    if (!err && m_source && m_levelIndex >= 0)
        err = m_source->GetPrivateDataDefaults(m_levelTD, ValueAt(inst->data, size_t(m_levelOffset)));
    if (err) {
        DisposeUDClassInst(inst);
        DbgMsg(kDWarn) << "no default value for " << Identity() << ": " << err;
        return err;
    }
    m_default = inst;
    return kErrNone;
}

// The distance is measured from the IUDClass part of the object, since that is what a value points
// to. The root serves as the sample, so the manager must have been initialised.
uint32_t OMUDClass::LevelOffsetOffset() {
    const OMUDClass& root = OMUDClassMgr::Get()->Root();
    return uint32_t(reinterpret_cast<uintptr_t>(&root.m_levelOffset) -
                    reinterpret_cast<uintptr_t>(static_cast<const IUDClass*>(&root)));
}

// The root matches in any context; other classes need the same context as well as the present
// name.
bool OMUDClass::MatchesId(const TDOMIdImpPtr& id) const {
    const TDUDClassInstOMIdRef theirs(id);
    return theirs && theirs->ClassName() == Name() && (IsRoot() || theirs->GetContext() == Context());
}

bool OMUDClass::IsDescendantOf(const OMUDClass& other) const {
    return std::binary_search(m_ancestors.begin(), m_ancestors.end(), &other);
}

// The data include those of the classes above, so one invalid level anywhere up the line makes the
// class invalid.
bool OMUDClass::IsValid() const {
    for (const OMUDClass* at = this; at; at = at->m_parentClass)
        if (at->IsPlaceholder() || !at->IsLevelValid()) return false;
    return true;
}

const OMUDClass* OMUDClass::FindCommonAncestor(const OMUDClass& a, const OMUDClass& b) {
    if (a.IsPlaceholder() || b.IsPlaceholder()) return nullptr;
    if (&a == &b) return &b;
    if (b.m_isInterface) return &OMUDClassMgr::Get()->Root();
    // Climbs from b until it meets a or one of a's ancestors. For C and D that both descend
    // directly from A, it starts at D, which C doesn't descend from, and stops at A. Only parent
    // classes are followed, so a shared interface isn't found.
    const OMUDClass* common = &b;
    while (common && common != &a && !a.IsDescendantOf(*common)) common = common->m_parentClass;
    return common;
}

uint32_t OMUDClass::CountLevels() const {
    uint32_t levels = 0;
    for (const OMUDClass* at = this; at && !at->IsRoot(); at = at->m_parentClass) levels++;
    return levels;
}

// The defaults in a history may be values of classes with histories, even of this class.
std::shared_ptr<const MutationHistory> OMUDClass::GetHistory() const {
    // The classes whose histories this thread is making. A nested request for one of them gets
    // null instead of endless recursion.
    thread_local std::vector<const OMUDClass*> reading;
    {
        const std::lock_guard hold(m_historyMutex);
        if (m_history) return m_history;
    }
    if (m_kind != kRegular || std::find(reading.begin(), reading.end(), this) != reading.end()) return nullptr;
    reading.push_back(this);
    // Made without the lock, because reading the defaults may lead back to this function on the
    // same thread, and the mutex can't be taken twice. A null result isn't remembered, so the next
    // call tries again.
    std::shared_ptr<const MutationHistory> made = MutationHistory::Make(m_genealogy, *this);
    reading.pop_back();
    const std::lock_guard hold(m_historyMutex);
    if (!m_history) m_history = std::move(made);  // another thread may have made one meanwhile
    return m_history;
}

// The count goes in twos, with the lowest bit for a waiter. The value 3 means one value and a
// waiter: both are cleared in one step and a collection is requested. From 5, the subtraction
// leaves 3 and nothing else happens. From 2, it leaves 0 and nobody is told.
void OMUDClass::InstWent() {
    int64_t last = kOneInst | 1;
    if (m_insts.load(std::memory_order_relaxed) == last &&
        m_insts.compare_exchange_strong(last, 0, std::memory_order_acq_rel))
        return OMUDClassMgr::CollectUnusedLater();
    const int64_t left = m_insts.fetch_sub(kOneInst, std::memory_order_acq_rel) - kOneInst;
    if (left > 1) return;
    if (left < 0) {
        DbgMsg(kDWarnInternal) << "mInflationCount went below zero (" << left << ") for OMUDClass: " << Identity();
        m_insts = 0;
    }
    // Reached when the waiter's bit was set, or another value went, between the load above and the
    // subtraction.
    if (left == 1) OMUDClassMgr::CollectUnusedLater();
}
// A previous count above 1 means that there is at least one value. The bit then stays set, so that
// the last InstWent asks for a collection. Without values it is taken back at once.
bool OMUDClass::IsKeptByInsts() {
    if (m_insts.fetch_or(1, std::memory_order_acq_rel) > 1) return true;
    m_insts.fetch_and(~int64_t{1}, std::memory_order_relaxed);
    return false;
}

// The lock is held during the call so that Detach can't finish, and the library go, while the
// source is answering.
MgErr OMUDClass::CheckInstantiable() const {
    if (IsRoot()) return kErrNone;
    const std::lock_guard hold(m_sourceMutex);
    return m_source ? m_source->CheckInstantiable() : kErrNotInstantiable;
}

bool OMUDClass::IsNameShownInProbes() const {
    const std::lock_guard hold(m_sourceMutex);
    return !m_source || m_source->IsNameShownInProbes();
}

// The color of a wire whose class and parents define none.
static constexpr uint32_t kUsualWireColor = 0xC10061;
static constexpr PenState SolidPen(uint32_t color, int16_t width) {
    return {color, 0xFFFFFF, {255, 255, 255, 255, 255, 255, 255, 255}, width, 0, 0, 0, 0};
}
// The nearest class with an edge color decides for both pens. A class without a source ends the
// search with the unknown pens, even when it is only an ancestor. Each lock is released before the
// next parent is asked.
ClassWirePens OMUDClass::GetWirePens() const {
    constexpr PenState kUnknown = SolidPen(0, 3);
    constexpr PenState kCore = {0xFFFFFF, kUsualWireColor, {0xCC, 0x99, 0x33, 0x66, 0xCC, 0x99, 0x33, 0x66}, 1, 0, 0, 0,
                                0};
    for (const OMUDClass* at = this; !at->IsRoot(); at = at->m_parentClass) {
        const std::lock_guard hold(at->m_sourceMutex);
        if (!at->m_source) {
            if (at == this && !IsPlaceholder()) DbgMsg(kDWarn) << "Custom wire without library.";
            return {kUnknown, kUnknown};
        }
        const ClassWirePens own = at->m_source->GetWirePens();
        if (own.edge.fore != kNoColor) return own;
    }
    return {SolidPen(kUsualWireColor, 3), IsRoot() ? SolidPen(0xFFFFFF, 1) : kCore};
}
// The lock must be released before GetWirePens, which takes the same mutex again. Without a source
// the answer is the usual color, not that of the unknown pens.
uint32_t OMUDClass::WireColor() const {
    {
        const std::lock_guard hold(m_sourceMutex);
        if (!m_source) return kUsualWireColor;
    }
    return GetWirePens().edge.fore;
}

// The history goes too, since its records own default values that may belong to other classes. The
// default instance itself stays until the destructor; its data are zeroed so that no pointer to a
// released value is left in them.
void OMUDClass::ClearDefault() {
    m_history.reset();
    DropFormerDefaults();
    if (!m_default) return;
    m_dataTD.DeflateDataEx(m_default->data, true);
    std::memset(m_default->data, 0, m_dataTD.DataSize());
}
void OMUDClass::Detach() {
    const std::lock_guard hold(m_sourceMutex);
    m_source = nullptr;
}
// Dispatch.

void OMUDClass::PublishDispatch() {
    // Another thread may still be reading the old table under a mark from Dispatch(), so it can't
    // be deleted directly.
    const DispatchTable* const old = m_dispatch.exchange(MakeDispatchTable(*this).release(), std::memory_order_acq_rel);
    DisposeWhenUnused(const_cast<DispatchTable*>(old), [](void* table) { delete static_cast<DispatchTable*>(table); });
}

// The visitor runs under s_family. It must not call this function again or release the last
// reference to a class with a parent other than the root, because the destructor takes the same
// mutex. For the root, only the root itself is visited.
void OMUDClass::VisitFamily(const std::function<void(OMUDClass&)>& visit) {
    const std::lock_guard hold(s_family);  // so that no class of the family goes meanwhile
    std::vector<OMUDClass*> all{this};
    for (size_t i = 0; i < all.size(); i++)
        for (OMUDClass* const child : all[i]->m_children)
            if (std::find(all.begin(), all.end(), child) == all.end()) all.push_back(child);
    // A class has more classes above itself than each of its ancestors has.
    std::stable_sort(all.begin(), all.end(), [](const OMUDClass* a, const OMUDClass* b) {
        return a->m_ancestors.size() < b->m_ancestors.size();
    });
    for (OMUDClass* const one : all) visit(*one);
}
void OMUDClass::RebuildDispatch() {
    VisitFamily([](OMUDClass& one) { one.PublishDispatch(); });
}

// Cuts each segment at its last dot, so "My.Lib.qxlib" becomes "My.Lib"; a segment without a dot
// stays whole. A first segment with the extension type LIBP keeps its extension.
std::string ClassShortName(const QualifiedName& name) {
    std::string text;
    for (int32_t i = 0; i < name.Size(); i++) {
        const std::string& segment = name[i];
        const bool isPacked = !i && PathStringTypeFromExtension(segment) == FourCC("LIBP");
        text += (i ? ":" : "") + (isPacked ? segment : segment.substr(0, segment.rfind('.')));
    }
    return text;
}

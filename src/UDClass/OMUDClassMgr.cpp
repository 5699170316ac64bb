/*
 * Keeps the classes that are loaded, finds them by name or id, and stands in placeholders for
 * those that data mention but nobody has defined. A class is made first, then entered under the
 * mutex of the name table, which makes it visible to other threads. Renaming, replacing and
 * removing change the same table, while lookups normally run without that mutex. A class that has
 * left the table waits in m_removed until neither references nor values need it, and CollectUnused
 * then releases it. The service at the end creates the manager.
 */
#include "UDClass/OMUDClassMgr.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <utility>

#include "UDClass/ClassCookies.h"
#include "UDClass/FlatClassData.h"
#include "UDClass/UDClassInst.h"
#include "libraries/QXLibrary.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "objmgr/ObjectManager.h"
#include "objmgr/RefnumPredicates.h"
#include "tdcore/TDUDClassInst.h"
#include "windows/EventQueue.h"

static constexpr char kRootName[] = "Qarnix Object";
static constexpr uint64_t kAnyContext = TDUDClassInstOMIdImp::kAnyContext;

static bool IsRootName(const QualifiedName& name) {
    return name.Size() == 1 && name[0] == kRootName;
}

// Finds classes by their names. Readers run at the same time, each with a mark in its own cache line. A writer waits
// until all readers are done.
class OMUDClassMgr::Names {
public:
    // Compares present names only. A context of 0 accepts a class of any context.
    OMUDClass* Find(const QualifiedName& name, uint64_t context) const {  // call it while reading or writing
        return First(name, [&](const OMUDClass& one) {
            return (!context || one.Context() == context) && one.Name() == name;
        });
    }
    // A present name goes before a former one. When a class was renamed from A to B and another is
    // now called A, a search for A finds the new one.
    OMUDClass* FindByAnyName(const QualifiedName& name, uint64_t context) const {
        if (OMUDClass* const present = Find(name, context)) return present;
        return First(name, [&](const OMUDClass& one) {
            return (!context || one.Context() == context) && one.WasCalled(name);
        });
    }
    OMUDClass* FindOfNoContext(const QualifiedName& name) const {  // finds a placeholder for data without a context
        return First(name, [&](const OMUDClass& one) { return !one.Context() && one.Name() == name; });
    }
    // The look must take any reference it needs before it returns, since a writer may remove the
    // class right afterwards. It must not change the table: Write would wait for this thread's own
    // mark. Nor may Read be called from inside a change, where it would wait for the mutex its own
    // thread holds.
    template <class Look>
    void Read(Look look) const {
        std::atomic<int32_t>& readers = m_readers[MySlot()].count;
        readers.fetch_add(1, std::memory_order_seq_cst);
        // The mark is set before the flag is read, and a writer sets the flag before it reads the
        // marks. With sequentially consistent order at least one of them sees the other. A reader
        // that sees the flag withdraws its mark, so that the writer can go on, and queues at the
        // mutex.
        if (m_isWritten.load(std::memory_order_seq_cst)) {
            readers.fetch_sub(1, std::memory_order_release);
            const std::lock_guard hold(mutex);
            return look();
        }
        look();
        readers.fetch_sub(1, std::memory_order_release);
    }
    template <class Change>
    auto Write(Change change) {  // call it with the mutex
        // Once the flag is set, new readers back off, so it is enough to wait for each slot in
        // turn. The destructor clears the flag even when the change throws; otherwise all later
        // lookups would have to take the mutex.
        struct Mark {
            explicit Mark(Names& names) : its(names) {
                its.m_isWritten.store(true, std::memory_order_seq_cst);
                for (const Slot& slot : its.m_readers)
                    while (slot.count.load(std::memory_order_seq_cst)) std::this_thread::yield();
            }
            ~Mark() { its.m_isWritten.store(false, std::memory_order_seq_cst); }
            Names& its;
        } mark(*this);
        return change();
    }
    // Called again after a rename, when the older names are already entered. The check by hash
    // keeps one entry for Shapes.qxlib:Circle.qxclass and Forms.qxlib:Circle.qxclass, which have
    // the same last segment.
    void Add(OMUDClass& udClass) {  // call it once for all names with the same ending
        const auto isIt = [&](const auto& entry) { return entry.second == &udClass; };
        for (const auto& called : udClass.m_names) {
            const size_t hash = Hash(called->identity.GetQualifiedName());
            const auto [first, last] = m_classes.equal_range(hash);
            if (std::none_of(first, last, isIt)) m_classes.emplace(hash, &udClass);
        }
    }
    // Takes the class out under its former names too. An entry left behind would point to a class
    // that the manager no longer keeps alive.
    void Remove(const OMUDClass& udClass) {
        for (const auto& called : udClass.m_names) {
            const auto [first, last] = m_classes.equal_range(Hash(called->identity.GetQualifiedName()));
            for (auto at = first; at != last;) at = at->second == &udClass ? m_classes.erase(at) : std::next(at);
        }
    }

    mutable std::mutex mutex;  // for writers; readers take it only while there is one

private:
    // Classes with the same last segment, or whose hashes happen to be equal, share a key. So the
    // condition must compare the whole name itself.
    template <class Fits>
    OMUDClass* First(const QualifiedName& name, Fits fits) const {
        const auto [first, last] = m_classes.equal_range(Hash(name));
        const auto found = std::find_if(first, last, [&](const auto& entry) { return fits(*entry.second); });
        return found == last ? nullptr : found->second;
    }
    static size_t Hash(const QualifiedName& name) { return std::hash<std::string>()(name.Last()); }
    // Threads are numbered as they first come here. Numbers 0 and 32 share slot 0, which costs
    // some speed but does no harm, since a slot holds a count and not a flag.
    static size_t MySlot() {
        static std::atomic<size_t> last;
        thread_local const size_t mine = last++;
        return mine % kSlots;
    }
    static constexpr size_t kSlots = 32;
    // The alignment keeps two slots out of one cache line, so readers in different slots don't
    // slow each other down.
    struct alignas(64) Slot {
        std::atomic<int32_t> count{0};
    };
    std::unordered_multimap<size_t, OMUDClass*> m_classes;  // the manager's list keeps them alive
    mutable Slot m_readers[kSlots];
    std::atomic<bool> m_isWritten{false};
};

static OMUDClassMgr* gManager;
OMUDClassMgr* OMUDClassMgr::Get() {
    return gManager;
}
OMUDClassMgr::OMUDClassMgr() : m_names(std::make_unique<Names>()) {}
OMUDClassMgr::~OMUDClassMgr() {
    // A manager whose start failed, or that was never started, isn't the global one and has
    // nothing to clear.
    if (gManager != this) return;
    // The defaults may contain values of other classes, or share their defaults: they are released first, while all
    // classes exist.
    const auto classes = GetClasses();
    // Clearing empties the defaults but leaves the class objects in place, so values in one
    // default can still reach their classes while later ones are cleared.
    for (const auto& one : *classes) static_cast<OMUDClass&>(*one).ClearDefault();
    for (const OMUDClassRef& one : m_removed) one->ClearDefault();
    SetUDClassMgr(nullptr);
    gManager = nullptr;
}

// The root is the only class made without a parent, and it has to exist before any other, since
// each class without parents is put below it. On failure the global pointer is taken back, so that
// Get() gives null.
MgErr OMUDClassMgr::Initialise() {
    gManager = this;
    const MgErr err = TryMgErr([&]() -> MgErr {
        QualifiedName name;
        if (const MgErr full = name.Insert(std::string(kRootName), 0)) return full;
        m_root.Assign(new OMUDClass(OMUDClass::kRoot, LinkIdentity::Intern(name, kAnyContext, nullptr), nullptr));
        if (const MgErr failed = m_root->Init()) return failed;
        return Enter(*m_root);
    });
    if (err) {
        DbgMsg(kDWarn)
            << "Cannot initialize UDClass ultimate parent. All UDClass functionality will be unavailable. Error "
            << err;
        gManager = nullptr;
        return err;
    }
    SetUDClassMgr(this);
    return kErrNone;
}

// Refnums of objects are values, and always valid.
static const RefnumTest gTest({kRefnumUDClassInst}, [](int64_t, int64_t, int64_t) -> int64_t {
    DbgMsg(kDWarn) << "Should not be passing UDClass to FPIsARefnum ";
    return 0;
});
bool OMUDClassMgr::AcceptsKind(uint16_t kind) const {
    return kind == kRefnumUDClassInst;
}

// Adding and removing classes.

MgErr OMUDClassMgr::Enter(OMUDClass& udClass) {
    for (const OMUDClassRef& parent : udClass.m_parentRefs) {
        if (const MgErr err = AddParentForClass(&udClass, parent.Get(), 0)) return err;
        if (parent->IsRoot()) continue;
        const std::lock_guard hold(OMUDClass::s_family);
        parent->m_children.push_back(&udClass);
    }
    if (const MgErr err = AddClass(&udClass)) return err;
    m_names->Write([&] { m_names->Add(udClass); });
    return kErrNone;
}

// Whether a class that can no longer be found is still used. The caller holds one reference. A thread that found the
// class earlier may be about to make a value of it, and releases its reference afterwards: so references are checked
// before values.
static bool IsStillUsed(OMUDClass& udClass) {
    const bool isHeld = udClass.RefCount() > 1;
    // IsKeptByInsts is called first, even for a class that is held by references, because it also
    // leaves the mark that makes the last value ask for a collection.
    return udClass.IsKeptByInsts() || isHeld;
}

// The local reference keeps the placeholder alive after it has left the manager's list; an unused
// one goes when the function returns. One still in use is noted with the context of the class that
// takes its place, as its own context may be 0.
void OMUDClassMgr::ReplacePlaceholderLocked(OMUDClass& placeholder, uint64_t context) {
    const OMUDClassRef kept(&placeholder);
    LeaveLocked(placeholder);
    if (!IsStillUsed(placeholder)) return;
    m_removed.push_back(kept);
    m_replaced.push_back({kept, context});
}

// Clears the way for a class that is about to have this name. The argument but is the class being
// renamed, which may already have the name; any other class that isn't a placeholder is an error.
MgErr OMUDClassMgr::ReplacePlaceholdersLocked(const LinkIdentity& identity, const OMUDClass* but) {
    const QualifiedName& name = identity.GetQualifiedName();
    OMUDClass* const known = m_names->Find(name, identity.GetContext());
    if (known && known != but) {
        if (!known->IsPlaceholder()) {
            DbgMsg(kDWarnInternal)
                << "Should never have already existing class when patching the thing that is loading the class!";
            return kErrGeneric;
        }
        ReplacePlaceholderLocked(*known, identity.GetContext());
    }
    // Find with a context of 0 would accept a class of any context, so the placeholder without a
    // context needs its own search.
    if (OMUDClass* const anywhere = m_names->FindOfNoContext(name))
        ReplacePlaceholderLocked(*anywhere, identity.GetContext());
    return kErrNone;
}

// Only makes the class; RegisterUDClass or ReplaceUDClasses enters it. With a former class, the
// new one stands in for it and takes over its identity from the file, its names and its number for
// calls.
MgErr OMUDClassMgr::MakeUDClass(ClassSource& source, const OMUDClass* former, OMUDClassRef* made) {
    return TryMgErr([&]() -> MgErr {
        const LinkIdentity& first = former ? former->FirstIdentity() : source.GetClassIdentity();
        made->Assign(new OMUDClass(OMUDClass::kRegular, first, &source));
        OMUDClass& udClass = **made;
        // 0 means "not an interface", so when the counter wraps around to 0, the second increment
        // takes it to 1.
        if (udClass.IsInterface() && !former && !++m_lastDispatchId) ++m_lastDispatchId;
        if (udClass.IsInterface()) udClass.m_dispatchId = former ? former->m_dispatchId : m_lastDispatchId;
        if (const MgErr err = udClass.Init()) return err;
        // Repeats the renames in their order, so that the last name is again the present one. A
        // former class called A, then B, then C is made as A here and then takes B and C.
        for (size_t i = 1; former && i < former->m_names.size(); i++) {
            auto called = std::make_unique<OMUDClass::Called>(former->m_names[i]->identity);
            if (const MgErr err = udClass.Fill(called.get())) return err;
            udClass.Take(std::move(called));
        }
        return kErrNone;
    });
}

MgErr OMUDClassMgr::RegisterUDClass(ClassSource& source, OMUDClassRef* made) {
    *made = {};
    return TryMgErr([&]() -> MgErr {
        OMUDClassRef udClass;
        // Made before the lock is taken: the source is asked for types and defaults, and if that
        // leads to MakePlaceholder on this thread, it needs the same mutex.
        if (const MgErr err = MakeUDClass(source, nullptr, &udClass)) return err;
        const std::lock_guard hold(m_names->mutex);
        if (const MgErr err = ReplacePlaceholdersLocked(udClass->Identity(), nullptr)) return err;
        // Comes before Enter, so that a thread which finds the class doesn't meet the empty table
        // from the constructor.
        udClass->PublishDispatch();
        if (const MgErr err = Enter(*udClass)) return err;
        *made = std::move(udClass);
        return kErrNone;
    });
}

MgErr OMUDClassMgr::RenameUDClass(OMUDClass& udClass, const LinkIdentity& identity) {
    return TryMgErr([&]() -> MgErr {
        // The new names are prepared outside the lock. If that fails, the class and the table are
        // unchanged.
        auto called = std::make_unique<OMUDClass::Called>(identity);
        if (const MgErr err = udClass.Fill(called.get())) return err;
        const std::lock_guard hold(m_names->mutex);
        if (const MgErr err = ReplacePlaceholdersLocked(identity, &udClass)) return err;
        // Both steps belong in one write, since readers go through m_names of the class in
        // WasCalled. The entries for the older names stay, so the class is still found by them.
        m_names->Write([&] {
            udClass.Take(std::move(called));
            m_names->Add(udClass);
        });
        return kErrNone;
    });
}

// The name goes first, so that nobody can find a class which the manager's list no longer keeps
// alive. The caller needs a reference of its own to use the class afterwards.
void OMUDClassMgr::LeaveLocked(OMUDClass& udClass) {
    m_names->Write([&] { m_names->Remove(udClass); });
    RemoveClass(&udClass);
}

// Replaces all the classes or none. The new ones are entered while the former ones are still in
// the table; then either the former ones leave or, after an error, the new ones do. A lookup in
// between may give either of the two.
MgErr OMUDClassMgr::ReplaceUDClasses(const std::vector<Change>& changes) {
    const std::lock_guard hold(m_names->mutex);
    const MgErr err = TryMgErr([&]() -> MgErr {
        // The space is reserved in advance, so that the insertions after the switch can't run out
        // of memory when there is no way back.
        m_removed.reserve(m_removed.size() + changes.size());
        m_replaced.reserve(m_replaced.size() + changes.size());
        for (const Change& change : changes) {
            change.now->PublishDispatch();
            if (const MgErr failed = Enter(*change.now)) return failed;
        }
        return kErrNone;
    });
    for (const Change& change : changes) LeaveLocked(err ? *change.now : *change.former);
    if (err) return err;
    for (const Change& change : changes) {
        change.former->Detach();
        // Made anew after Detach, when the former class no longer has a source.
        change.former->PublishDispatch();
        m_removed.push_back(change.former);
        m_replaced.push_back({change.former, change.former->Context()});
    }
    return kErrNone;
}

// The reference is taken by value, so the class outlives its removal from the manager's list.
// Values may still exist; the class then waits in m_removed.
void OMUDClassMgr::RemoveUDClass(OMUDClassRef udClass) {
    {
        const std::lock_guard hold(m_names->mutex);
        LeaveLocked(*udClass);
        udClass->Detach();
        m_removed.push_back(std::move(udClass));
    }
    // Takes the mutex itself, so the block above has to end first.
    CollectUnused();
}

// Hands over the list and leaves an empty one, so a replacement is given out once unless
// KeepForRuns and ReplaceKeptByRuns put it back.
std::vector<OMUDClassMgr::Replaced> OMUDClassMgr::TakeReplaced() {
    const std::lock_guard hold(m_names->mutex);
    return std::exchange(m_replaced, {});
}

// Sets a replacement aside until ReplaceKeptByRuns returns it to the list that TakeReplaced hands
// out.
void OMUDClassMgr::KeepForRuns(const Replaced& replaced) {
    const std::lock_guard hold(m_names->mutex);
    m_keptByRuns.push_back(replaced);
}
void OMUDClassMgr::ReplaceKeptByRuns() {
    const std::lock_guard hold(m_names->mutex);
    m_replaced.insert(m_replaced.end(), m_keptByRuns.begin(), m_keptByRuns.end());
    m_keptByRuns.clear();
}

// The last value may go on any thread, so the work is only posted here. The manager may have gone
// by the time the event runs, hence the check. Libraries are closed first, since they hold their
// classes.
void OMUDClassMgr::CollectUnusedLater() {
    const UserProc collect = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        if (!gManager) return;
        CloseUnusedLibraries();
        gManager->CollectUnused();
    };
    PostUserProcEvent(collect, 0, 0, 0, 0, true);  // without a main loop this waits for the next removal
}
void OMUDClassMgr::CollectUnused() {
    // With A and its child B both removed and unused, B still holds A in the first round, so only
    // B goes. A goes in the second, and the third finds nothing and ends the loop.
    for (bool goesOn = true; goesOn;) {    // repeated, since a class holds its ancestors
        std::vector<OMUDClassRef> unused;  // released outside of the lock: a class may contain values of others
        // Declared after the list, so it is destroyed before it: the mutex is free again when the
        // references are released.
        const std::lock_guard hold(m_names->mutex);
        // Each class in m_removed has one reference from that list, which is the one IsStillUsed
        // allows for. Those in use move to the front and the rest are cut off.
        const auto end = std::partition(m_removed.begin(), m_removed.end(),
                                        [](const OMUDClassRef& udClass) { return IsStillUsed(*udClass); });
        unused.assign(std::make_move_iterator(end), std::make_move_iterator(m_removed.end()));
        m_removed.erase(end, m_removed.end());
        goesOn = !unused.empty();
    }
}

// Drops unused placeholders, since data from outside may name any number of classes. A thread that is looking for one
// holds a reference.
void OMUDClassMgr::DropPlaceholdersLocked() {
    std::vector<OMClass*> unused;
    const std::shared_ptr<const Classes::Items> all = GetClasses();
    m_placeholders = 0;
    // Checking and removing happen in one write. No reader can be between finding a placeholder
    // and taking its reference, so a count of 1 really means that only the manager's list holds
    // it.
    m_names->Write([&] {
        for (const auto& one : *all) {
            auto& udClass = static_cast<OMUDClass&>(*one);
            if (!udClass.IsPlaceholder()) continue;
            const bool isUsed = udClass.RefCount() > 1 || udClass.CountInsts();
            m_placeholders += isUsed;
            if (isUsed) continue;
            m_names->Remove(udClass);
            unused.push_back(&udClass);
        }
    });
    RemoveClasses(unused);
    // The limit grows with the number in use: when 3000 are needed, the next sweep comes at 6000
    // or later. A fixed limit below that number would cause a sweep for each new placeholder.
    m_mostPlaceholders = std::max(kMostPlaceholders, 2 * m_placeholders);
}

MgErr OMUDClassMgr::MakePlaceholder(const QualifiedName& name, uint64_t context, OMUDClassRef* made) {
    return TryMgErr([&]() -> MgErr {
        // Holding the mutex keeps writers out, so the table can be searched without Read.
        const std::lock_guard hold(m_names->mutex);
        if (OMUDClass* const known = m_names->FindByAnyName(name, context)) {  // another thread has made it meanwhile
            made->Assign(known);
            return kErrNone;
        }
        // The count is compared before it is raised: with a limit of 3, the fourth placeholder is
        // the first to cause a sweep.
        if (m_placeholders++ >= m_mostPlaceholders) DropPlaceholdersLocked();
        OMUDClassRef udClass(
            new OMUDClass(OMUDClass::kPlaceholder, LinkIdentity::Intern(name, context, nullptr), nullptr));
        // Unlike a regular class, a placeholder can be initialised under the lock, since it has no
        // source to ask and only the root as its parent.
        if (const MgErr err = udClass->Init()) return err;
        if (const MgErr err = Enter(*udClass)) return err;
        *made = std::move(udClass);
        return kErrNone;
    });
}

// Finding them.

MgErr OMUDClassMgr::FindUDClassByName(const QualifiedName& name, uint64_t context, IUDClassMgr::Find how,
                                      OMUDClassRef* found) {
    *found = {};
    // The root is found by its name in any context, and any name in this special context gives the
    // root.
    if (context == kAnyContext || IsRootName(name)) {
        *found = m_root;
        return kErrNone;
    }
    // The reference is taken inside the look, while no writer can remove the class. A placeholder
    // counts as found only for kLoad; other callers get kErrNotFound, as if it didn't exist.
    m_names->Read([&] {
        OMUDClass* const one = m_names->FindByAnyName(name, context);
        if (one && (how == kLoad || !one->IsPlaceholder())) found->Assign(one);
    });
    if (*found) return kErrNone;
    // The lookup and the creation are separate steps, so MakePlaceholder searches again under the
    // mutex. An empty name gets no placeholder.
    return how == kLoad && name.Size() ? MakePlaceholder(name, context, found) : MgErr{kErrNotFound};
}

MgErr OMUDClassMgr::FindClass(const QualifiedName& name, uint64_t context, IUDClassMgr::Find how, UDClassPtr* found) {
    OMUDClassRef udClass;
    const MgErr err = FindUDClassByName(name, context, how, &udClass);
    found->Assign(udClass.Get());
    return err;
}

// Former names count too, so an id made before a rename still leads to the class. The pointer
// comes without a reference and is good only while something else holds the class.
OMClass* OMUDClassMgr::FindClassById(const TDOMIdImpPtr& id) const {
    const TDUDClassInstOMIdRef wanted(id);
    if (!wanted) return nullptr;
    if (wanted->GetContext() == kAnyContext || IsRootName(wanted->ClassName())) return m_root.Get();
    OMClass* found = nullptr;
    m_names->Read([&] { found = m_names->FindByAnyName(wanted->ClassName(), wanted->GetContext()); });
    return found;
}

// A class counts as its own ancestor here, unlike in IsDescendantOf. An id that leads to no class
// gives false.
bool OMUDClassMgr::IsAncestor(const TDOMIdImpPtr& id, const TDOMIdImpPtr& descendant) {
    const auto *a = static_cast<const OMUDClass*>(FindClassById(id)),
               *b = static_cast<const OMUDClass*>(FindClassById(descendant));
    return a && b && (a == b || b->IsDescendantOf(*a));
}

// Values.

int64_t OMUDClassMgr::ReleaseInst(UDClassInst* inst, bool) {
    // The address is that of the parameter, so the caller's own pointer isn't changed.
    return ReleaseUDClassInst(&inst);
}
MgErr OMUDClassMgr::CopyInst(const void* source, void* destination, uint32_t options, uint64_t context) {
    // Source and destination are places that hold a pointer to a value, not the values themselves.
    return CopyUDClassInstToContext(*static_cast<UDClassInst* const*>(source), static_cast<UDClassInst**>(destination),
                                    context, options);
}
MgErr OMUDClassMgr::ConvertInst(const UDClassInst* inst, IUDClass& to, void* destination) {
    return CopyUDClassInstToClass(inst, static_cast<OMUDClass&>(to), static_cast<UDClassInst**>(destination), 0);
}
size_t OMUDClassMgr::FlatInstSize(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) {
    return FlatUDClassSize(writer, inst, type);
}
MgErr OMUDClassMgr::WriteInst(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) {
    return FlattenUDClassData(writer, inst, type);
}
MgErr OMUDClassMgr::ReadInsts(QXDataReader& reader, IUDClass& udClass, uint16_t flags, void* data, size_t count) {
    // The lowest bit of the flags is passed on inverted.
    return UnflattenUDClassData(reader, static_cast<OMUDClass&>(udClass), static_cast<UDClassInst**>(data), count,
                                !(flags & 1));
}

// Goes from the declared class down towards the value's own class as long as the class reached
// lets its name be shown. With B below A, C below B and D below C, a D declared as A gives D, C, B
// in the list. If A and B allow it and C doesn't, the answer is C. The declared class is the
// answer when the value is of just that class.
const IUDClass& OMUDClassMgr::ClassToShow(const UDClassInst& inst, const IUDClass& declared) {
    const auto* shown = static_cast<const OMUDClass*>(&declared);
    std::vector<const OMUDClass*> below;  // from the value's own class upwards
    for (const OMUDClass* at = &ClassOf(inst); at && at->IsDescendantOf(*shown); at = at->GetParentClass())
        below.push_back(at);
    for (; !below.empty() && shown->IsNameShownInProbes(); below.pop_back()) shown = below.back();
    return *shown;
}

// Start and end.

namespace {

class UDClass_Service final : public RefcountedServiceObject_T<UDClass_Service> {
    const char* GetName() const override { return "UDClass"; }
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetObjMgrService()); }
    MgErr Initialize() override {
        // The jar is created only when the manager has been added; otherwise the first error is
        // returned.
        const MgErr err = AddClassMgr(std::make_unique<OMUDClassMgr>());
        return err ? err : TryMgErr(CreateSafeClassJar);
    }
    // Only the jar is disposed of here, as the manager was handed over to AddClassMgr.
    MgErr Uninitialize() override {
        DisposeSafeClassJar();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetUDClassService() {
    return UDClass_Service::Instance();
}

// The object of a class that programs define. A value of the class points to it. The class manager has it by its name,
// the library that defines the class holds it, and so do the classes below it.
//
// The data of a value are those of each class above it, the root-most first, and then its own: so code for an ancestor
// works on them as they are. The default of a class is one instance, which all values share until they are written to.
//
//     A {a}     B: A {}     C: B {c}         value of C: | a | c |      level of C: 1, of B: none (-1)
//
// Classes are made, linked and removed on the UI thread; values live on any thread.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "UDClass/ClassSource.h"
#include "UDClass/DispatchTable.h"
#include "mgcore/UseMarks.h"
#include "objmgr/OMClass.h"
#include "tdcore/IUDClass.h"
#include "tdcore/QualifiedName.h"

class MutationHistory;

class OMUDClass final : public OMClass, public IUDClass {
public:
    ~OMUDClass() override;
    void AddRef() const override { OMClass::AddRef(); }
    void ReleaseRef() const override { OMClass::ReleaseRef(); }
    const QualifiedName& Name() const override { return Identity().GetQualifiedName(); }
    const TDImpPtr& InstanceTD() const override { return Present().instanceTD; }
    bool IsValid() const override;  // while the classes are in memory whose values its data hold
    bool IsPlaceholder() const override { return m_kind == kPlaceholder; }
    bool IsAncestorOf(const IUDClass& other) const override {
        return static_cast<const OMUDClass&>(other).IsDescendantOf(*this);
    }
    uint32_t WireColor() const override;
    ClassWirePens GetWirePens() const;
    UDClassInst* DefaultInst() override { return m_default; }
    void CountDefaultInst() override { CountInst(); }
    bool IsNameShownInProbes() const override;

    const LinkIdentity& Identity() const { return Present().identity; }
    const LinkIdentity& FirstIdentity() const { return m_identity; }  // as its file has it
    uint64_t Context() const { return m_identity.GetContext(); }
    const TDOMIdImpPtr& Id() const override { return Present().id; }
    const OMNames& Names() const override { return Present().names; }
    bool MatchesId(const TDOMIdImpPtr& id) const override;

    // The hierarchy.
    bool IsRoot() const { return m_kind == kRoot; }  // "Qarnix Object", which all others descend from
    bool IsInterface() const { return m_isInterface; }
    OMUDClass* GetParentClass() const { return m_parentClass; }  // the one whose data it takes on; null for the root
    bool IsDescendantOf(const OMUDClass& other) const;           // not of itself
    // Nearest to a; null when a placeholder is among them.
    static const OMUDClass* FindCommonAncestor(const OMUDClass& a, const OMUDClass& b);
    const std::vector<TDCountedRef<OMUDClass>>& GetParentRefs() const { return m_parentRefs; }  // as its file has them
    void VisitFamily(const std::function<void(OMUDClass&)>& visit);  // itself and all below it, ancestors first
    uint32_t CountLevels() const;                                    // it and the classes above it, without the root

    // Its data.
    const TDImpPtr& DataTD() const { return m_dataTD; }    // a cluster with a level for each class that has data
    const TDImpPtr& LevelTD() const { return m_levelTD; }  // what it adds; an empty cluster for nothing
    int32_t LevelIndex() const { return m_levelIndex; }    // in DataTD; -1 for nothing
    int32_t LevelOffset() const { return m_levelOffset; }
    static uint32_t
    LevelOffsetOffset();  // of the number above, from the address of the IUDClass: compiled code reads it
    bool IsLevelValid() const { return m_isLevelPlain || m_levelTD.IsValid(); }  // classes in it may come and go
    const std::string& PackedName() const { return Names().dataName; }           // as in saved data
    const std::string& FlatHead() const { return Present().flatHead; }           // see FlatClassData.h
    bool HoldsInsts() const { return m_holdsInsts; }                             // values of classes, maybe in variants
    const ClassVersion& Version() const { return m_version; }
    // Of its data in earlier versions; null for none, and while this thread is reading it.
    std::shared_ptr<const MutationHistory> GetHistory() const;

    // Values in its default, of a class that is another one now.
    MgErr TakeUpFormer(const OMUDClass& former);

    // Values that are its instances, each with its own or with the default.
    int32_t CountInsts() const { return m_insts.load(std::memory_order_acquire) >> 1; }
    void CountInst() { m_insts.fetch_add(kOneInst, std::memory_order_relaxed); }
    void InstWent();
    // Whether there are any. When the last one goes, the manager closes what is not needed any more.
    bool IsKeptByInsts();

    // Where it comes from; null for the root, for placeholders, and when the library has gone.
    ClassSource* GetSource() const { return m_source; }  // for the UI thread
    MgErr CheckInstantiable() const;

    // Of an interface its number, which calls through it name. 0 for classes.
    uint32_t DispatchId() const { return m_dispatchId; }
    // The table of its methods, which stays as long as the answer lives; null when memory runs out. One at a time.
    UseMark<const DispatchTable> Dispatch() const {
        return UseMark<const DispatchTable>([this] { return m_dispatch.load(std::memory_order_acquire); });
    }
    void RebuildDispatch();  // and those of its descendants: a method has come or gone

private:
    friend class OMUDClassMgr;
    enum Kind : uint8_t { kRoot, kRegular, kPlaceholder };
    OMUDClass(Kind kind, const LinkIdentity& identity, ClassSource* source);
    MgErr Init();  // what does not need its parents to know of it; throws when memory runs out
    MgErr TakeParents();
    MgErr MakeDataTypes();
    MgErr MakeDefault();
    // What it is called. Types in memory may have a former name, and threads may just be reading it: so those stay.
    struct Called {
        LinkIdentity identity;
        TDImpPtr instanceTD = {};
        TDOMIdImpPtr id = {};
        OMNames names = {};
        std::string flatHead = {};
    };
    const Called& Present() const { return *m_present.load(std::memory_order_acquire); }
    MgErr Fill(Called* called) const;  // from its identity
    void Take(std::unique_ptr<Called> called);
    bool WasCalled(const QualifiedName& name) const;
    void Detach();  // from its library; its values stay good
    void ClearDefault();
    void DropFormerDefaults();
    void PublishDispatch();

    const LinkIdentity m_identity;  // the first one
    const Kind m_kind;
    bool m_isInterface = false, m_isLevelPlain = false, m_holdsInsts = false;
    ClassSource* m_source;
    mutable std::mutex m_sourceMutex;              // the source stays as long as another thread asks it something
    std::vector<std::unique_ptr<Called>> m_names;  // guarded as the manager's table is
    std::atomic<const Called*> m_present;
    TDImpPtr m_levelTD, m_dataTD;
    int32_t m_levelIndex = -1, m_levelOffset = 0;
    // Twice their number; and 1 while somebody waits for the last one to go. Then the class may go at once, too.
    static constexpr int64_t kOneInst = 2;
    std::atomic<int64_t> m_insts{0};
    UDClassInst* m_default = nullptr;
    std::vector<UDClassInst*> m_formerDefaults;  // other threads may have looked at them
    OMUDClass* m_parentClass = nullptr;          // m_parents hold it
    std::vector<TDCountedRef<OMUDClass>> m_parentRefs;
    std::vector<const OMUDClass*> m_ancestors;  // all of them, by their addresses
    std::vector<OMUDClass*> m_children;         // none of the root
    static std::mutex s_family;  // guards those lists: the last reference to a class may go on any thread
    ClassVersion m_version;
    std::string m_genealogy;
    mutable std::mutex m_historyMutex;  // guards the next one; histories are read without it
    mutable std::shared_ptr<const MutationHistory> m_history;
    uint32_t m_dispatchId = 0;
    std::atomic<const DispatchTable*> m_dispatch;  // owned
};
using OMUDClassRef = TDCountedRef<OMUDClass>;

inline OMUDClass& ClassOf(const UDClassInst& inst) {
    return static_cast<OMUDClass&>(*inst.udClass);
}

// "Shapes:Circle" for Shapes.qxlib:Circle.qxclass.
std::string ClassShortName(const QualifiedName& name);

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
    bool IsValid() const override;  // false when a class whose values its data contain has gone from memory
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
    const LinkIdentity& FirstIdentity() const { return m_identity; }  // the identity in the class's file
    uint64_t Context() const { return m_identity.GetContext(); }
    const TDOMIdImpPtr& Id() const override { return Present().id; }
    const OMNames& Names() const override { return Present().names; }
    bool MatchesId(const TDOMIdImpPtr& id) const override;

    // The hierarchy.
    bool IsRoot() const { return m_kind == kRoot; }  // "Qarnix Object", from which all others descend
    bool IsInterface() const { return m_isInterface; }
    // The parent whose data the class inherits; null for the root.
    OMUDClass* GetParentClass() const { return m_parentClass; }
    bool IsDescendantOf(const OMUDClass& other) const;           // false for the class itself
    // The common ancestor nearest to a; null when a placeholder is among the classes.
    static const OMUDClass* FindCommonAncestor(const OMUDClass& a, const OMUDClass& b);
    // In the order of the file.
    const std::vector<TDCountedRef<OMUDClass>>& GetParentRefs() const { return m_parentRefs; }
    // Visits the class and all classes below it, ancestors first.
    void VisitFamily(const std::function<void(OMUDClass&)>& visit);
    uint32_t CountLevels() const;                                    // the class and its ancestors, without the root

    // Its data.
    // The type of its values' data: a cluster with a level for each class that has data.
    const TDImpPtr& DataTD() const { return m_dataTD; }
    const TDImpPtr& LevelTD() const { return m_levelTD; }  // the data that this class adds; an empty cluster for none
    int32_t LevelIndex() const { return m_levelIndex; }    // the place of LevelTD in DataTD; -1 for none
    int32_t LevelOffset() const { return m_levelOffset; }
    static uint32_t
    LevelOffsetOffset();  // the offset of m_levelOffset in the IUDClass: compiled code reads that field
    bool IsLevelValid() const { return m_isLevelPlain || m_levelTD.IsValid(); }  // classes in the data may come and go
    const std::string& PackedName() const { return Names().dataName; }           // the name in saved data
    const std::string& FlatHead() const { return Present().flatHead; }           // see FlatClassData.h
    // The data contain values of classes, perhaps in variants.
    bool HoldsInsts() const { return m_holdsInsts; }
    const ClassVersion& Version() const { return m_version; }
    // The history of its data; null for none, and while this thread is reading the history.
    std::shared_ptr<const MutationHistory> GetHistory() const;

    // Replaces values in the default whose class has been replaced.
    MgErr TakeUpFormer(const OMUDClass& former);

    // The number of the class's values, those that use the default included.
    int32_t CountInsts() const { return m_insts.load(std::memory_order_acquire) >> 1; }
    void CountInst() { m_insts.fetch_add(kOneInst, std::memory_order_relaxed); }
    void InstWent();
    // Whether there are values. After the last one has gone, the manager closes what is no longer needed.
    bool IsKeptByInsts();

    // The library that defines the class; null for the root, for placeholders, and when the library has gone.
    ClassSource* GetSource() const { return m_source; }  // for the UI thread
    MgErr CheckInstantiable() const;

    // The number by which calls name an interface; 0 for classes.
    uint32_t DispatchId() const { return m_dispatchId; }
    // The present table of methods, which stays valid as long as the answer exists; null when memory runs out. Hold one
    // at a time.
    UseMark<const DispatchTable> Dispatch() const {
        return UseMark<const DispatchTable>([this] { return m_dispatch.load(std::memory_order_acquire); });
    }
    void RebuildDispatch();  // call it when a method has come or gone; includes the descendants

private:
    friend class OMUDClassMgr;
    enum Kind : uint8_t { kRoot, kRegular, kPlaceholder };
    OMUDClass(Kind kind, const LinkIdentity& identity, ClassSource* source);
    MgErr Init();  // does the part for which the parents needn't know the class; throws when memory runs out
    MgErr TakeParents();
    MgErr MakeDataTypes();
    MgErr MakeDefault();
    // The class's names. Old ones are kept, since types in memory may have them, and other threads may be reading them.
    struct Called {
        LinkIdentity identity;
        TDImpPtr instanceTD = {};
        TDOMIdImpPtr id = {};
        OMNames names = {};
        std::string flatHead = {};
    };
    const Called& Present() const { return *m_present.load(std::memory_order_acquire); }
    MgErr Fill(Called* called) const;  // takes the names from its identity
    void Take(std::unique_ptr<Called> called);
    bool WasCalled(const QualifiedName& name) const;
    void Detach();  // call it when the library goes; values stay valid
    void ClearDefault();
    void DropFormerDefaults();
    void PublishDispatch();

    const LinkIdentity m_identity;  // the identity in the file
    const Kind m_kind;
    bool m_isInterface = false, m_isLevelPlain = false, m_holdsInsts = false;
    ClassSource* m_source;
    mutable std::mutex m_sourceMutex;              // held while another thread asks the source something
    std::vector<std::unique_ptr<Called>> m_names;  // guarded like the manager's table
    std::atomic<const Called*> m_present;
    TDImpPtr m_levelTD, m_dataTD;
    int32_t m_levelIndex = -1, m_levelOffset = 0;
    // Counts the values in twos. The lowest bit is set while somebody waits for the last value to go; then the class
    // may go at once, too.
    static constexpr int64_t kOneInst = 2;
    std::atomic<int64_t> m_insts{0};
    UDClassInst* m_default = nullptr;
    std::vector<UDClassInst*> m_formerDefaults;  // kept, since other threads may be reading them
    OMUDClass* m_parentClass = nullptr;          // kept alive by m_parents
    std::vector<TDCountedRef<OMUDClass>> m_parentRefs;
    std::vector<const OMUDClass*> m_ancestors;  // all of them, ordered by address
    std::vector<OMUDClass*> m_children;         // not maintained for the root
    static std::mutex s_family;  // guards these lists: the last reference to a class may be released on any thread
    ClassVersion m_version;
    std::string m_genealogy;
    mutable std::mutex m_historyMutex;  // guards m_history; the history itself is read without it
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

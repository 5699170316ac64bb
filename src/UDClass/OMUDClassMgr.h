// All classes that programs define, in every application context, and the one that all descend from. It finds a class
// by its name, on any thread and without waiting. Files are not its business: a class comes with its library, or as a
// placeholder, which stands for a class that somebody has data of. When the library comes later, the class takes the
// placeholder's place, and values that are there already stay with the placeholder.
#pragma once
#include "UDClass/OMUDClass.h"

class IServiceObject;
IServiceObject* GetUDClassService();  // types reach their classes from then on

class OMUDClassMgr final : public OMClassMgr, public IUDClassMgr {
public:
    static OMUDClassMgr* Get();  // null when the service does not run

    OMUDClass& Root() const { return *m_root; }  // "Qarnix Object"

    // Of a class whose parents have theirs; on the UI thread. 42: there is another class of the name.
    MgErr RegisterUDClass(ClassSource& source, OMUDClassRef* made);
    // The same, for classes that have changed, in two steps: they are made, maybe in the place of former ones, and then
    // found instead of those. Their values follow with ReplaceAllClassData.
    struct Change {
        OMUDClassRef former, now;
    };
    MgErr MakeUDClass(ClassSource& source, const OMUDClass* former, OMUDClassRef* made);
    MgErr ReplaceUDClasses(const std::vector<Change>& changes);  // ancestors first; all of them, or none
    // Its library has another name. Whoever knows the class by a former one still finds it, unless another one has
    // that.
    MgErr RenameUDClass(OMUDClass& udClass, const LinkIdentity& identity);
    // Its library goes. The class is there as long as it has values, but nobody finds it.
    void RemoveUDClass(OMUDClassRef udClass);
    static void CollectUnusedLater();  // those that have been removed, when their values have gone

    struct Replaced {
        OMUDClassRef former;  // a placeholder, or a class that has changed; it has values, or is about to have some
        uint64_t context;     // in which the class has come
    };
    std::vector<Replaced> TakeReplaced();        // since the last time
    void KeepForRuns(const Replaced& replaced);  // programs that run may have values of it
    void ReplaceKeptByRuns();                    // these come with the next ones

    // Context 0: any. Placeholders are found, and made, only by kLoad.
    MgErr FindUDClassByName(const QualifiedName& name, uint64_t context, IUDClassMgr::Find how, OMUDClassRef* found);

    // IUDClassMgr
    using OMClassMgr::FindClass;
    MgErr FindClass(const QualifiedName& name, uint64_t context, IUDClassMgr::Find how, UDClassPtr* found) override;
    int64_t ReleaseInst(UDClassInst* inst, bool notify) override;
    MgErr CopyInst(const void* source, void* destination, uint32_t options, uint64_t context) override;
    MgErr ConvertInst(const UDClassInst* inst, IUDClass& to, void* destination) override;
    size_t FlatInstSize(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) override;
    MgErr WriteInst(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) override;
    MgErr ReadInsts(QXDataReader& reader, IUDClass& udClass, uint16_t flags, void* data, size_t count) override;
    const IUDClass& ClassToShow(const UDClassInst& inst, const IUDClass& declared) override;

    // OMClassMgr
    MgErr Initialise() override;
    bool AcceptsKind(uint16_t kind) const override;
    OMClass* FindClassById(const TDOMIdImpPtr& id) const override;
    MgErr RegisterClass(const TDOMIdImpPtr&, const OMNames&) override { return kErrNotSupported; }
    bool IsAncestor(const TDOMIdImpPtr& id, const TDOMIdImpPtr& descendant) override;

    OMUDClassMgr();
    ~OMUDClassMgr() override;

private:
    class Names;
    MgErr Enter(OMUDClass& udClass);  // it is whole: others may find it
    void LeaveLocked(OMUDClass& udClass);
    MgErr MakePlaceholder(const QualifiedName& name, uint64_t context, OMUDClassRef* made);
    MgErr ReplacePlaceholdersLocked(const LinkIdentity& identity,
                                    const OMUDClass* but);  // 42: of a class that is there
    void ReplacePlaceholderLocked(OMUDClass& placeholder, uint64_t context);
    void DropPlaceholdersLocked();  // those without values
    void CollectUnused();

    const std::unique_ptr<Names> m_names;
    OMUDClassRef m_root;
    std::vector<OMUDClassRef> m_removed;  // with values, or still held by somebody; guarded by the mutex of m_names
    std::vector<Replaced> m_replaced, m_keptByRuns;  // guarded like those
    static constexpr size_t kMostPlaceholders = 256;
    size_t m_placeholders = 0, m_mostPlaceholders = kMostPlaceholders;  // made since the last look at them
    uint32_t m_lastDispatchId = 0;
};

// Knows all classes that programs define, in every application context, and the class from which they all descend. It
// finds a class by its name, on any thread and without waiting. It doesn't read files: a class is added by its library,
// or as a placeholder for a class of which there are data. When the library is loaded later, its class takes the
// placeholder's place; existing values stay with the placeholder until they are replaced.
#pragma once
#include "UDClass/OMUDClass.h"

class IServiceObject;
IServiceObject* GetUDClassService();  // while it runs, types find their classes

class OMUDClassMgr final : public OMClassMgr, public IUDClassMgr {
public:
    static OMUDClassMgr* Get();  // null while the service doesn't run

    OMUDClass& Root() const { return *m_root; }  // "Qarnix Object"

    // Adds the class of a source, whose parents must have their class objects. On the UI thread. kErrGeneric: another
    // class has the name.
    MgErr RegisterUDClass(ClassSource& source, OMUDClassRef* made);
    // The same for changed classes, which may replace former ones: all are made first, and then they are found under
    // their names. ReplaceAllClassData converts the existing values.
    struct Change {
        OMUDClassRef former, now;
    };
    MgErr MakeUDClass(ClassSource& source, const OMUDClass* former, OMUDClassRef* made);
    MgErr ReplaceUDClasses(const std::vector<Change>& changes);  // ancestors first; either all are replaced, or none
    // Call it when the library has been renamed. Former names still lead to the class, unless another class has them.
    MgErr RenameUDClass(OMUDClass& udClass, const LinkIdentity& identity);
    // Call it when the library goes. The class exists as long as it has values, but can't be found any more.
    void RemoveUDClass(OMUDClassRef udClass);
    static void CollectUnusedLater();  // frees removed classes whose values have gone

    struct Replaced {
        OMUDClassRef former;  // a placeholder, or a class that has changed; it has values, or may get some
        uint64_t context;     // the context of the new class
    };
    std::vector<Replaced> TakeReplaced();        // since the last call
    void KeepForRuns(const Replaced& replaced);  // for values of programs that still run
    void ReplaceKeptByRuns();                    // returns those to the list of TakeReplaced

    // Context 0: any. Only kLoad finds and makes placeholders.
    MgErr FindUDClassByName(const QualifiedName& name, uint64_t context, IUDClassMgr::Find how, OMUDClassRef* found);

    // Functions of IUDClassMgr.
    using OMClassMgr::FindClass;
    MgErr FindClass(const QualifiedName& name, uint64_t context, IUDClassMgr::Find how, UDClassPtr* found) override;
    int64_t ReleaseInst(UDClassInst* inst, bool notify) override;
    MgErr CopyInst(const void* source, void* destination, uint32_t options, uint64_t context) override;
    MgErr ConvertInst(const UDClassInst* inst, IUDClass& to, void* destination) override;
    size_t FlatInstSize(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) override;
    MgErr WriteInst(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) override;
    MgErr ReadInsts(QXDataReader& reader, IUDClass& udClass, uint16_t flags, void* data, size_t count) override;
    const IUDClass& ClassToShow(const UDClassInst& inst, const IUDClass& declared) override;

    // Functions of OMClassMgr.
    MgErr Initialise() override;
    bool AcceptsKind(uint16_t kind) const override;
    OMClass* FindClassById(const TDOMIdImpPtr& id) const override;
    MgErr RegisterClass(const TDOMIdImpPtr&, const OMNames&) override { return kErrNotSupported; }
    bool IsAncestor(const TDOMIdImpPtr& id, const TDOMIdImpPtr& descendant) override;

    OMUDClassMgr();
    ~OMUDClassMgr() override;

private:
    class Names;
    MgErr Enter(OMUDClass& udClass);  // makes a complete class visible to others
    void LeaveLocked(OMUDClass& udClass);
    MgErr MakePlaceholder(const QualifiedName& name, uint64_t context, OMUDClassRef* made);
    MgErr ReplacePlaceholdersLocked(const LinkIdentity& identity,
                                    const OMUDClass* but);  // kErrGeneric when a class exists that isn't but
    void ReplacePlaceholderLocked(OMUDClass& placeholder, uint64_t context);
    void DropPlaceholdersLocked();  // drops placeholders without values
    void CollectUnused();

    const std::unique_ptr<Names> m_names;
    OMUDClassRef m_root;
    std::vector<OMUDClassRef> m_removed;  // with values, or held by somebody; guarded by the mutex of m_names
    std::vector<Replaced> m_replaced, m_keptByRuns;  // guarded by that mutex, too
    static constexpr size_t kMostPlaceholders = 256;
    size_t m_placeholders = 0, m_mostPlaceholders = kMostPlaceholders;  // counted since the last clean-up
    uint32_t m_lastDispatchId = 0;
};

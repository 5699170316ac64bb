// The library of a class that programs define: what its file says, who its parents and its members are, and its class
// object. That comes into being as soon as the parents have theirs and the control with the private data is there; the
// methods come when all classes of the load are there, since they use those. For the UI thread.
//
//     Dog.qxclass -> Animal.qxclass (HEIR)     -> Dog.ctl in the same file (C2Pr)     -> Speak.vi (C2VI)
#pragma once
#include <unordered_map>

#include "UDClass/OMUDClass.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/QXLibrary.h"

class UDClassAPILinkObj;

constexpr uint32_t kClassLink = FourCC("CLIB"), kClassToParent = FourCC("HEIR"), kClassToMember = FourCC("C2vi"),
                   kClassToMemberVI = FourCC("C2VI"), kClassToPrivateData = FourCC("C2Pr");

enum class AccessorKind { kNone, kRead, kWrite };

class UDClassLibrary final : public QXLibrary, public ClassSource {
public:
    UDClassLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool isInterface);

    uint32_t GetType() const override { return kClassLink; }
    bool IsKindOf(uint32_t type) const override { return type == kClassLink || QXLibrary::IsKindOf(type); }

    // The hierarchy, as far as it is in memory. References to parents never make a circle.
    std::vector<LinkRef*> GetInheritanceRefs() const;  // in the order of the file
    std::vector<UDClassLibrary*> GetParents() const;
    std::vector<UDClassLibrary*> GetChildren() const;
    // Null for "Qarnix Object" and while the parent is missing; never an interface.
    UDClassLibrary* GetParentClassLibrary() const;
    bool IsSelfOrDescendantOf(const UDClassLibrary& other) const;
    OMUDClass* GetClassObject() const { return m_object.Get(); }  // null until it has been made

    // Members.
    LibraryToItemRef* FindMemberVILinkRef(const std::string& name) const;
    // The class's own member, or the one of the nearest ancestor.
    LibraryToItemRef* FindInheritedMemberVILinkRef(const std::string& name) const;
    static bool IsStatic(
        const LibraryItem& item);  // static members aren't inherited: each class may have its own of that name
    static bool IsMustOverride(const LibraryItem& item);
    static AccessorKind GetAccessorKind(const LibraryItem& item);  // recognises a property's method by its terminals
    static TDImpPtr GetMethodPane(const LibraryItem& item);        // null when the terminals aren't known
    static TDImpPtr GetSavedPane(const LibraryItem& item);         // the terminals that the class's file records
    // The first declarations of a method above the class: one for each line of ancestors.
    std::vector<const LibraryToItemRef*> FindRootMemberVILinkRefs(const std::string& name) const;
    VirtualInstrument* GetPrivateDataControl() const;
    // Whether its data contain a value of the class, at any depth.
    bool HoldsItself();
    std::vector<const LibraryToItemRef*> GetMissingOverrides() const;  // methods that the parents demand

    // The link objects of its methods, and of the class as a type. They belong to the class.
    const std::vector<UDClassAPILinkObj*>& GetInterfaces() const { return m_interfaces; }

    // Makes the class object when everything that it needs is in memory, and then those of the classes below.
    void MakeClassObject();

    // Gives the class another parent, or "Qarnix Object". Its values, and those of the classes below it, keep the data
    // that remain. kErrNotWhileRunning: a running program uses them; kErrBadArg: the parent is an interface, descends
    // from this class, or is of another context.
    MgErr SetParentClassObject(OMUDClass& parent);
    void ParentHasCome();

    // While the class is in memory only for its values it lacks its methods, and the library around it.
    bool HasOnlyValues() const { return m_isKeptForValues; }
    bool HasLostFiles() const;  // the files of its methods, or of those above it, have gone since
    void LoadMethodsAgain();

    // Functions of QXLibrary.
    MgErr TakeProperty(const std::string& name, const CProjectDataProperty& value, bool* isKnown) override;
    MgErr AddParent(const LinkIdentity& parent) override;
    LibraryToItemRef* NewMemberRef(const LinkIdentity& identity, LibraryItem& item) override;
    void FinishLoading(LoadState& load) override;
    MgErr NameChanged() override;
    void MemberChanged(const LibraryToItemRef& member) override;
    void MemberAdded(LibraryItem& item) override;
    void ScopeChanged(const LibraryItem& item) override;
    ItemScope GetScopeOfMember(const LibraryItem& item) const override;
    MgErr FindMemberError(const VirtualInstrument& vi) const override;
    bool IsKeptForValues() const;
    bool PassesDemandsOn() const { return m_passesDemandsOn; }  // its children must have what its parents demand

    // Functions of ClassSource.
    const LinkIdentity& GetClassIdentity() const override { return GetIdentity(); }
    std::string GetClassDisplayName() const override { return displayName; }
    bool IsInterface() const override { return m_isInterface; }
    ClassVersion GetClassVersion() const override { return {version[0], version[1], version[2], version[3]}; }
    MgErr GetParentClasses(std::vector<OMUDClass*>* parents) const override;
    MgErr GetPrivateDataType(TDImpPtr* type) override;
    MgErr GetPrivateDataDefaults(const TDImpPtr& type, void* level) override;
    std::string GetGenealogy() const override { return m_genealogy; }
    std::vector<ClassMethod> GetMethods() const override;
    std::vector<UDClassMemberVI> GetMembers() const override;
    bool IsNameShownInProbes() const override { return m_isNameShown; }
    ClassWirePens GetWirePens() const override { return m_pens; }
    MgErr CheckInstantiable() const override;

    ClassVersion lowestCompatibleVersion{1, 0, 0, 0};            // users of later versions needn't be compiled again
    bool isLimitedToSelf = false, isLimitedForChildren = false;  // limits references: to its data, to members

private:
    friend class UDClassAPILinkObj;
    friend class PrivateDataRef;
    ~UDClassLibrary() override;
    bool FindOwnErrors() override;
    bool MayUseProtected(const LinkObj* accessor) const override;
    MgErr TakeSavedTypes(const std::string& bytes);
    void StartHistoryAnew();
    LinkRef* FindParentClassRef() const;  // null for none
    bool IsUsedByRuns() const;
    MgErr RenewClassObjects();
    bool IsNamedBy(const TDImpPtr& type) const;
    bool HasDataDefinition() const { return GetPrivateDataControl() || m_savedType; }
    LinkObj* LoadPrivateData(const LinkIdentity& identity, MgErr* err);
    // The class, and everything that next reaches from it, each once: interfaces may be reached in very many ways.
    std::vector<const UDClassLibrary*> ListRelated(std::vector<UDClassLibrary*> (UDClassLibrary::*next)() const) const;
    using Inherited = std::unordered_map<const UDClassLibrary*, LibraryToItemRef*>;
    LibraryToItemRef* FindInherited(const std::string& name, Inherited* known) const;
    using Demands = std::unordered_map<const UDClassLibrary*, std::vector<const LibraryToItemRef*>>;
    const std::vector<const LibraryToItemRef*>& FindMissingOverrides(Demands* known) const;
    template <class Visit>
    void ForEachMember(Visit visit) const;  // visits the member VIs in the order of the file

    const bool m_isInterface;
    bool m_isNameShown = true, m_passesDemandsOn;
    mutable bool m_isKeptForValues = false;
    ClassWirePens m_pens;
    std::string m_genealogy;
    std::string m_privateData;    // the file of the control with the private data
    TDImpPtr m_savedType;         // for built applications, which lack the control
    std::string m_savedDefaults;  // the defaults of m_savedType; empty: those of the type
    OMUDClassRef m_object;
    std::vector<UDClassAPILinkObj*> m_interfaces;
};

UDClassLibrary* AsClassLibrary(LinkObj* object);  // null for any other link object
UDClassLibrary* GetOwningClass(const VirtualInstrument& vi);
bool IsClassFileName(const std::string& name);

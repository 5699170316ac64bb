// Libraries that make controls out of VIs. Each VI has a role: an ability, a method that programs call, or the access
// to a property. A VI whose panel has such controls refers to the library, which keeps its own VIs in memory. For the
// UI thread.
#pragma once
#include "abilities/Ability.h"
#include "libraries/QXLibrary.h"

class OMClass;

constexpr uint32_t kGInterfaceLink = FourCC("GINT"), kXInterfaceLink = FourCC("XINT"), kXCtlLink = FourCC("QXXC");
// The kinds of references: from a library to its VIs, from a VI to the library, and from a panel to the library that
// makes one of its objects, or that it only names.
constexpr uint32_t kInterfaceToVI = FourCC("GIVI"), kInterfaceToAbility = FourCC("GIAY"),
                   kInterfaceToProperty = FourCC("XIPY"), kInterfaceToMethod = FourCC("XIMD"),
                   kVIToInterface = FourCC("VIGI"), kVIToXCtl = FourCC("VIXC"), kPanelToInterface = FourCC("HPGI"),
                   kPanelToXCtl = FourCC("HXCI"), kXCtlToInterface = FourCC("XCXI");

class XCtlInterfaceLinkObj final : public QXLibrary {
public:
    using QXLibrary::QXLibrary;
    uint32_t GetType() const override { return kXCtlLink; }
    bool IsKindOf(uint32_t type) const override;

    const LibraryItem* FindAbilityItem(int32_t ability) const;  // null for none
    VirtualInstrument* GetAbilityVI(int32_t ability) const;     // these two: null when the VI isn't in memory
    VirtualInstrument* GetComponent(const std::string& name) const;
    // Of a type definition; kErrBadArg when it is unknown.
    MgErr GetAbilityVIType(int32_t ability, TDImpPtr* type) const;

    // The properties and methods of its controls are numbered, each in the order of the library.
    struct Property {
        std::string name, longName, identifier, description, helpTag;
        PathRef path;  // of the property's folder, if that exists on disk
        VirtualInstrument *reads = nullptr, *writes = nullptr;
        TDImpPtr type;
        bool isAsynchronous = false;  // the writer doesn't wait until the new value shows
    };
    bool GetProperty(uint32_t number, Property* out) const;  // false: the property doesn't exist, or can't be used
    VirtualInstrument* GetMethodVI(uint32_t number) const;

    // The whole class, as editors offer it.
    struct Parameter {
        std::string name, label;  // name: for programs; label: on the panel
        TDImpPtr type;
        int16_t input = -1, output = -1;  // the terminals; -1 for none
    };
    struct Method {
        std::string name, returnName;
        VirtualInstrument* vi = nullptr;
        TDImpPtr returnType;  // void when nothing is returned
        int32_t returnTerminal = -1;
        std::vector<Parameter> parameters;
        uint32_t optionalCount = 0;  // the last so many parameters are optional
    };
    struct ClassInfo {
        std::string displayName, fileName;
        std::vector<Property> properties;
        std::vector<Method> methods;
        std::vector<std::string> otherMembers;  // the names of further members
    };
    MgErr BuildClassInfo(ClassInfo* out) const;  // answers the first error: a VI is missing, or can't be used

    // Whether the library has all that makes a control. errors: the faults of its VIs are looked for, too.
    bool Validate(AbilityErrors* errors) const;
    // Tells whether the VI reads or writes a property, and of which type. kErrBadArg: neither.
    static MgErr ClassifyAccessor(const VirtualInstrument& vi, bool* isWrite, TDImpPtr* type);

    // Overrides of QXLibrary.
    LibraryToItemRef* NewMemberRef(const LinkIdentity& identity, LibraryItem& item) override;
    void FinishLoading(LoadState& load) override;
    void MemberChanged(const LibraryToItemRef& member) override;
    MgErr FindMemberError(const VirtualInstrument& vi) const override;

private:
    ~XCtlInterfaceLinkObj() override;
    bool FindOwnErrors() override;
    MgErr NameChanged() override;
    void BeReady();
    static MgErr BuildPropertyInfo(const LibraryItem& folder, Property* out);
    static MgErr BuildMethodInfo(const LibraryItem& item, Method* out);
    void TestMembers();
    template <class Visit>
    void ForEachItem(Visit visit) const;
    MgErr FindAbilityError(int32_t ability, const VirtualInstrument& vi, AbilityErrors* errors) const;
    bool CheckAbilities(AbilityErrors* errors) const;
    bool CheckProperty(const LibraryItem& folder, AbilityErrors* errors) const;

    bool m_isFinished = false;               // the members have been loaded
    std::shared_ptr<const OMClass> m_class;  // the class of references to the library's controls; null for none
};
XCtlInterfaceLinkObj* AsXCtlLibrary(LinkObj* object);                          // null for other objects, and for null
MgErr AddXCtlObject(LinkObj& panel, const XCtlInterfaceLinkObj& library, int32_t object);  // the library makes object
XCtlInterfaceLinkObj* FindXCtlInterfaceLinkObj(const LinkIdentity& identity);  // finds a library in memory, or null

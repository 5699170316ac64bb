// Libraries that make controls out of VIs. Each of its VIs has a role: an ability, a method that programs call, or the
// access to a property. VIs whose panels have such controls refer to the library, which keeps its own VIs in memory.
// For the UI thread.
#pragma once
#include "abilities/Ability.h"
#include "libraries/QXLibrary.h"

class OMClass;

constexpr uint32_t kGInterfaceLink = FourCC("GINT"), kXInterfaceLink = FourCC("XINT"), kXCtlLink = FourCC("QXXC");
// Of the references: a library's to its VIs, a VI's to the library, and those of a panel: to what an object is of, and
// to what it only names.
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
    VirtualInstrument* GetAbilityVI(int32_t ability) const;     // these two: null for one that is not in memory
    VirtualInstrument* GetComponent(const std::string& name) const;
    MgErr GetAbilityVIType(int32_t ability, TDImpPtr* type) const;  // of a type definition; 1 when it is unknown

    // What programs find on its controls. They number properties and methods, each in the order of the library.
    struct Property {
        std::string name, longName, identifier, description, helpTag;
        PathRef path;  // of its folder, if that has one on disk
        VirtualInstrument *reads = nullptr, *writes = nullptr;
        TDImpPtr type;
        bool isAsynchronous = false;  // who writes it doesn't wait until it shows
    };
    bool GetProperty(uint32_t number, Property* out) const;  // false: there is none, or it can't be used
    VirtualInstrument* GetMethodVI(uint32_t number) const;

    // All of it, as editors offer it.
    struct Parameter {
        std::string name, label;  // for programs, and on the panel
        TDImpPtr type;
        int16_t input = -1, output = -1;  // its terminals; -1 for none, as below
    };
    struct Method {
        std::string name, returnName;
        VirtualInstrument* vi = nullptr;
        TDImpPtr returnType;  // void for none
        int32_t returnTerminal = -1;
        std::vector<Parameter> parameters;
        uint32_t optionalCount = 0;  // of the parameters: behind those that a program should give
    };
    struct ClassInfo {
        std::string displayName, fileName;
        std::vector<Property> properties;
        std::vector<Method> methods;
        std::vector<std::string> otherMembers;  // their names
    };
    MgErr BuildClassInfo(ClassInfo* out) const;  // the first error: a VI is missing, or of no use

    // Whether all is there that makes a control. With a list also what is wrong with its VIs.
    bool Validate(AbilityErrors* errors) const;
    // Reads or writes a property, of that type. 1: neither.
    static MgErr ClassifyAccessor(const VirtualInstrument& vi, bool* isWrite, TDImpPtr* type);

    // QXLibrary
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

    bool m_isFinished = false;               // its members have been loaded
    std::shared_ptr<const OMClass> m_class;  // of references to its controls; null for none
};
XCtlInterfaceLinkObj* AsXCtlLibrary(LinkObj* object);                          // null for others, and for null
MgErr AddXCtlObject(LinkObj& panel, const XCtlInterfaceLinkObj& library, int32_t object);  // that it is to make
XCtlInterfaceLinkObj* FindXCtlInterfaceLinkObj(const LinkIdentity& identity);  // in memory; null for none

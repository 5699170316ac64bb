// What providers may offer to programs that work with projects: making items, building, scanning for devices, source
// code control. Modules are built against this header and PluginModel.h, which has the rules for both.
#pragma once
#include "project/PluginModel.h"

// ---- New items. A wizard knows what can be made for a category. The framework object finds the wizard for an
// identifier whose id is the provider's, and whose type is the category.

struct NewItemEntry {
    wchar_t* name;  // a WideStr
    uint64_t icon;
    uint64_t reserved;
    QXGuidType type;
    QXGuidType parent;  // the type below which it is listed; all zero for the top
    uint32_t flag;
    uint32_t reserved60;
};
static_assert(sizeof(NewItemEntry) == 64 && offsetof(NewItemEntry, type) == 24 && offsetof(NewItemEntry, flag) == 56);

class IpzCreateNewWizard : public IUnknown {
public:
    virtual HResult GetEntries(QXGuidType category, uint32_t* count, NewItemEntry** out) = 0;
};
class IpzCreateNewWizard3 : public IpzCreateNewWizard {
public:
    virtual HResult GetProvider(IUnknown** out) = 0;
};
class IpzCreateNewWizard5 : public IpzCreateNewWizard3 {
public:
    virtual HResult PrepareItem(const CZDIM* parent, QXGuidType type, uint64_t* kind, uint64_t* prepared) = 0;
    virtual HResult CreateItem(const CZDIM* parent, QXGuidType type, uint64_t prepared, CZDIM* out) = 0;
};
class IqxProjectCreateNew : public IUnknown {  // for a wizard that wants to know the item below which it makes others
public:
    virtual HResult SetParentItem(IqxProjectItem* parent) = 0;
};
class IqxProjectItemNewMenu : public IUnknown {  // the face of an item may have it: the categories in its menu
public:
    virtual HResult GetMenuCategories(QXGuidType** out, uint32_t* count) = 0;
};
class IqxProjectItemNewDialog : public IUnknown {  // the same for the categories in its dialog
public:
    virtual HResult NewDialog3() = 0;
    virtual HResult GetDialogCategories(QXGuidType** out, uint32_t* count) = 0;
};

// ---- Devices.

class IqxScannedIOProvider : public IUnknown {
public:
    virtual HResult BeginScan() = 0;
    virtual HResult EndScan() = 0;
    virtual HResult GetItemState(QXGuidType item, uint32_t* out) = 0;
};
class IqxAutoDiscoverTarget : public IUnknown {
public:
    virtual HResult CanDiscover(const CZDIM* target, uint32_t* out) = 0;
    virtual HResult IsDiscovered(const CZDIM* target, uint32_t* out) = 0;
    virtual HResult Discover(const CZDIM* target) = 0;
};

// ---- Builds. The second path may be null.

struct BuildTextPair {
    wchar_t *first, *second;
};
class IqxProjectBuildProvider : public IUnknown {
public:
    virtual HResult GetPaths(const wchar_t* path, uint32_t* count, wchar_t*** out) = 0;
    virtual HResult Build4() = 0;
    virtual HResult GetPathsAndState(const wchar_t* path, uint32_t* count, wchar_t*** out, uint32_t* isDone,
                                     wchar_t** text) = 0;
    virtual HResult GetTexts(const wchar_t* path, uint32_t* count, BuildTextPair** out) = 0;
};
class IqxProjectBuildProvider2 : public IUnknown {  // target may be null
public:
    virtual HResult GetPaths(IqxProjectItem* target, const wchar_t* second, const wchar_t* path, uint32_t* count,
                             wchar_t*** out) = 0;
    virtual HResult Build4() = 0;
    virtual HResult GetPathsAndState(IqxProjectItem* target, const wchar_t* second, const wchar_t* path,
                                     uint32_t* count, wchar_t*** out, uint32_t* isDone, wchar_t** text) = 0;
    virtual HResult GetTexts(IqxProjectItem* target, const wchar_t* second, const wchar_t* path, uint32_t* count,
                             BuildTextPair** out) = 0;
};

// ---- Files under source code control; names of variables.

class IqxSourceCodeControl : public IUnknown {
public:
    virtual HResult GetFiles3(uint32_t* count, wchar_t*** out) = 0;
    virtual HResult GetFiles4(uint32_t* count, wchar_t*** out) = 0;
    virtual HResult GetFiles5(uint32_t* count, wchar_t*** out) = 0;
};
class IqxVariableDynamicAPIAccessible : public IUnknown {
public:
    virtual HResult GetURLs(const wchar_t* kind, uint32_t* count, wchar_t*** out) = 0;
};
constexpr InterfaceId kIpzCreateNewWizardId = MakeInterfaceId(0x92898E50, 0xCFBF, 0x42BC, 0x94241AE89F01DF64);
constexpr InterfaceId kIpzCreateNewWizard3Id = MakeInterfaceId(0x74D35269, 0x835C, 0x4822, 0xAB53FA1C15229DEF);
constexpr InterfaceId kIpzCreateNewWizard5Id = MakeInterfaceId(0xEFCD4A34, 0xC510, 0x4533, 0xB866A4095974E8B7);
constexpr InterfaceId kIqxProjectCreateNewId = MakeInterfaceId(0x73240864, 0x5698, 0x4F45, 0xA3D4D3C45993366D);
constexpr InterfaceId kIqxProjectItemNewMenuId = MakeInterfaceId(0x2CB37C9B, 0xFB45, 0x4C91, 0xBCA7015CAF7C85C5);
constexpr InterfaceId kIqxProjectItemNewDialogId = MakeInterfaceId(0x813D7368, 0x0DFE, 0x4CD2, 0x8F65820402867DCC);
constexpr InterfaceId kIqxScannedIOProviderId = MakeInterfaceId(0x6B36C000, 0xC237, 0x4F54, 0x8A769926D15E74CE);
constexpr InterfaceId kIqxAutoDiscoverTargetId = MakeInterfaceId(0x407D1CB5, 0xC016, 0x4306, 0xA8AB16F2AE1FD9F2);
constexpr InterfaceId kIqxProjectBuildProviderId = MakeInterfaceId(0x4E78948B, 0xB1C1, 0x47EB, 0x8426A99CB5ADBB56);
constexpr InterfaceId kIqxProjectBuildProvider2Id = MakeInterfaceId(0x3CAADD3F, 0x6AB2, 0x467F, 0xB5AE25100EB56B12);
constexpr InterfaceId kIqxSourceCodeControlId = MakeInterfaceId(0xEE7F218B, 0xF9E1, 0x46C4, 0x9E1EF914E97D7D85);
constexpr InterfaceId kIqxVariableDynamicAPIAccessibleId =
    MakeInterfaceId(0x48E6AD47, 0x7F47, 0x4BEF, 0x82E3B5DBB507F7D5);

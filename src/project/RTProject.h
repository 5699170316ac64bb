// Projects for built applications. Such a project exists only for one deployment. It has the interfaces that modules
// know from open projects; everything comes from its document, and functions for editors answer kHResultNotImplemented.
//
// Modules may hold the project and its items longer than the deployment lasts: after Close these answer kHResultFail.
// Only one thread at a time may use a project.
#pragma once
#include <memory>
#include <set>
#include <vector>

#include "libraries/ProjectDataItem.h"
#include "project/ComObject.h"
#include "project/ProjectModel.h"
#include "wuq_shared/InterfaceRef.h"

class CRTProject;
class CRTProjectItem;
class IpzOrvel4;

// The common base of the project and its items. Face: IqxProject or IqxProjectItem.
template <class Face>
class RTItemFace : public Face, public ILibraryExtension {
public:
    HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;

    HResult GetName(wchar_t** out) override;
    HResult SetName(const wchar_t*) override { return NotImplemented(); }
    HResult Reserved7() override { return NotImplemented(); }
    HResult GetURL(wchar_t** out) override;
    HResult SetURL(const wchar_t*) override { return NotImplemented(); }
    HResult EnumChildren(IqxEnumProjectItem** out) override;
    HResult AddNewItem(QXGuidType, const wchar_t*, uint64_t, IqxProjectItem**) override { return NotImplemented(); }
    HResult AddNewItemWithPath(QXGuidType, const wchar_t*, const wchar_t*, uint64_t, IqxProjectItem**) override {
        return NotImplemented();
    }
    HResult Reserved14() override { return NotImplemented(); }
    HResult FindItem(IqxProjectItemSelector* selector, IqxProjectItem** out) override;
    HResult FindItems(IqxProjectItemSelector* selector, IqxEnumProjectItem** out) override;
    HResult FindItemByName(const wchar_t* name, IqxProjectItem** out) override;
    HResult FindItemsByType(QXGuidType type, IqxEnumProjectItem** out) override;
    HResult FindItemByQualifiedName(const QualifiedNameRecord* name, IqxProjectItem** out) override;
    HResult AddObserver(IqxProjectItemObserver*, uint32_t, const QXGuidType*, uint32_t*) override { return kHResultOK; }
    HResult RemoveObserver(uint32_t) override { return kHResultOK; }
    HResult RegisterWithProjectData(IqxProjectDataObserver*) override { return kHResultOK; }
    HResult UnregisterFromProjectData(IqxProjectDataObserver*) override { return kHResultOK; }
    HResult TypeShowsChildren(uint32_t*) override { return NotImplemented(); }
    HResult QueryFlag27(uint32_t*) override { return NotImplemented(); }
    HResult Reserved28() override { return NotImplemented(); }
    HResult Reserved29() override { return NotImplemented(); }
    HResult Reserved30() override { return NotImplemented(); }
    HResult EndDeferNotify() override { return NotImplemented(); }
    HResult GetCProjectItem(CProjectItem** out) override {
        if (out) *out = nullptr;
        return NotImplemented();
    }
    HResult GetItemUI(uint32_t, IpzItemUI3**) override { return NotImplemented(); }
    HResult EnumLibraryInstances(IqxEnumProjectItem**) override { return NotImplemented(); }
    HResult RefreshDependencies() override { return kHResultOK; }
    HResult BuildLinkNameIndex() override { return kHResultOK; }
    HResult ClearLinkNameIndex() override { return kHResultOK; }

    const CProjectDataItem::Ref& GetDataItem() const { return m_element; }

protected:
    static HResult NotImplemented();
    CRTProject* GetOpenProject() const { return *m_life; }  // null after Close
    template <class Work>
    HResult Search(const void* asked, IqxProjectItem** out, Work select);

    std::shared_ptr<CRTProject*> m_life;
    CProjectDataItem::Ref m_element;
};

class CRTProject : public RTItemFace<IqxProject> {
public:
    // orvel: makes the faces of the items; must stay valid until Close.
    CRTProject(std::shared_ptr<CProjectData> document, IpzOrvel4* orvel);
    virtual ~CRTProject();
    static const InterfaceMapEntry* GetInterfaceMap();
    void Close();
    const std::shared_ptr<CProjectData>& GetDocument() const { return m_document; }

    HResult GetProject(IqxProject** out) override;
    HResult GetIM(CZDIM* out) override;
    HResult GetParent(IqxProjectItem** out) override;
    HResult FindItemByGUID(QXGuidType id, IqxProjectItem** out) override;
    HResult IsProject(uint32_t* out) override;
    HResult GetPropertyBag(IqxProjectPropertyBag** out) override;
    HResult GetLibraryPropertyBag(ILibraryPropertyBag**) override { return NotImplemented(); }
    HResult DeferNotify(IqxProjectItemNotifyCookie** out) override;
    HResult GetLinkName(wchar_t** out) override;
    HResult GetNextSibling(IqxProjectItem**) override { return NotImplemented(); }
    HResult GetPreviousSibling(IqxProjectItem**) override { return NotImplemented(); }
    HResult GetQualifiedName(QualifiedNameRecord*) override { return NotImplemented(); }
    HResult GetTarget(IqxProjectItem**) override { return NotImplemented(); }

    HResult GetProjectData(IqxProjectData** out) override;
    HResult SetFilePath(const char* path) override;
    HResult GetDefaultItem(IqxProjectItem** out) override;  // the item for this machine
    HResult AddExternalDoc(IqxProjectExternalDoc*) override { return kHResultNotImplemented; }
    HResult RemoveExternalDoc(IqxProjectExternalDoc*) override { return kHResultNotImplemented; }
    HResult ReservedProject50(uint64_t) override { return NotImplemented(); }
    HResult IsNotDefaultProject(uint32_t* out) override;
    HResult GetItemUIForIM(const CZDIM* item, IUnknown** out) override;

    // Makes an item for an element of the document; the caller gets a reference. kHResultFail when the type is unknown,
    // or when a variable has damaged settings.
    HResult MakeItem(const CProjectDataItem::Ref& element, CRTProjectItem** out) const;
    HResult MakeItemFace(const CProjectDataItem::Ref& element, IqxProjectItem** out) const;
    // Valid until Close; the caller gets no reference.
    HResult FindCachedItem(const CProjectDataItem::Ref& element, CRTProjectItem** out);
    // Takes over the caller's reference to the variable.
    void KeepVariable(uint32_t handle) { m_variables.insert(handle); }

private:
    std::shared_ptr<CProjectData> m_document;
    IpzOrvel4* m_orvel;
    std::set<uint32_t> m_variables;
    // The items that searches have found; their elements know the positions.
    std::vector<InterfaceRef<CRTProjectItem>> m_items;
};

class CRTProjectItem : public RTItemFace<IqxProjectItem> {
public:
    static constexpr const char* kHandle = "varHandle";  // the property with the handle of a variable
    CRTProjectItem(std::shared_ptr<CRTProject*> project, CProjectDataItem::Ref element);
    static const InterfaceMapEntry* GetInterfaceMap();
    HResult Initialize();  // variables get a handle
    const QXGuidType& GetType() const { return m_type; }

    HResult GetProject(IqxProject** out) override;
    HResult GetIM(CZDIM* out) override;
    HResult SetName(const wchar_t*) override { return kHResultOK; }
    HResult GetParent(IqxProjectItem** out) override;
    HResult FindItemByGUID(QXGuidType, IqxProjectItem**) override { return NotImplemented(); }
    HResult IsProject(uint32_t* out) override;
    HResult GetPropertyBag(IqxProjectPropertyBag** out) override;
    HResult GetLibraryPropertyBag(ILibraryPropertyBag** out) override;
    HResult DeferNotify(IqxProjectItemNotifyCookie**) override { return kHResultNotImplemented; }
    HResult GetLinkName(wchar_t** out) override;
    HResult GetNextSibling(IqxProjectItem** out) override;
    HResult GetPreviousSibling(IqxProjectItem** out) override;
    HResult GetQualifiedName(QualifiedNameRecord* out) override;
    HResult GetTarget(IqxProjectItem** out) override { return out ? NotImplemented() : kHResultNullPointer; }

private:
    HResult GiveSibling(const CProjectDataItem::Ref& sibling, IqxProjectItem** out) const;

    QXGuidType m_type{};
};

// Project documents and their elements as modules see them. An element also has the interface of a property bag, for
// its properties. These objects keep the document alive; several may stand for one element. For the UI thread.
#pragma once
#include <memory>

#include "mgcore/QXGuid.h"
#include "wuq_shared/IUnknown.h"

class CProjectData;
class IqxProjectData;
class IqxProjectDataObserver;

class IqxProjectDataItem;
class IqxProjectDataItemList : public IUnknown {
public:
    virtual HResult GetCount(uint64_t* out) = 0;
    virtual HResult GetItem(int64_t index, IqxProjectDataItem** out) = 0;
    virtual HResult PeekItem(int64_t index, IqxProjectDataItem** out) = 0;  // the caller gets no reference
};
class IqxProjectDataItem : public IUnknown {
public:
    virtual HResult GetKind(uint32_t* out) = 0;
    virtual HResult GetItemPath(wchar_t** out) = 0;
    virtual HResult GetID(QXGuidType* out) = 0;
    virtual HResult GetTypeIDText(wchar_t** out) = 0;
    virtual HResult SetType(const wchar_t* type) = 0;
    virtual HResult GetName(wchar_t** out) = 0;
    virtual HResult SetLabel(const wchar_t* label) = 0;
    virtual HResult GetURL(wchar_t** out) = 0;
    virtual HResult SetURL(const wchar_t* url) = 0;
    virtual HResult RemoveFromParent() = 0;
    virtual HResult RemoveChild(IqxProjectDataItem* child) = 0;
    virtual HResult AppendChild(IqxProjectDataItem* child, IqxProjectDataItem** out) = 0;
    virtual HResult InsertBefore(IqxProjectDataItem* sibling, IqxProjectDataItem** out) = 0;
    virtual HResult InsertAfter(IqxProjectDataItem* sibling, IqxProjectDataItem** out) = 0;
    // The next functions answer 1 and null when there is no such element.
    virtual HResult GetParent(IqxProjectDataItem** out) = 0;
    virtual HResult GetFirstChild(IqxProjectDataItem** out) = 0;
    virtual HResult GetLastChild(IqxProjectDataItem** out) = 0;
    virtual HResult GetNextSibling(IqxProjectDataItem** out) = 0;
    virtual HResult GetPreviousSibling(IqxProjectDataItem** out) = 0;
    virtual HResult HasChildren() = 0;  // 0: yes
    virtual HResult GetChildren(IqxProjectDataItemList** out) = 0;
    virtual HResult GetDocument(IqxProjectData** out) = 0;
    virtual HResult Clone(uint32_t deep, IqxProjectDataItem** out) = 0;
    virtual HResult GetUserData(uint64_t* out) = 0;
    virtual HResult SetUserData(uint64_t data) = 0;
    virtual HResult GetSavesChildItems() = 0;  // 0: yes
    virtual HResult SetSavesChildItems(uint32_t saves) = 0;
    virtual HResult GetIndex(uint32_t* out) = 0;
    virtual HResult RemoveAllChildren() = 0;
    virtual HResult SetSaved(uint32_t saved) = 0;
    virtual HResult GetRefInfo(const wchar_t* name, wchar_t** out, uint32_t* isID) = 0;
    virtual HResult GetItemPathIfEmpty(wchar_t** out) = 0;
    virtual HResult GetTypeID(QXGuidType* out) = 0;
    virtual HResult SetPathContext(void* context) = 0;
    virtual HResult IsSaved() = 0;  // 0: yes
    virtual HResult FindChildrenByName(const wchar_t* name, IqxProjectDataItemList** out) = 0;
};
constexpr InterfaceId kIqxProjectDataItem6Id = MakeInterfaceId(0x0B5FB455, 0xB80D, 0x4E06, 0xB594A8487501D5FA);

class IqxProjectData : public IUnknown {
public:
    virtual HResult GetVersion(uint32_t* out) = 0;
    virtual HResult Reserved4() = 0;
    virtual HResult GetPluginVersion(const wchar_t* name, uint32_t* out) = 0;
    virtual HResult GetRootKind(uint32_t* out) = 0;
    virtual HResult Load(const wchar_t* url, uint32_t flags) = 0;
    virtual HResult LoadFromBuffer(const uint8_t* bytes, uint32_t size, uint32_t flags) = 0;
    virtual HResult IsLoaded(uint32_t* out) = 0;
    virtual HResult Save(const wchar_t* path) = 0;  // path: null for the document's own file
    virtual HResult SetURL(const wchar_t* url) = 0;
    virtual HResult GetURL(wchar_t** out) = 0;
    virtual HResult IsModified(uint32_t* out) = 0;
    virtual HResult SetModified(uint32_t modified) = 0;
    virtual HResult GetRootItem(IqxProjectDataItem** out) = 0;
    virtual HResult CreateItem(const wchar_t* type, const wchar_t* label, IqxProjectDataItem** out) = 0;
    virtual HResult FindItemByID(QXGuidType id, IqxProjectDataItem** out) = 0;
    virtual HResult FindItemByPath(const wchar_t* path, IqxProjectDataItem** out) = 0;
    virtual HResult SetIDName(QXGuidType id, const wchar_t* name) = 0;
    virtual HResult RemoveIDName(QXGuidType id) = 0;
    virtual HResult AddObserver(IqxProjectDataObserver* observer) = 0;
    virtual HResult RemoveObserver(IqxProjectDataObserver* observer) = 0;
    virtual HResult SetConvertPaths(uint32_t convert) = 0;
    virtual HResult SuspendChanges(uint32_t end) = 0;
    virtual HResult SaveAs(const wchar_t* path, uint32_t version) = 0;
    virtual HResult SetRelativeToDocument(uint32_t relative) = 0;
};
HResult GiveProjectDataFace(const std::shared_ptr<CProjectData>& document, IqxProjectData** out);

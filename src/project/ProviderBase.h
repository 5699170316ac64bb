// The common base of the engine's providers: registration, the framework object that they serve, and the faces that
// they have made. Derived classes define the types of items. For the UI thread.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "project/ComObject.h"
#include "project/ItemIdentifiers.h"
#include "wuq_shared/InterfaceRef.h"

class CpzProvider : public IpzProvider5,
                    public IpzQuestionableProvider,
                    public IpzpcExpert2,
                    public IpzObjectDeleter,
                    public IpzReportable,
                    public IpzTechSupport,
                    public IpzBatchPopupMenu,
                    public IpzBatchMenu,
                    public IpzBatchToolbar,
                    public IpzBatchCommand {
public:
    HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;

    // A new provider is the current one until it is registered. FindProvider finds the current one for null, otherwise
    // the one that has made the item's face; may be null.
    static void RegisterProvider(CpzProvider* provider);
    static CpzProvider* FindProvider(const CZDIM* item);

    virtual std::string GetStringByNumber(int32_t) { return {}; }  // texts of the provider's commands
    // This and the next two may be null; the caller gets no reference.
    IUnknown* GetSite() const { return m_site.Get(); }
    IpzProviderHost* GetHost() const { return m_host.Get(); }
    IpzOrvel3* GetOrvel() const { return m_orvel; }
    static bool IsRemoteTarget(const CZDIM& item);  // decides by the address in the item's name

    // The faces that the provider has made, without references; the key is the item.
    using Faces = std::map<ItemIdentifier, IUnknown*, LessItemIdentifier>;
    Faces faces;

    // IpzProvider5
    HResult Initialize(IUnknown* orvel, uint64_t, IUnknown* site) override;
    HResult Terminate() override;
    HResult GetSharedValue(uint32_t* out) override;
    HResult SetSharedValue(uint32_t value) override;
    HResult Query9(uint64_t, void** out) override;
    HResult GetTypeList(QXGuidType** out, uint32_t* count) override;
    HResult GetProviderInfo(ProviderInfo* info) override;
    HResult Query12(void** out, uint32_t* count) override;
    HResult CreateItemUIForItem(const CZDIM*, IUnknown*, IUnknown*, IUnknown**) override { return 1; }
    HResult CreateItemUIByIndex(const CZDIM*, uint32_t, IUnknown*, IUnknown**) override { return 1; }
    HResult SetHost(IpzProviderHost* host) override;
    HResult GetItemTypeName(QXGuidType, wchar_t**) override { return kHResultFail; }
    HResult GetContentRecords(ProviderContentRecord** out, uint32_t* count) override;
    HResult Query18(uint32_t* out) override;
    HResult GetServerSite4(IpzServerSite4** out) override;
    HResult GetUtility(IUnknown** out) override;
    HResult GetTypeList2(QXGuidType** out, uint32_t* count) override;

    // The other interfaces.
    HResult GetQuestionable(QXGuidType** types, IUnknown*** items, uint32_t* count) override;
    HResult GetExpertInfo(ExpertInfo* info) override;
    HResult CopyItem(void* first, void*) override { return RefuseExpert(first); }
    HResult RemoveItem(void* first) override { return RefuseExpert(first); }
    HResult Deleter3(void*) override { return 0; }
    HResult Deleter4(void*) override { return 1; }
    HResult Report3(void*) override { return kHResultNotImplemented; }
    HResult GetReportName(wchar_t**) override { return kHResultNotImplemented; }
    HResult GetReportIcon(uint32_t, uint64_t*) override { return kHResultNotImplemented; }
    HResult Support3(void*) override { return kHResultNotImplemented; }
    HResult Support4(void*) override { return kHResultNotImplemented; }
    HResult Contribute(IEnumZDIM*, IpzMenuSite* site, uint64_t) override { return site ? 1 : kHResultNullPointer; }
    HResult ContributeToMenu(IEnumZDIM*, IpzMenuSite* site, uint64_t) override {
        return site ? 1 : kHResultNullPointer;
    }
    HResult ContributeToToolbar(IEnumZDIM*, IpzMenuSite* site, uint64_t) override {
        return site ? 1 : kHResultNullPointer;
    }
    HResult ExecuteBatchCommand(IEnumZDIM*, uint64_t, uint64_t, CommandIdentity) override { return 1; }
    HResult QueryBatchCommandStatus(CommandRecord*, IEnumZDIM*) override { return 1; }
    HResult Batch5(IEnumZDIM*, uint64_t, CommandIdentity) override { return 1; }
    HResult Batch6(IEnumZDIM*, uint64_t, CommandIdentity) override { return 1; }

protected:
    CpzProvider();
    virtual ~CpzProvider();
    static std::vector<InterfaceMapEntry> GetBaseFaces();

    virtual QXGuidType GetProviderID() const { return {}; }
    virtual void ListTypes(std::vector<QXGuidType>*) {}       // the types of items for which it makes faces
    virtual void ListBoundTypes(std::vector<QXGuidType>*) {}  // the types that its items can be bound to
    struct Questionable {
        QXGuidType type;
        IUnknown* item;
    };
    virtual HResult ListQuestionable(std::vector<Questionable>*) { return 1; }

private:
    static HResult RefuseExpert(const void* first);

    InterfaceRef<IUnknown> m_site;
    InterfaceRef<IpzProviderHost> m_host;
    IpzOrvel3* m_orvel = nullptr;  // without a reference, since this object holds the provider
};

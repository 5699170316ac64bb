#include "project/ProviderBase.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "mgcore/QXExcept.h"
#include "project/ProjectTexts.h"

static CpzProvider* gCurrent;
static std::vector<CpzProvider*>& Registered() {
    static auto& providers = *new std::vector<CpzProvider*>;
    return providers;
}
static uint32_t gSharedValue;

CpzProvider::CpzProvider() {
    gCurrent = this;
}
CpzProvider::~CpzProvider() {
    if (gCurrent == this) gCurrent = nullptr;
    std::erase(Registered(), this);
}
void CpzProvider::RegisterProvider(CpzProvider* provider) {
    if (gCurrent == provider) gCurrent = nullptr;
    Registered().push_back(provider);
}
CpzProvider* CpzProvider::FindProvider(const CZDIM* item) {
    if (!item) return gCurrent;
    const ItemIdentifier wanted(*item);
    const auto has = [&](const CpzProvider* one) { return one->faces.contains(wanted); };
    const auto found = std::ranges::find_if(Registered(), has);
    return found == Registered().end() ? nullptr : *found;
}

std::vector<InterfaceMapEntry> CpzProvider::GetBaseFaces() {
    using Self = CpzProvider;
    return {FaceOf<Self, IpzProvider5>(kIpzProviderId),
            FaceOf<Self, IpzProvider5>(kIpzProvider2Id),
            FaceOf<Self, IpzProvider5>(kIpzProvider3Id),
            FaceOf<Self, IpzProvider5>(kIpzProvider4Id),
            FaceOf<Self, IpzProvider5>(kIpzProvider5Id),
            FaceOf<Self, IpzQuestionableProvider>(kIpzQuestionableProviderId),
            FaceOf<Self, IpzpcExpert2>(kIpzpcExpertId),
            FaceOf<Self, IpzpcExpert2>(kIpzpcExpert2Id),
            FaceOf<Self, IpzObjectDeleter>(kIpzObjectDeleterId),
            FaceOf<Self, IpzReportable>(kIpzReportableId),
            FaceOf<Self, IpzTechSupport>(kIpzTechSupportId),
            FaceOf<Self, IpzBatchPopupMenu>(kIpzBatchPopupMenuId),
            FaceOf<Self, IpzBatchMenu>(kIpzBatchMenuId),
            FaceOf<Self, IpzBatchToolbar>(kIpzBatchToolbarId),
            FaceOf<Self, IpzBatchCommand>(kIpzBatchCommandId)};
}

// True when the item's target isn't this machine. The real-time part of this machine counts as another one.
bool CpzProvider::IsRemoteTarget(const CZDIM& item) {
    const std::string name = Utf8FromWide(item.name);
    if (name.empty()) return false;
    return name.find("127.0.0.1") == std::string::npos || name.find("127.0.0.1::RT::") != std::string::npos;
}

// The framework object.

HResult CpzProvider::Initialize(IUnknown* orvel, uint64_t, IUnknown* site) {
    if (!orvel || !site) return kHResultNullPointer;
    m_orvel = QueryFor<IpzOrvel3>(orvel, kIpzOrvel3Id);
    if (m_orvel) m_orvel->Release();
    m_site = InterfaceRef<IUnknown>::Share(site);
    return kHResultOK;
}
HResult CpzProvider::Terminate() {
    m_site.Reset();
    m_host.Reset();
    m_orvel = nullptr;
    return kHResultOK;
}
HResult CpzProvider::GetSharedValue(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = gSharedValue;
    return kHResultOK;
}
HResult CpzProvider::SetSharedValue(uint32_t value) {
    gSharedValue = value;
    return kHResultOK;
}
HResult CpzProvider::SetHost(IpzProviderHost* host) {
    if (!m_host) m_host = InterfaceRef<IpzProviderHost>::Share(host);
    return kHResultOK;
}
HResult CpzProvider::GetServerSite4(IpzServerSite4** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    if (m_site) m_site->QueryInterface(kIpzServerSite4Id, reinterpret_cast<void**>(out));
    return kHResultOK;
}
HResult CpzProvider::GetUtility(IUnknown** out) {
    if (!out) return kHResultNullPointer;
    *out = m_orvel;
    if (m_orvel) m_orvel->AddRef();
    return kHResultOK;
}

HResult CpzProvider::Query9(uint64_t, void** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return kHResultOK;
}
HResult CpzProvider::Query12(void** out, uint32_t* count) {
    if (!out || !count) return kHResultNullPointer;
    *out = nullptr;
    *count = 0;
    return kHResultOK;
}
HResult CpzProvider::Query18(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = 1;
    return kHResultOK;
}
HResult CpzProvider::GetProviderInfo(ProviderInfo* info) {
    if (!info) return kHResultNullPointer;
    *info = {};
    info->kind = 7;
    info->id = GetProviderID();
    info->value56 = info->value60 = 1;
    return kHResultOK;
}

// Gives a list as an array from malloc. 1 when the list is empty.
template <class Element>
static HResult GiveArray(const std::vector<Element>& list, Element** out, uint32_t* count) {
    if (!out || !count) return kHResultNullPointer;
    *count = static_cast<uint32_t>(list.size());
    if (list.empty()) return 1;
    *out = static_cast<Element*>(std::malloc(list.size() * sizeof(Element)));
    if (!*out) return kHResultNoMemory;
    std::copy(list.begin(), list.end(), *out);
    return kHResultOK;
}
HResult CpzProvider::GetTypeList(QXGuidType** out, uint32_t* count) {
    std::vector<QXGuidType> types;
    ListTypes(&types);
    return GiveArray(types, out, count);
}
HResult CpzProvider::GetTypeList2(QXGuidType** out, uint32_t* count) {
    std::vector<QXGuidType> types;
    ListBoundTypes(&types);
    return GiveArray(types, out, count);
}
HResult CpzProvider::GetContentRecords(ProviderContentRecord** out, uint32_t* count) {
    if (!out || !count) return kHResultNullPointer;
    *out = nullptr;
    *count = 0;
    return 1;
}
HResult CpzProvider::GetQuestionable(QXGuidType** types, IUnknown*** items, uint32_t* count) {
    if (!types || !items || !count) return kHResultNullPointer;
    std::vector<Questionable> found;
    HResult result = kHResultFail;
    if (TryMgErr([&] { result = ListQuestionable(&found); })) return kHResultFail;
    *count = static_cast<uint32_t>(found.size());
    if (result || found.empty()) return 1;
    std::vector<QXGuidType> itsTypes;
    std::vector<IUnknown*> itsItems;
    for (const Questionable& one : found) {
        itsTypes.push_back(one.type);
        itsItems.push_back(one.item);
    }
    if (const HResult failed = GiveArray(itsTypes, types, count)) return failed;
    result = GiveArray(itsItems, items, count);
    if (result) std::free(std::exchange(*types, nullptr));
    return result;
}

HResult CpzProvider::GetExpertInfo(ExpertInfo* info) {
    if (!info) return kHResultNullPointer;
    *info = {};
    info->size = sizeof *info;
    info->kind = MakeGuid(0x5ACC6327, 0xA747, 0x4670, 0xB98B46D6EC31DED7);
    info->provider = GetProviderID();
    info->values[0] = 1;
    return GiveWideStr("Unimplemented import/export expert", &info->text);
}
HResult CpzProvider::RefuseExpert(const void* first) {
    return first ? static_cast<HResult>(0x80040413) : kHResultOK;
}

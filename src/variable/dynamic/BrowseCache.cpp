/*
 * Answers questions about containers, items and machines on the network with one shared browser
 * and a map of recent listings. A question about one item lists its whole parent, so that the next
 * one about a sibling can come from the map. Functions that browse check the status first and then
 * hold the mutex to their end, so threads wait for each other even during a slow look. Results are
 * copied before the mutex is released, and TypeOfItem works on such a copy without a lock.
 */
#include "variable/dynamic/BrowseCache.h"

#include <mutex>
#include <utility>

#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "qxrt/Threads.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "variable/EngineLibraries.h"
#include "variable/Status.h"
#include "wuq_shared/TrevanoURL.h"
#include "wuq_shared/osdep/HostInfo.h"

namespace zd::variable::dynamic {

namespace {

// Limits the age of a listing and also the time until a place needs a refresh. Something exactly
// 2000 ms old still counts as recent.
constexpr uint32_t kKeptMs = 2000;

struct Listing {
    uint32_t madeMs;
    BrowseItems items;
};

std::mutex gMutex;  // guards the following, and is held while the browser works
std::map<std::string, Listing> gListings;
ITrevanoBrowser* gBrowser;  // kept for the next time
uint32_t gNavigatedMs;

// Calls use for each item at the path. The caller holds the mutex.
template <class Use>
void BrowseLocked(const WideString& path, uint32_t parts, Status* status, Use use) {
    // The browser is put back below even if browsing failed. If it can't be created, the global
    // stays null and the next call tries again.
    ITrevanoBrowser* browser = std::exchange(gBrowser, nullptr);
    if (!browser) {
        if (const MgErr err = CreateTrevanoBrowser(&browser)) return Fail(status, err, __LINE__);
    }
    const MgErr err = TryMgErr([&]() -> MgErr {
        const uint32_t nowMs = MilliSecs();
        const wchar_t* const location = browser->GetLocation();
        const bool isThere = location && path.EqualsExact(WideString(location));
        // A path visited within the last 2000 ms is navigated to again but keeps its old time, so
        // that frequent calls can't put off the refresh forever.
        const bool refreshes = isThere && nowMs - gNavigatedMs > kKeptMs;
        if (refreshes || !isThere) gNavigatedMs = nowMs;
        if ((refreshes ? browser->Refresh(path.CStr()) : browser->Navigate(path.CStr())) < 0) return kErrNoNetworkItem;
        // Clearing the item before each step keeps fields of the previous one from showing
        // through. What use wants to keep it must copy, since the texts end with the next call.
        for (ITrevanoBrowser::Item item = {}; browser->Next(parts, &item) >= 0; item = {})
            if (item.name) use(item);
        return kErrNone;
    });
    gBrowser = browser;
    if (err) Fail(status, err, __LINE__);
}

bool IsShown(uint16_t kind) {
    // The mask is 6326. Kind 4 gives 6326 >> 4 = 395, which is odd, so it is shown; kind 3 gives
    // 790 and is hidden. The test for 32 is needed because a longer shift is undefined.
    constexpr uint32_t kShownKinds = 1 << 1 | 1 << 2 | 1 << 4 | 1 << 5 | 1 << 7 | 1 << 11 | 1 << 12;
    return kind < 32 && kShownKinds >> kind & 1;
}

// The caller holds the mutex and passes a status without error. The result points into the map, so
// it must be copied before the mutex is released.
const Listing* FindListing(const VBX_URL& container, bool fresh, Status* status) {
    const uint32_t nowMs = MilliSecs();
    // Unsigned subtraction survives the wrap of the clock: made at 4294967000 and seen at 500
    // gives an age of 796 ms.
    std::erase_if(gListings, [nowMs](const auto& one) { return nowMs - one.second.madeMs > kKeptMs; });
    const std::string key = container.ToString(false).CStr();
    if (fresh) gListings.erase(key);
    const auto known = gListings.find(key);
    if (known != gListings.end()) return &known->second;
    constexpr uint32_t kAllParts = 0x7FFF;
    Listing listing = {};
    BrowseLocked(container.ToTrevanoText(false), kAllParts, status, [&](const ITrevanoBrowser::Item& item) {
        if (!IsShown(item.kind)) return;
        BrowseItem found{item.parts, item.flags, item.typeCode, item.access, item.subtype, {}};
        if (item.parts & item.kHasData && item.data)
            found.data.assign(static_cast<const char*>(item.data), item.dataBytes);
        // Of names that differ just in letter case, the first one stays.
        listing.items.try_emplace(WideString(item.name), std::move(found));
    });
    listing.madeMs = MilliSecs();  // only now, since a slow network may have taken its time
    // A failed look isn't stored, so the next question tries again.
    return status->IsError() ? nullptr : &gListings.emplace(key, std::move(listing)).first->second;
}

}  // namespace

BrowseItems BrowseContainer(const VBX_URL& container, bool fresh, Status* status) {
    if (status->IsError()) return {};
    const std::lock_guard lock(gMutex);
    const Listing* const listing = FindListing(container, fresh, status);
    return listing ? listing->items : BrowseItems();
}

bool BrowseOne(const VBX_URL& url, BrowseItem* item, Status* status) {
    if (status->IsError()) return false;
    const URL::Ptr parent = url.GetParent();
    if (!parent) return Fail(status, kErrBadArg, __LINE__), false;
    const std::lock_guard lock(gMutex);
    const Listing* const listing = FindListing(static_cast<const VBX_URL&>(*parent), false, status);
    if (!listing) return false;
    // The listing may be up to 2 s old, so an item made since then can be reported as missing.
    const auto found = listing->items.find(url.GetLastSegment());
    if (found == listing->items.end()) return Fail(status, kErrNoNetworkItem, __LINE__), false;
    *item = found->second;
    return true;
}

TDImpPtr TypeOfItem(const BrowseItem& item, Status* status) {
    using Item = ITrevanoBrowser::Item;
    if (status->IsError()) return GetVoidTDR();
    // A value tells the exact type, so it goes before the type code.
    if (!item.data.empty()) {
        const TaggerFunctions* tagger;
        QxVariant value;
        MgErr err = GetTagger(&tagger);
        if (!err)
            err = tagger->zd_tagger_qx_SerializedVarDataToQxVariant(&value, item.data.data(),
                                                                    static_cast<uint32_t>(item.data.size()));
        if (err) return Fail(status, err, __LINE__), GetVoidTDR();
        // A variant inside the value is opened one level. If it is empty, the answer is void
        // without an error.
        if (!value.Type().IsVariant()) return value.Type();
        const QxVariant* const inner = *static_cast<QxVariant* const*>(value.Data());
        return inner && inner->Type() ? inner->Type() : GetVoidTDR();
    }
    enum TypeCode : uint16_t { kBoolean = 2, kNumber = 3, kText = 4101 };
    // The subtype is the index: 4 is UInt8, and both 6 and 8 are UInt32. A missing subtype counts
    // as 0, so a plain number is a Float64.
    const TDImpPtr* const kNumbers[] = {&GetFloat64TDR(), &GetInt8TDR(),    &GetInt16TDR(),
                                        &GetInt32TDR(),   &GetUInt8TDR(),   &GetUInt16TDR(),
                                        &GetUInt32TDR(),  &GetFloat32TDR(), &GetUInt32TDR()};
    if (item.parts & Item::kHasTypeCode) {
        const uint32_t subtype = item.parts & Item::kHasSubtype ? item.subtype : 0;
        if (item.typeCode == kBoolean) return GetBooleanTDR();
        if (item.typeCode == kText) return GetStringTDR();
        if (item.typeCode == kNumber && subtype < std::size(kNumbers)) return *kNumbers[subtype];
    }
    Fail(status, kErrNoValueYet, __LINE__);
    return GetVoidTDR();
}

std::vector<WideString> BrowseMachines(Status* status) {
    constexpr uint32_t kNameAndKind = 137;
    constexpr uint16_t kMachine = 1;
    std::vector<WideString> machines;
    if (status->IsError()) return machines;
    const std::lock_guard lock(gMutex);
    // Machines aren't kept in the map, so each call browses. It also moves the browser away from
    // the last container.
    BrowseLocked(L"\\\\", kNameAndKind, status, [&](const ITrevanoBrowser::Item& item) {
        if (item.kind == kMachine && !pemso::osdep::IsLocalHost(item.name)) machines.emplace_back(item.name);
    });
    return machines;
}

void CloseBrowseCache() {
    const std::lock_guard lock(gMutex);
    gListings.clear();
    // Leaves null behind, so a later question would create a new browser.
    if (gBrowser) std::exchange(gBrowser, nullptr)->Release();
}

}  // namespace zd::variable::dynamic

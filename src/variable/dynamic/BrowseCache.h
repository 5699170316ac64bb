// The contents of network engines, as the network's browser tells them. A container's listing is kept for 2 s, so that
// questions about several of its items need only one look at the network.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"
#include "variable/URL.h"

namespace zd::variable {

// An object of the browser's library. One thread at a time uses it. Its texts are valid until the next call. Results
// below 0 are failures.
class ITrevanoBrowser {
public:
    struct Item {
        enum Part : uint32_t { kHasTypeCode = 0x20, kHasSubtype = 0x2000, kHasData = 0x4000 };
        uint32_t parts;  // bits for those of the following that are valid
        const wchar_t* name;
        uint8_t reserved16[12];
        uint16_t flags;  // 1: the item holds nothing
        uint16_t kind;   // 1: the item is a machine
        uint64_t reserved32;
        uint16_t typeCode;
        uint16_t access;  // 1: readable, 2: writable
        uint8_t reserved44[36];
        uint32_t subtype;
        uint32_t dataBytes;
        const void* data;  // the value, in the form that the tagger reads
    };
    static_assert(sizeof(Item) == 96 && offsetof(Item, flags) == 28 && offsetof(Item, subtype) == 80);

    virtual const wchar_t* GetLocation() = 0;
    virtual int32_t Navigate(const wchar_t* path) = 0;
    virtual int32_t Refresh(const wchar_t* path) = 0;
    virtual int32_t Next(uint32_t parts, Item* item) = 0;  // below 0 at the end
    virtual void Release() = 0;

protected:
    ~ITrevanoBrowser() = default;
};

namespace dynamic {

struct BrowseItem {
    uint32_t parts = 0;
    uint16_t flags = 0, typeCode = 0, access = 0;
    uint32_t subtype = 0;
    std::string data;

    bool HoldsNothing() const { return flags & 1; }
    bool HasValue() const { return access & 3; }
};
using BrowseItems = std::map<WideString, BrowseItem>;  // letter case doesn't count

// Lists a container; empty with an error in the status. fresh: looks at the network, even if the listing is known.
BrowseItems BrowseContainer(const VBX_URL& container, bool fresh, Status* status);
// Looks for one item. The error is 0x8BBB0005 when there is no such item, and 1 for a URL without a path.
bool BrowseOne(const VBX_URL& url, BrowseItem* item, Status* status);
TDImpPtr TypeOfItem(const BrowseItem& item, Status* status);  // 0x8BBB0006: the type is unknown
std::vector<WideString> BrowseMachines(Status* status);       // leaves out this machine
void CloseBrowseCache();                                      // call it before the browser's library is unloaded

}  // namespace dynamic
}  // namespace zd::variable

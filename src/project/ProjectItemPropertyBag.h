// The properties of an item as modules read and write them. Observers hear of each that changes.
#pragma once
#include <mutex>

#include "wuq_shared/zd/pemso/IUnknown.h"

class CProjectItem;
class IqxProjectPropertyBag;

struct ProjectLock {
    std::recursive_mutex mutex;  // guards the properties of a project's items, and whether these still live
};

HResult NewItemPropertyBag(CProjectItem& item, IqxProjectPropertyBag** out);
CProjectItem* GetItemOfPropertyBag(IqxProjectPropertyBag* bag);  // null when it has gone, and for a module's own bag

// The properties of an item as modules read and write them. Observers hear of each that changes.
#pragma once
#include <memory>
#include <mutex>

#include "wuq_shared/IUnknown.h"

class CProjectData;
class CProjectDataItem;
class CProjectItem;
class ILibraryPropertyBag;
class IqxProjectPropertyBag;
class LibraryItem;

struct ProjectLock {
    std::recursive_mutex mutex;  // guards the properties of a project's items, and whether these still live
};

HResult NewItemPropertyBag(CProjectItem& item, IqxProjectPropertyBag** out);
// Of an element that belongs to no open project; for one thread. The second: bytes come out as they were, not as the
// flat variants that documents have.
HResult NewElementPropertyBag(std::shared_ptr<CProjectData> document, std::shared_ptr<CProjectDataItem> element,
                              IqxProjectPropertyBag** out);
HResult NewLibraryPropertyBag(std::shared_ptr<CProjectData> document, std::shared_ptr<CProjectDataItem> element,
                              ILibraryPropertyBag** out);
// Of what a library lists, or of the library itself, by its root. What its file doesn't say has a default.
HResult CreateLibraryPropertyBag(LibraryItem& item, ILibraryPropertyBag** out);
// Null when it has gone, and for a module's own bag.
CProjectItem* GetItemOfPropertyBag(IqxProjectPropertyBag* bag);
std::shared_ptr<CProjectDataItem> GetElementOfPropertyBag(IqxProjectPropertyBag* bag);

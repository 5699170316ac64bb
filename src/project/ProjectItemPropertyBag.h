// The properties of an item as modules read and write them. Observers are told about each change.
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
    std::recursive_mutex mutex;  // guards the properties of a project's items, and the items against deletion
};

HResult NewItemPropertyBag(CProjectItem& item, IqxProjectPropertyBag** out);
// The properties of an element that belongs to no open project; for one thread. The second kind gives bytes back as
// they were written, not as the flat variants in documents.
HResult NewElementPropertyBag(std::shared_ptr<CProjectData> document, std::shared_ptr<CProjectDataItem> element,
                              IqxProjectPropertyBag** out);
HResult NewLibraryPropertyBag(std::shared_ptr<CProjectData> document, std::shared_ptr<CProjectDataItem> element,
                              ILibraryPropertyBag** out);
// The properties of a library's item, or of the library itself when item is its root. Missing properties have default
// values.
HResult CreateLibraryPropertyBag(LibraryItem& item, ILibraryPropertyBag** out);
// Null when the item has been removed, and for a bag that a module has made.
CProjectItem* GetItemOfPropertyBag(IqxProjectPropertyBag* bag);
std::shared_ptr<CProjectDataItem> GetElementOfPropertyBag(IqxProjectPropertyBag* bag);

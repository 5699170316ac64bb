// Menus of the documents in folders. For the UI thread.
//
// A file with the folder's name and the extension txt may say the order: lines that begin names, and "-" where a
// separator follows. Such a file beside a document has its title.
#pragma once
#include <string>
#include <vector>

#include "mgcore/PathRef.h"

class BaseMenu;

struct DocumentMenuOptions {
    bool helpDocuments = false;         // besides VIs, archives of them, and folders
    std::vector<std::string> excluded;  // names, in which * and ? stand for others
};
// Puts them behind a position, with submenus for folders; their number, without what lies in submenus.
int32_t InsertDocuments(const PathRef& folder, BaseMenu* menu, int32_t behind, const DocumentMenuOptions& options);
PathRef MenuItemPath(BaseMenu* menu, int32_t position);  // of such an item; none: it is another one

void MakeDocumentMenus();  // of the application's own documents

// Menus of the documents in folders. For the UI thread.
//
// A text file with the folder's name and the extension txt may tell the order of the documents: each line has the
// beginning of a name, and a line "-" puts a separator behind that document. A text file beside a document has its
// title.
#pragma once
#include <string>
#include <vector>

#include "mgcore/PathRef.h"

class BaseMenu;

struct DocumentMenuOptions {
    bool helpDocuments = false;         // shows help documents, too, beside VIs, archives of VIs and folders
    std::vector<std::string> excluded;  // names that aren't shown; they may have * and ?
};
// Inserts the documents of a folder behind a position, with submenus for folders. Answers their number, without those
// in submenus.
int32_t InsertDocuments(const PathRef& folder, BaseMenu* menu, int32_t behind, const DocumentMenuOptions& options);
PathRef MenuItemPath(BaseMenu* menu, int32_t position);  // the document of an item; not-a-path for other items

void MakeDocumentMenus();  // makes the menus of the application's own documents

// Connects items with their files: the project holds a reference to each file, which all items for the file share. When
// the file is renamed or moved while it is in memory, its items follow.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class CProjectItem;
class LinkIdentity;
class LinkObj;
class ProjectLinkRef;

// Connects the item with its file. Sets kItemIsDuplicate when another item of the target has the same name, or a file
// with this name is in use, and also kItemIsRefused when another item has the same file. The item is connected once the
// name is free.
void EnsureLinkObj(CProjectItem& item);
void DetachLinkObj(CProjectItem& item);
const LinkIdentity& GetLinkRefIdentity(const ProjectLinkRef& ref);  // the name under which its file is loaded
bool IsLinkedTo(const ProjectLinkRef& ref, const LinkIdentity& identity);
LinkObj* GetLinkTarget(const CProjectItem& item);  // what has been loaded from the file; null when it isn't in memory
// Finds what has been loaded from a file: first in the identity's context, then in others, then anything with the same
// names.
LinkObj* FindVIOrLibraryLinkObj(const LinkIdentity& identity);
bool IsClassDataOrStatechartMember(const LinkIdentity& identity);  // true: several items may stand for this file
// Whether an item of the target, other than the skipped one, has a link with this name.
bool HasLinkedItem(const LinkObj& project, const std::string& name, const CProjectItem* target,
                   const CProjectItem* skipped);
// The items for an object in memory, in all projects.
std::vector<CProjectItem*> FindItemsOfLinkObj(const LinkObj& object);

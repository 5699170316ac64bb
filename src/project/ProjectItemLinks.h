// What joins an item to the file that it stands for: a reference of the project, which all its items for the file
// share. When the file gets another name or place while it is in memory, they follow.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class CProjectItem;
class LinkIdentity;
class LinkObj;
class ProjectLinkRef;

// kItemIsDuplicate is set when another item of the target has the name, and kItemIsRefused when it has the file, too.
void EnsureLinkObj(CProjectItem& item);
void DetachLinkObj(CProjectItem& item);
const LinkIdentity& GetLinkRefIdentity(const ProjectLinkRef& ref);  // the name under which its file is loaded
bool IsLinkedTo(const ProjectLinkRef& ref, const LinkIdentity& identity);
LinkObj* GetLinkTarget(const CProjectItem& item);  // what is in memory of the file; null for nothing
// What is in memory of a file: in the identity's context, else in another one, else what has its names.
LinkObj* FindVIOrLibraryLinkObj(const LinkIdentity& identity);
bool IsClassDataOrStatechartMember(const LinkIdentity& identity);  // several items may stand for one
// Whether an item of the target, other than that one, stands for a file and has the name.
bool HasLinkedItem(const LinkObj& project, const std::string& name, const CProjectItem* target,
                   const CProjectItem* skipped);
// Of all projects, that stand for what is in memory.
std::vector<CProjectItem*> FindItemsOfLinkObj(const LinkObj& object);

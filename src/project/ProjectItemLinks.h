// What joins an item to the file that it stands for.
#pragma once
#include "mgcore/MgTypes.h"

class CProjectItem;
class LinkIdentity;

// The item follows its file when that gets another name. kItemIsRefused is set when its target has the file already.
void AttachLinkObj(CProjectItem& item, const LinkIdentity& file);
void EnsureLinkObj(CProjectItem& item);
void DetachLinkObj(CProjectItem& item);

// The files of items, and the names of items' links.
#pragma once
#include "project/ProjectItem.h"

bool HasFile(const CProjectItem& item, const PathRef& file);  // also by another way, as linked folders make them
LinkIdentity LinkIdentityForName(const std::string& name);  // for an item without a file

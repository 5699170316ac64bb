// The types of items that stand for files.
#pragma once
#include "project/ProjectItem.h"

QXGuidType GetItemTypeOfPath(const PathRef& path);  // by its extension; a document for all that programs don't use
LinkIdentity LinkIdentityForName(const std::string& name);  // of what has no file

// Links of items.
#pragma once
#include "project/ProjectItem.h"

LinkIdentity LinkIdentityForName(const std::string& name);  // of what has no file

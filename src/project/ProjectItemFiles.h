// The names of items' links.
#pragma once
#include "project/ProjectItem.h"

LinkIdentity LinkIdentityForName(const std::string& name);  // for an item without a file

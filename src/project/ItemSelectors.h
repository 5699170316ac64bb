// What to look for with IqxProjectItem::FindItem and FindItems: a machine by its name, and an item by its name where
// variables may stand. Both come with a reference; letter case doesn't count.
#pragma once
#include <string>
#include <vector>

#include "mgcore/QXGuid.h"

class IqxProjectItemSelector;

IqxProjectItemSelector* NewComputingDeviceSelector(const std::string& name);
// Of one of the types, or one in which variables have their names. searchesNamespaces: also what is in such items.
IqxProjectItemSelector* NewItemNameSelector(const std::string& name, const std::vector<QXGuidType>& types,
                                            bool searchesNamespaces);

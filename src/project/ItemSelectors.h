// Conditions for IqxProjectItem::FindItem and FindItems. One finds a machine by its name; the other finds items by name
// that variables may stand in. Both come with a reference; the case of letters doesn't matter.
#pragma once
#include <string>
#include <vector>

#include "mgcore/QXGuid.h"

class IqxProjectItemSelector;

IqxProjectItemSelector* NewComputingDeviceSelector(const std::string& name);
// Finds items of one of the types, and items whose faces can have variables. searchesNamespaces: also looks into items
// that are namespaces.
IqxProjectItemSelector* NewItemNameSelector(const std::string& name, const std::vector<QXGuidType>& types,
                                            bool searchesNamespaces);

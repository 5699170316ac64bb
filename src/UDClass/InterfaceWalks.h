// Finds the callers of a class's methods, and the methods that a program may call when the class of a value decides.
#pragma once
#include <unordered_set>

#include "mgcore/MgTypes.h"

class LinkObj;
class UDClassAPILinkObj;
class VirtualInstrument;

// Marks the VIs that call this VI by its class, as MarkAppRefers does, and counts them. 0 for a VI of no class.
uint32_t MarkClassInterfacesOfVI(const VirtualInstrument& vi, uint64_t flags);

// The items of the same name in all classes below that of the interface: a call may run any of them. Missing link
// objects are made.
using InterfaceSet = std::unordered_set<UDClassAPILinkObj*>;
MgErr RecurseMarkAPILinkObjs(const UDClassAPILinkObj& interface, InterfaceSet* all);
// Does this for everything to which an item refers, for a VI also for its panel's references.
MgErr RecurseMarkAPILinkObjsOfLinkObj(const LinkObj& item, InterfaceSet* all);

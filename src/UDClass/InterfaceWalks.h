// Who calls the methods of a class, and which methods a program may call, when the class of a value decides.
#pragma once
#include <unordered_set>

#include "mgcore/MgTypes.h"

class LinkObj;
class UDClassAPILinkObj;
class VirtualInstrument;

// Marks those that call a VI by its class as MarkAppRefers does. Returns how many; 0 for a VI of no class.
uint32_t MarkClassInterfacesOfVI(const VirtualInstrument& vi, uint64_t flags);

// The same item in all classes below an interface's own: what a call through it leads to. Those that nobody has used
// yet are made.
using InterfaceSet = std::unordered_set<UDClassAPILinkObj*>;
MgErr RecurseMarkAPILinkObjs(const UDClassAPILinkObj& interface, InterfaceSet* all);
// Of all that an item refers to; of a VI also what its panel does.
MgErr RecurseMarkAPILinkObjsOfLinkObj(const LinkObj& item, InterfaceSet* all);

// What the library of a class that a program defines has: the classes above it, and the VIs in it.
#pragma once
#include <string>
#include <vector>

#include "mgcore/Path.h"
#include "tdcore/IUDClass.h"

struct UDClassMemberVI {
    std::string name;
    Path path;       // borrowed; null when it has none
    uint32_t scope;  // its access scope, 0 to 3; others for none
    bool isDynamic;  // which VI of the name runs depends on the value's class
};

MgErr UDClassParentInterfaces(const IUDClass& udClass, std::vector<TDImpPtr>* interfaces);
MgErr UDClassParentAndMembers(const IUDClass& udClass, TDImpPtr* parent, std::vector<UDClassMemberVI>* members);

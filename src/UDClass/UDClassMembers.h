// Lists the classes above a class, and the VIs in it.
#pragma once
#include <string>
#include <vector>

#include "mgcore/Path.h"
#include "tdcore/IUDClass.h"

struct UDClassMemberVI {
    std::string name;
    Path path;       // don't dispose of it; null for none
    uint32_t scope;  // the access scope, 0 to 3; other numbers for none
    bool isDynamic;  // the class of the value decides which VI of that name runs
};

MgErr UDClassParentInterfaces(const IUDClass& udClass, std::vector<TDImpPtr>* interfaces);
MgErr UDClassParentAndMembers(const IUDClass& udClass, TDImpPtr* parent, std::vector<UDClassMemberVI>* members);

// Values of classes as people see them: "(Shapes.qxlib:Circle.qxclass)". The data are the class's own business.
#pragma once
#include <string>

#include "tdcore/IUDClass.h"

// The class that the type names, or the one below it that the value has: as far as classes show their names.
std::string UDClassInstText(const TDImpPtr& type, const UDClassInst* inst);

MgErr RegisterUDClassNodes();  // with the printer of typed data
void UnregisterUDClassNodes();

// Shows values of classes as "(Shapes.qxlib:Circle.qxclass)". Their data stay hidden.
#pragma once
#include <string>

#include "tdcore/IUDClass.h"

// Names the class of the value, or that of the type, as far as the classes allow it.
std::string UDClassInstText(const TDImpPtr& type, const UDClassInst* inst);

MgErr RegisterUDClassNodes();  // registers the text with the printer of typed data
void UnregisterUDClassNodes();

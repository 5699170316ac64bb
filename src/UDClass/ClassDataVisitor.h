// Visits all values of classes within a value of any type: in arrays and clusters, in variants and their attributes, in
// sets and maps, and in the data of other objects.
#pragma once
#include "tdcore/IUDClass.h"

class ClassDataVisitor {
public:
    // Afterwards the object's own data are visited, unless *descend becomes false. An answer other than 0 ends the
    // walk, and is its result.
    virtual MgErr Visit(const TDImpPtr& type, UDClassInst** value, bool* descend) = 0;
    // True: visits may change values, and sets and maps are sorted again.
    virtual bool ReplacesValues() const { return false; }

protected:
    ~ClassDataVisitor() = default;
};
MgErr VisitUDClassData(const TDImpPtr& type, void* data, ClassDataVisitor& visitor);

// Makes copies where the value uses the default that others share.
MgErr SeparateClassData(const TDImpPtr& type, void* data);
bool ContainsPlaceholderData(const TDImpPtr& type, const void* data);  // of a class that isn't in memory

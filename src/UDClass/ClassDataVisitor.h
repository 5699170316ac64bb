// Visits the values of classes in a value of any type: in arrays and clusters, variants and their attributes, sets and
// maps, and in the data of other ones.
#pragma once
#include "tdcore/IUDClass.h"

class ClassDataVisitor {
public:
    // Its own data are visited then, unless descend says no. Any answer but 0 ends the walk and is its result.
    virtual MgErr Visit(const TDImpPtr& type, UDClassInst** value, bool* descend) = 0;
    virtual bool ReplacesValues() const { return false; }  // by others: then sets and maps are put in order again

protected:
    ~ClassDataVisitor() = default;
};
MgErr VisitUDClassData(const TDImpPtr& type, void* data, ClassDataVisitor& visitor);

MgErr SeparateClassData(const TDImpPtr& type, void* data);             // from the defaults that others share
bool ContainsPlaceholderData(const TDImpPtr& type, const void* data);  // of a class that is not in memory

// Where a class object comes from: what it reads of the library that defines the class. UI thread only, but for what
// says otherwise.
#pragma once
#include <string>
#include <vector>

#include "QXManager/Colors.h"
#include "UDClass/UDClassMembers.h"
#include "linker/LinkIdentity.h"
#include "qxrt/Drawing.h"

class OMUDClass;
class VirtualInstrument;

struct ClassVersion {
    uint16_t major = 0, minor = 0, fix = 0, build = 0;
    bool operator==(const ClassVersion&) const = default;
    bool IsNone() const { return *this == ClassVersion(); }  // stands for the default value, in saved data
};

// A method of which the value's own class has one that runs.
struct ClassMethod {
    std::string name;                 // of its VI, without the libraries
    VirtualInstrument* vi = nullptr;  // null while it is not in memory
};

// A class's wire has a core over an edge. An edge without a color: both are those of the parent.
struct ClassWirePens {
    PenState edge = {kNoColor, 0, {}, 0, 0, 0, 0, 0}, core = edge;
};

class ClassSource {
public:
    virtual const LinkIdentity& GetClassIdentity() const = 0;
    virtual std::string GetClassDisplayName() const = 0;
    virtual bool IsInterface() const = 0;  // what has methods, but no data
    virtual ClassVersion GetClassVersion() const = 0;
    // Classes and interfaces, as the file has them; none for a class without. 1: one has no class object.
    virtual MgErr GetParentClasses(std::vector<OMUDClass*>* parents) const = 0;

    // What it adds to the data of those above it: a cluster, which may be empty.
    virtual MgErr GetPrivateDataType(TDImpPtr* type) = 0;
    // Into a value that holds the defaults of its type, which it keeps where the class has none of its own.
    virtual MgErr GetPrivateDataDefaults(const TDImpPtr& type, void* level) = 0;

    virtual std::string GetGenealogy() const { return {}; }  // see MutationHistory.h

    virtual std::vector<ClassMethod> GetMethods() const = 0;  // in an order that stays
    virtual std::vector<UDClassMemberVI> GetMembers() const { return {}; }
    virtual bool IsNameShownInProbes() const { return true; }
    virtual ClassWirePens GetWirePens() const { return {}; }
    virtual MgErr CheckInstantiable() const { return kErrNone; }  // 1527, 1531

protected:
    ~ClassSource() = default;
};

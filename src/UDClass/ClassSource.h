// What a class object needs to know from the library that defines the class. For the UI thread, unless a line says
// otherwise.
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
    bool IsNone() const { return *this == ClassVersion(); }  // in saved data, this version stands for the default value
};

// A method that runs for values of the class.
struct ClassMethod {
    std::string name;                 // the name of the VI, without its libraries
    VirtualInstrument* vi = nullptr;  // null while the VI isn't in memory
};

// A class's wire has a core over an edge. Without a color for the edge, both come from the parent.
struct ClassWirePens {
    PenState edge = {kNoColor, 0, {}, 0, 0, 0, 0, 0}, core = edge;
};

class ClassSource {
public:
    virtual const LinkIdentity& GetClassIdentity() const = 0;
    virtual std::string GetClassDisplayName() const = 0;
    virtual bool IsInterface() const = 0;  // an interface has methods, but no data
    virtual ClassVersion GetClassVersion() const = 0;
    // The parent classes and interfaces, in the file's order. kErrBadArg: one of them has no class object.
    virtual MgErr GetParentClasses(std::vector<OMUDClass*>* parents) const = 0;

    // The type of the data that this class adds: a cluster, which may be empty.
    virtual MgErr GetPrivateDataType(TDImpPtr* type) = 0;
    // Writes the class's defaults over a value that holds the defaults of its type.
    virtual MgErr GetPrivateDataDefaults(const TDImpPtr& type, void* level) = 0;

    virtual std::string GetGenealogy() const { return {}; }  // see MutationHistory.h

    virtual std::vector<ClassMethod> GetMethods() const = 0;  // always in the same order
    virtual std::vector<UDClassMemberVI> GetMembers() const { return {}; }
    virtual bool IsNameShownInProbes() const { return true; }
    virtual ClassWirePens GetWirePens() const { return {}; }
    // kErrNotInstantiable or kErrClassIsBroken when values can't be made.
    virtual MgErr CheckInstantiable() const { return kErrNone; }

protected:
    ~ClassSource() = default;
};

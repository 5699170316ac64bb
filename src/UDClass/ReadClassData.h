// Reads saved values of classes in any form and version. At that time the class may have had other data, another name
// and other parents: the histories of the classes tell how the saved levels become today's.
#pragma once
#include <string>

#include "UDClass/OMUDClass.h"

// Delivers a saved value piece by piece: the number of its levels, its class, the versions of that class and of each
// one above it, and then a block of data for each, the root-most class first.
class UDClassReader {
public:
    // Whether the value begins with this text, see FlatClassData.h. Then it is skipped, and only the blocks are left.
    virtual bool TakeFlatHead(const std::string&) { return false; }
    virtual uint32_t ReadNumLevels() = 0;  // never more than can follow
    virtual void ReadClassNameText(std::string* text) = 0;
    virtual MgErr ReadQualifiedName(const std::string& text, QualifiedName* name) const = 0;
    virtual ClassVersion ReadVersion() = 0;
    virtual int32_t ReadLevelSize() = 0;                                 // -1 for an impossible size; 0: the defaults
    virtual size_t ReadLevelData(const TDImpPtr& type, void* data) = 0;  // answers the number of bytes that were read
    virtual void ReadBytes(void* data, size_t count) = 0;                // data null: skips the bytes
    virtual MgErr Status() const = 0;
    virtual uint64_t Context() const = 0;  // the context of the classes; 0 for that of the expected class
    virtual uint32_t FormatVersion() const = 0;
    // A program has the text, and means classes that are in memory and can be used.
    virtual bool ReadsForProgram() const = 0;
    virtual bool RejectsPlaceholders() const = 0;  // a placeholder keeps data that it can't read, as bytes

protected:
    ~UDClassReader() = default;
};

// Values of the class or of classes below it. values: null for none; without store they become defaults, and what is
// read is passed over. kErrDataOfOtherClass: another class; kErrNewerClassData and kErrOlderClassData: the class had
// other data then, later or earlier; kErrDamagedClassData: damaged; kErrNotInstantiable and kErrClassIsBroken: the
// class is not in memory, or broken. After an error the variable has a default.
MgErr UnflattenUDClassData(UDClassReader& reader, OMUDClass& expected, UDClassInst** values, size_t count, bool store);

// Reads values of classes that were saved in whatever form and version. The class may have had other data then, another
// name, and other classes above it: its history, and theirs, say how the saved levels become those of today.
#pragma once
#include <string>

#include "UDClass/OMUDClass.h"

// A saved value, piece by piece: how many levels it has; its class; the version of that, and of each class above it;
// and then a block of data for each, the root-most first.
class UDClassReader {
public:
    // Whether the value begins as those of a class do now, see FlatClassData.h: then only the blocks are left.
    virtual bool TakeFlatHead(const std::string&) { return false; }
    virtual uint32_t ReadNumLevels() = 0;  // not more than can follow
    virtual void ReadClassNameText(std::string* text) = 0;
    virtual MgErr ReadQualifiedName(const std::string& text, QualifiedName* name) const = 0;
    virtual ClassVersion ReadVersion() = 0;
    virtual int32_t ReadLevelSize() = 0;                                 // -1 for one that cannot be; 0: the defaults
    virtual size_t ReadLevelData(const TDImpPtr& type, void* data) = 0;  // the bytes that it took
    virtual void ReadBytes(void* data, size_t count) = 0;                // without data they are passed over
    virtual MgErr Status() const = 0;
    virtual uint64_t Context() const = 0;  // of the classes; 0 for that of the expected one
    virtual uint32_t FormatVersion() const = 0;
    virtual bool ReadsForProgram() const = 0;      // which has the text: it means classes that are in memory and sound
    virtual bool RejectsPlaceholders() const = 0;  // a placeholder keeps what it cannot read, as bytes

protected:
    ~UDClassReader() = default;
};

// Values of the class or of classes below it. values: null for none; without store they become defaults, and what is
// read is passed over. 1400: another class; 1401 and 1402: the class had other data then, later or earlier; 1403:
// damaged; 1527 and 1531: the class is not in memory, or broken. After an error the variable has a default.
MgErr UnflattenUDClassData(UDClassReader& reader, OMUDClass& expected, UDClassInst** values, size_t count, bool store);

// The controls and indicators of an FPGA's VI: their places among the registers, and their types.
#pragma once
#include <string>
#include <vector>

#include "fpga/BitfileValues.h"
#include "tdcore/TDImpPtr.h"

class BitfileParser;
struct BitfileElement;

struct TypedefRef {
    bool hasTypedef = false;
    std::string path;  // of the file that defines the type
};
// A type is stored as a flattened variant, or is empty: see ReadFlattenedTypeBytes.
struct SubControlInfo {  // an element of a cluster that programs can use by itself
    std::string name;
    BitfileBytes flattenedType;
    std::vector<std::string> nameHierarchy;  // all names from the register's down to the element's own
    std::vector<uint32_t> itemOrder;
    TypedefRef typeDefinition;
};
struct RegisterInfo {
    std::string name;
    bool hidden = false, indicator = false;
    BitfileBytes flattenedType;
    bool grouped = false;
    std::vector<std::string> groupNames;
    std::vector<uint32_t> groupIds;  // one for each name
    uint32_t offset = 0, sizeInBits = 0, registerClass = 0;
    bool internal = false;
    TypedefRef typeDefinition;
    uint32_t id = 0;
    bool bidirectional = false, synchronous = false;
    uint8_t mechanicalAction = 0;
    std::vector<SubControlInfo> subControls;
    bool accessMayTimeout = false, registerNode = false;
};

void ReadRegisterMap(BitfileParser& parser, std::vector<RegisterInfo>* registers);

// Reads the type that an element describes. Throws kErrNotSupported for a type that no register has.
TDImpPtr ReadBitfileDatatype(BitfileParser& parser, const BitfileElement& element);
// Version 0: the current one.
MgErr ReadFlattenedTypeBytes(const BitfileBytes& bytes, TDImpPtr* type, uint32_t version = 0);
MgErr FlattenTypeToBytes(const TDImpPtr& type, BitfileBytes* bytes);  // as a variant with the type's default value
// Finds the file that defines a type: by its path, or if that is empty by its relative path from the bitfile.
TypedefRef ResolveTypedefRef(const std::string& path, const std::string& relativePath, const std::string& bitfile);

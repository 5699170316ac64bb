// The controls and indicators of an FPGA's VI: where each lies among the registers, and of which type it is.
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
// Types are a flattened variant each, of which only the type counts, or nothing: see ReadFlattenedTypeBytes.
struct SubControlInfo {  // an element of a cluster that can be used for itself
    std::string name;
    BitfileBytes flattenedType;
    std::vector<std::string> nameHierarchy;  // names from the register's down to its own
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

// The type that an element describes. Throws 53 for one that no register has.
TDImpPtr ReadBitfileDatatype(BitfileParser& parser, const BitfileElement& element);
MgErr ReadFlattenedTypeBytes(const BitfileBytes& bytes, TDImpPtr* type, uint32_t version = 0);  // 0: today's
MgErr FlattenTypeToBytes(const TDImpPtr& type, BitfileBytes* bytes);  // with the type's default value
// Where the file is: the path itself, or when there is none by its relative path from the bitfile.
TypedefRef ResolveTypedefRef(const std::string& path, const std::string& relativePath, const std::string& bitfile);

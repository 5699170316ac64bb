// The contents of bitfiles as records that outlive the parser. Texts are UTF-8. Readers throw what the parser throws.
#pragma once
#include <string>
#include <vector>

#include "fpga/BitfileValues.h"
#include "fpga/RegisterMap.h"

struct BitfileInfo {
    BitfileBytes signatureRegister, signatureGuids, signatureNames, bitstreamMD5;
    std::string timeStamp, compilationStatus;
    uint32_t bitstreamVersion = 0;
};
struct BitfileIcon {
    int32_t imageType = 0, imageDepth = 0;
    BitfileBytes image, mask;
    std::vector<uint32_t> colors;
    int16_t left = 0, top = 0, right = 0, bottom = 0;
};
struct VIInfo {
    std::string name;
    std::vector<RegisterInfo> registers;
    BitfileIcon icon;
};
struct ProjectInfo {
    std::string targetClass;
    bool autoRunWhenDownloaded = false;
    std::string compilationResults;  // an XML document of its own
    bool multipleUserClocks = false, allowImplicitEnableRemoval = false;
};
struct BitfileAll {
    BitfileInfo info;
    VIInfo vi;
    ProjectInfo project;
};

// The numbers of both enumerations are fixed; their names stand in bitfiles.
enum DmaElementType : uint32_t {
    kDmaBoolean = 0,
    kDmaI8 = 1,
    kDmaU8 = 5,
    kDmaU32 = 7,
    kDmaFixedPoint = 9,
    kDmaCustom = 10,
    kDmaSingle = 11,
};
constexpr std::string_view kDmaTypeNames[] = {"Boolean", "I8",  "I16", "I32", "I64",           "U8",
                                              "U16",     "U32", "U64", "FXP", "CustomControl", "SGL"};
constexpr std::string_view kDmaImplementations[] = {"zdFpgaTargetToHost",     "zdFpgaHostToTarget",
                                                    "zdFpgaPeerToPeerWriter", "zdFpgaPeerToPeerReader",
                                                    "zdCoreTargetToHost",     "zdCoreHostToTarget"};
struct DmaChannel {
    std::string name;
    uint32_t numberOfElements = 0, number = 0, subType = 0;
    bool isSigned = false;
    uint32_t wordLength = 0;
    int32_t integerWordLength = 0;
    double maximum = 0, minimum = 0, delta = 0;
    uint32_t implementation = 0, controlSet = 0;
};

struct RegisterMapInfo {
    std::vector<RegisterInfo> registers;
};
struct DmaChannelInfo {
    std::vector<DmaChannel> channels;  // the channels that users see and whose type has a number
};
struct VIName {
    std::string text;
};
struct BitstreamBytes {
    BitfileBytes bytes;
};

// Releases the array's elements, and makes new ones. The handle exists even without elements.
void* NewArrayElements(const TDImpPtr& array, UHandle* var, size_t count);

constexpr char kCompilationResults[] = "Bitfile/Project/CompilationResultsTree/CompilationResults";

void ReadRecord(BitfileParser& parser, BitfileInfo* info);
void ReadRecord(BitfileParser& parser, VIName* name);
void ReadRecord(BitfileParser& parser, BitfileIcon* icon);
void ReadRecord(BitfileParser& parser, RegisterMapInfo* map);
void ReadRecord(BitfileParser& parser, DmaChannelInfo* info);
void ReadRecord(BitfileParser& parser, VIInfo* info);
void ReadRecord(BitfileParser& parser, ProjectInfo* info);
void ReadRecord(BitfileParser& parser, BitfileAll* all);
void ReadRecord(BitfileParser& parser, BitstreamBytes* bitstream);

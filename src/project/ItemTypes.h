// The types of project items, and their abilities. libraries/ItemTypeNames.h has the names that files use for them. For
// the UI thread, except the constants.
#pragma once
#include "mgcore/QXGuid.h"
#include "wuq_shared/IUnknown.h"

class IpzOrvel4;

// data4 holds the last eight bytes in the order in which they are written.
constexpr QXGuidType MakeGuid(uint32_t data1, uint16_t data2, uint16_t data3, uint64_t data4) {
    QXGuidType guid = {data1, data2, data3, {}};
    for (uint8_t& byte : guid.data4) byte = static_cast<uint8_t>(data4 >> 56), data4 <<= 8;
    return guid;
}

constexpr QXGuidType kItemTypeVI = MakeGuid(0xD60740D6, 0xF254, 0x4BBC, 0x56758858F35B810E);
constexpr QXGuidType kItemTypeDocument = MakeGuid(0xD60740D6, 0xF255, 0x4BBC, 0x56758858F35B820E);
constexpr QXGuidType kItemTypeHelpItem = MakeGuid(0x9D8C2841, 0xBA99, 0x4019, 0x95DFE075C305D0E0);
constexpr QXGuidType kItemTypeHyperlink = MakeGuid(0xCC472C20, 0x0441, 0x48DC, 0xAF253E82ECC9376F);
constexpr QXGuidType kItemTypeDependencyItem = MakeGuid(0x1518C76C, 0x919A, 0x413E, 0x99C9B376A523BC76);
constexpr QXGuidType kItemTypePaletteMenu = MakeGuid(0xA4986A91, 0x8B2E, 0x449C, 0x947DFDB37AC2289F);
constexpr QXGuidType kItemTypeFolder = MakeGuid(0xD60740D6, 0xF254, 0x4BBC, 0x56758858F35B820E);
constexpr QXGuidType kItemTypeTargetFolder = MakeGuid(0xAB0740D6, 0xF254, 0x4BBC, 0x56758858F35B820E);
constexpr QXGuidType kItemTypeProject = MakeGuid(0xD60740D6, 0xF254, 0x4BBC, 0x99758858F35B810E);
constexpr QXGuidType kItemTypeDependencies = MakeGuid(0x0D75D917, 0x83D7, 0x9871, 0xAA09A0FFD6A8099B);
constexpr QXGuidType kItemTypeBuild = MakeGuid(0x0C750917, 0x83D7, 0x9871, 0x8908BB4ED6A8099B);
constexpr QXGuidType kItemTypeLibrary = MakeGuid(0xABC740D6, 0xF254, 0x4BBC, 0x56758858F35B820E);
constexpr QXGuidType kItemTypeClass = MakeGuid(0xEFD740D6, 0xF254, 0x4BBC, 0x56758858F35B820E);
constexpr QXGuidType kItemTypeXControl = MakeGuid(0x2E4BD3AC, 0x4E04, 0x45C9, 0xB6C5AD138962C435);
constexpr QXGuidType kItemTypeDAzav = MakeGuid(0x35CAD751, 0x77A8, 0x4D0F, 0xBF6185A48475F6A5);
constexpr QXGuidType kItemTypeStatechart = MakeGuid(0xFB056C2C, 0x833C, 0x414C, 0x8330397F164A5211);
constexpr QXGuidType kItemTypeStatechartVI = MakeGuid(0xFB056C2D, 0x833C, 0x414C, 0x8330397F164A5211);
constexpr QXGuidType kItemTypePackedLibrary = MakeGuid(0xCF31838A, 0x5E97, 0x4315, 0xAE509EBA613BCBBB);
constexpr QXGuidType kItemTypeDummy = MakeGuid(0xABC740D6, 0xF254, 0x4BBC, 0x56758858F35B810E);
constexpr QXGuidType kItemTypePropertyDefinition = MakeGuid(0x81C68620, 0x8BE3, 0x4643, 0xB04A4E83AA6363D2);
constexpr QXGuidType kItemTypePropertyFolder = MakeGuid(0x93C4A07A, 0x46E9, 0x442F, 0xAF0FD6C6039546D1);
constexpr QXGuidType kItemTypeClassPrivateData = MakeGuid(0x64A9BF48, 0x4C55, 0x45DB, 0x8F189C796DA0C113);
constexpr QXGuidType kItemTypeAbilityVI = MakeGuid(0xDAABD3DA, 0x4F44, 0x4C3D, 0x8BA3E5D035A4F27A);
constexpr QXGuidType kItemTypePropertyVI = MakeGuid(0xDAABD3DB, 0x4F44, 0x4C3D, 0x8BA3E5D035A4F27A);
constexpr QXGuidType kItemTypeMethodVI = MakeGuid(0xDAABD3DC, 0x4F44, 0x4C3D, 0x8BA3E5D035A4F27A);
constexpr QXGuidType kItemTypeLibraryData = MakeGuid(0xAE832914, 0xDFCB, 0x471F, 0x930CC57747746FF2);
constexpr QXGuidType kItemTypeLadderDiagram = MakeGuid(0xA267B0E3, 0xE62F, 0x4479, 0xA57A4AD56B0FBDA7);
constexpr QXGuidType kItemTypeFunctionBlock = MakeGuid(0x509ACF29, 0x5F28, 0x4DCE, 0x807BDA09FBF6FCF8);
constexpr QXGuidType kItemTypeVariable = MakeGuid(0x9BA597C5, 0x4996, 0x4622, 0xB9BB444431834D0D);
constexpr QXGuidType kItemTypeIOServer = MakeGuid(0x55B66CBD, 0x2EE0, 0x4017, 0xA920B3C7C4DB3621);
constexpr QXGuidType kItemTypeTest = MakeGuid(0x39B74B88, 0xDF2D, 0x4BA8, 0xBEB5FD65FC0FD56D);
constexpr QXGuidType kItemTypeTestVector = MakeGuid(0x50E0C210, 0x38A2, 0x420B, 0xAB4E3BEFFC710090);
constexpr QXGuidType kItemTypeThisMachine = MakeGuid(0xCEFE1B10, 0x1732, 0x4678, 0xA70A299293455410);
constexpr QXGuidType kItemTypeFPGATarget = MakeGuid(0xB824FFC7, 0x1B3E, 0x4521, 0xA49E679E3411987D);
constexpr QXGuidType kItemTypeGlobal = MakeGuid(0x8DF12EF0, 0x9B63, 0x4346, 0x99D934B3172FFFBA);

enum ItemTypeBits : uint32_t {
    kTypeStandsAnywhere = 1,  // also directly below the project, and in target folders
    kTypeShowsChildren = 2,   // the tree shows its children, and it may get new ones
    kTypeLeads = 4,           // stands before the other children
    kTypeIsLibrary = 8,       // a library, a class or another file with members
    kTypeIsVI = 0x10,
    kTypeIsTarget = 0x80,
    kTypeIsFile = 0x100,
    kTypeBindsUI = 0x200,
    kTypeHasProjectsContext = 0x400,
    kTypeIsNotSaved = 0x10000
};

// The attributes that the engine and the provider modules give to types. Attributes are identifiers; some of them also
// have a bit.
class CTypeAttributes {
public:
    static bool Has(const QXGuidType& type, uint32_t bits);  // true when the type has all of the bits
    static bool HasAll(const QXGuidType& type, uint32_t count, const QXGuidType* attributes);
    static void AddTypeAttributes(const QXGuidType& type, uint32_t count, const QXGuidType* attributes);
    static void UpdateFromOrvel(IpzOrvel4* orvel);  // asks every provider, once in a process
};

// The attributes of one of the engine's own types, in an array from malloc. 0x8000FFFF for other types.
HResult GetTypeAttributes(const QXGuidType& type, uint32_t* count, QXGuidType** out);
uint32_t FileKindForType(const QXGuidType& type);  // 'LIBR', 'BSVI' or 0

// The order of GUIDs in maps and lists: by their numbers, then by the last eight bytes.
int32_t CompareGuid(const QXGuidType& a, const QXGuidType& b);
struct LessGuid {
    bool operator()(const QXGuidType& a, const QXGuidType& b) const { return CompareGuid(a, b) < 0; }
};

// Tells libraries/ItemTypeNames.h the type names that providers have. 1 when a provider fails; the names of the others
// are kept.
uint32_t UpdateItemTypeNamesFromOrvel(IpzOrvel4* orvel);

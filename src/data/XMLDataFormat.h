// The words that the XML text of typed values has in common for its writer and its reader.
//
// A value of any type is one element: its label, then what its kind has. There are no attributes and no declaration,
// and containers hold complete elements:
//
//     <Cluster>
//     <Name>point</Name>
//     <NumElts>1</NumElts>
//     <I32>
//     <Name>x</Name>
//     <Val>5</Val>
//     </I32>
//     </Cluster>
#pragma once
#include <string>
#include <string_view>

#include "tdcore/TDImpPtr.h"
#include "tdcore/TDMeasureDataImp.h"

// The names of the elements for values.
struct XMLElementName {
    std::string_view endTag;  // "</I32>"
    uint16_t typeCode;
    int16_t flavor = 0;      // the flavor of measurement data; 0 for the old waveform, which the reader rewrites
    bool opensValue = true;  // false: an old name, which is only recognised where elements are skipped
    constexpr std::string_view Name() const { return endTag.substr(2, endTag.size() - 3); }
};
constexpr XMLElementName kXMLElementNames[] = {
    {"</I8>", kTCInt8},
    {"</I16>", kTCInt16},
    {"</I32>", kTCInt32},
    {"</I64>", kTCInt64},
    {"</U8>", kTCUInt8},
    {"</U16>", kTCUInt16},
    {"</U32>", kTCUInt32},
    {"</U64>", kTCUInt64},
    {"</SGL>", kTCFloat32},
    {"</DBL>", kTCFloat64},
    {"</EXT>", kTCFloatExt},
    {"</CSG>", kTCComplex64},
    {"</CDB>", kTCComplex128},
    {"</CXT>", kTCComplexExt},
    {"</EB>", kTCEnumUInt8},
    {"</EW>", kTCEnumUInt16},
    {"</EL>", kTCEnumUInt32},
    {"</FXP>", kTCFixedPoint},
    {"</Boolean>", kTCBoolean},
    {"</String>", kTCString},
    {"</Path>", kTCPath},
    {"</DAQChannel>", kTCTag},
    {"</Array>", kTCArray},
    {"</Cluster>", kTCCluster},
    {"</QxVariant>", kTCVariant},
    {"</Refnum>", kTCRefnum},
    {"</Object>", kTCRefnum},
    {"</Set>", kTCSet},
    {"</Map>", kTCMap},
    {"</ArrayInterface>", kTCArrayInterface},
    {"</Default>", kTCVoid},
    {"</WDT>", kTCMeasureData},
    {"</DynamicData>", kTCMeasureData, kMDTExpressDynamic},
    {"</Timestamp>", kTCMeasureData, kMDTTimestamp},
    {"</DigitalData>", kTCMeasureData, kMDTDigitalTable},
    {"</DigitalWaveform>", kTCMeasureData, kMDTDigitalWaveform},
    {"</I8Waveform>", kTCMeasureData, kMDTInt8Waveform},
    {"</I16Waveform>", kTCMeasureData, kMDTInt16Waveform},
    {"</I32Waveform>", kTCMeasureData, kMDTInt32Waveform},
    {"</I64Waveform>", kTCMeasureData, kMDTInt64Waveform},
    {"</U8Waveform>", kTCMeasureData, kMDTUInt8Waveform},
    {"</U16Waveform>", kTCMeasureData, kMDTUInt16Waveform},
    {"</U32Waveform>", kTCMeasureData, kMDTUInt32Waveform},
    {"</U64Waveform>", kTCMeasureData, kMDTUInt64Waveform},
    {"</SGLWaveform>", kTCMeasureData, kMDTFloat32Waveform},
    {"</DBLWaveform>", kTCMeasureData, kMDTFloat64Waveform},
    {"</EXTWaveform>", kTCMeasureData, kMDTFloatExtWaveform},
    {"</CSGWaveform>", kTCMeasureData, kMDTComplex64Waveform},
    {"</CDBWaveform>", kTCMeasureData, kMDTComplex128Waveform},
    {"</CXTWaveform>", kTCMeasureData, kMDTComplexExtWaveform},
    {"</E8>", kTCEnumUInt8, 0, false},
    {"</E16>", kTCEnumUInt16, 0, false},
    {"</ExpressDynamic>", kTCMeasureData, 0, false},
};
const XMLElementName* FindXMLElementName(std::string_view name);  // null for an unknown name
std::string DecodeXMLEntities(std::string_view text);

// The names of refnum kinds, by their number. They are stored. Two entries look like two names each, but are a single
// one.
constexpr const char* kXMLRefnumKindNames[] = {
    "Untyped",
    "Data Log File",
    "Byte Stream File",
    "Device",
    "Occurrence",
    "TCP",
    "Old Visa",
    "ActiveX",
    "QX Object",
    "Menu",
    "Old IVI",
    "Tevrin",
    "unused",
    "Kelvast",
    "VISA",
    "IVI",
    "UDP",
    "Notifier",
    "Queue",
    "Irda",
    "Generic",
    "Generic Tag",
    "unused plivex",
    "Event Registration",
    ".NET Refnum",
    "User Event Refnum",
    "Generic Deep Copy",
    "Event Callback Refnum",
    "Generic By Ref Flatten",
    "Generic Tag By Ref Flatten",
    "User Defined Class",
    "Bluetooth",
    "Data Value Reference",
    "FIFO",
    "KVRF File",
    "Python Session RefnumTLS Configuration Refnum",
    "MATLAB Session Refnum",
    "Python Object Refnumunused nrefnumkind",
    "Special QX Object",
};
constexpr uint16_t kXMLRefnumKinds = 39;
static_assert(sizeof kXMLRefnumKindNames / sizeof *kXMLRefnumKindNames == kXMLRefnumKinds);

// The name for the kind of object that a refnum refers to.
const char* XMLObjectRefnumType(const TDImpPtr& type);

// True for refnums whose value is written as the name of its session.
constexpr bool XMLRefnumHasName(uint16_t kind) { return kind == 14 || kind == 15 || kind == 21; }

// The number of digits behind the point in a real number, with or without a unit, or in each part of a complex number.
constexpr int32_t XMLDecimals(uint16_t typeCode) {
    constexpr int32_t kDecimals[] = {5, 14, 19};
    return kDecimals[((typeCode & 15) - 9) % 3];
}

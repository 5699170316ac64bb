// The codes of flex data, for its writer and its reader.
#pragma once
#include <cstdint>

enum FlexCode : uint16_t {
    kFlexVoid = 0x0001,
    kFlexI8 = 0x0100, kFlexU8, kFlexBool,  // true is 0xFF
    kFlexI16 = 0x0200, kFlexU16, kFlexBoolU16,
    kFlexI32 = 0x0300, kFlexU32, kFlexSGL,
    kFlexEmpty = 0x0305,  // stands for an empty variant
    kFlexI64 = 0x0400, kFlexU64, kFlexDBL, kFlexCSG,
    kFlexEXT = 0x0500, kFlexCDB, kFlexBytes16, kFlexTimestamp = 0x0504,  // EXT has 16 bytes, big-endian
    kFlexCXT = 0x0600,
    kFlexArray = 0x0800, kFlexCluster, kFlexFixedPoint, kFlexFixedPointWithRange,
    kFlexString = 0x0900, kFlexText, kFlexVariant, kFlexPict = 0x0904, kFlexPath, kFlexImage,
    kFlexWideText = 0x0A00,
    kFlexAttribute = 0x4002, kFlexAttributeName,
};

// The attribute that tells measurement data from plain clusters: a cluster of a text and the flavor.
constexpr char kMeasureMarkerName[] = "_ZD_MDT";

constexpr int kMostFlexNesting = 256;
constexpr uint32_t kMostFlexDims = 31;

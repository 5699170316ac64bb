// Values of classes in saved data.
//
//     u32 levels | name of the class: short text, padded to 4 | its version, and those of the classes above it: 4 u16
//     for each level, the root-most first: i32 size, so many bytes of its data; none for the defaults
//
// "Qarnix Object" is no levels, and nothing else. The default of another class is one level of the version 0.0.0.0, and
// no data. A placeholder's values keep all that as it was, and are written back like that.
#pragma once
#include "UDClass/OMUDClass.h"
#include "tdcore/QXData.h"

// A null value stands for the default of the type's class. kErrGeneric when that class isn't in memory.
MgErr FlattenUDClassData(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type);
// The data that the class itself adds to the value; null where they are equal to the default's.
const void* ChangedLevel(const OMUDClass& udClass, const UDClassInst& inst);
// The first line of the format above for values that aren't the default; empty for none.
std::string MakeFlatHead(const OMUDClass& udClass, const std::string& packedName);
size_t FlatUDClassSize(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type);

// See ReadClassData.h.
MgErr UnflattenUDClassData(QXDataReader& reader, OMUDClass& expected, UDClassInst** values, size_t count,
                           bool store = true);

class UDClassReader;
// Copies the versions and the data behind the name without changes. Without a writer they are skipped.
MgErr CopyFlatUDClassLevels(UDClassReader& reader, QXDataWriter* writer, uint32_t levels);

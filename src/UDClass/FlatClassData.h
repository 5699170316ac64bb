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

// Without a value: the default of the type's class. 42: that is not in memory.
MgErr FlattenUDClassData(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type);
size_t FlatUDClassSize(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type);

// Values of the class or of classes below it. values: null skips them. 1400: another class; 1401 and 1402: the class
// had other data then, later or earlier; 1403: damaged; 1527: not in memory. On an error the variable has a default.
MgErr UnflattenUDClassData(QXDataReader& reader, OMUDClass& expected, UDClassInst** values, size_t count);

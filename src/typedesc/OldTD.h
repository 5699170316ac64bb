// Types as old records (OldTDWalker.h) and back.
//
// Versions are those of the data that the records belong to: older ones have other layouts. A record is bounded by its
// own size word; where the caller knows how much there is, available says so. Damaged records give a null type or 116.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

constexpr uint32_t kOldTD4 = 0x04008000, kOldTD7 = 0x07008000;  // the versions of two stored forms

// The context is that in which the program's classes are found; 0 for none. Types and ids are interned.
TDImpPtr ConvertOldTDToTDR(const void* record, uint64_t context, uint32_t version, size_t available = SIZE_MAX);
TDOMIdImpPtr ConvertOldOMIdToTDOMId(const void* id, size_t available, uint64_t context, uint32_t version);
size_t OldOMIdSize(const void* id, size_t available,
                   uint32_t version);  // of the id in a refnum's record; 0 when it is damaged

enum OldTDOptions : uint32_t {
    kOldTDNoTypedefs = 1,  // of types and all inside them
    kOldTDNoViews = 2,     // views of arrays and strings become those
    kOldTDForData =
        4,  // for values saved in the version: they hold doubles for fixed-point numbers, which it didn't know
};
// 1 for null, a type that such records cannot describe, or one that takes more than 65535 bytes.
MgErr WriteOldTDRecord(const TDImpPtr& type, uint32_t version, uint32_t options, std::vector<uint8_t>* record);
uint32_t CalcOldTDSize(const TDImpPtr& type, uint32_t version);  // 0 where there is no record
UPtr ConvertTDRToOldTD(const TDImpPtr& type, uint32_t version);  // the caller disposes of it
MgErr FlattenTDRToOldTD(void* buffer, size_t size, const TDImpPtr& type, uint32_t version);

// Between the native order and the standard order of saved records, in place. A refused record is as it was.
enum OldTDDirection : int32_t { kOldTDToNative = 0, kOldTDToStandard = 1 };
MgErr StandardizeOldTD(void* record, int32_t direction, uint32_t version, size_t available = SIZE_MAX);
MgErr StandardizeOldOMId(void* id, size_t available, int32_t direction, uint32_t version);

// Type strings: handles with the number of 16-bit words as a 32-bit number, and the record. It is in standard order,
// but each word is swapped, so that 16-bit fields read natively. No words: no type, which is written but not read. 1527
// for an object of a class that is not loaded.
MgErr OldTDHandleToTDR(UHandle handle, TDImpPtr* type, uint64_t context);
MgErr TDRToOldTDHandle(const TDImpPtr& type, UHandle* handle, bool disconnectTypedefs);
// A saved value and its type string, from the form of version 4 to the present one or back. newType and output may be
// null; without output only the type string is converted. 1 when the type string has neither form, or the value is not
// of its type.
MgErr ConvertOldFlatData(UHandle typeString, UHandle* newType, LStrHandle input, LStrHandle* output, bool to4);

// Types in streams of versions that have old records there.
class QXDataReader;
class QXDataWriter;
TDImpPtr ReadOldTD(QXDataReader& reader);
size_t WriteOldTD(QXDataWriter& writer, const TDImpPtr& type);  // the bytes written

// Types as old records (OldTDWalker.h) and back.
//
// Versions are those of the data that the records belong to: older ones have other layouts. A record is bounded by its
// own size word; where the caller knows how much there is, available says so. Damaged records give a null type or 116.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

constexpr uint32_t kOldTD4 = 0x04008000, kOldTD7 = 0x07008000;  // the versions of two stored forms

// Convert old records to types. context: where the program's classes are found; 0: nowhere. Types and ids are interned.
TDImpPtr ConvertOldTDToTDR(const void* record, uint64_t context, uint32_t version, size_t available = SIZE_MAX);
TDOMIdImpPtr ConvertOldOMIdToTDOMId(const void* id, size_t available, uint64_t context, uint32_t version);
size_t OldOMIdSize(const void* id, size_t available,
                   uint32_t version);  // the size of a refnum's id in its record; 0 for damaged ones

enum OldTDOptions : uint32_t {
    kOldTDNoTypedefs = 1,  // leaves out type definitions, also within the type
    kOldTDNoViews = 2,     // writes views of arrays and strings as arrays and strings
    kOldTDForData = 4,     // for saved values: versions without fixed-point numbers have doubles instead
};
// Writes a type as an old record. kErrBadArg for null, for a type that such records can't describe, and above 65535
// bytes.
MgErr WriteOldTDRecord(const TDImpPtr& type, uint32_t version, uint32_t options, std::vector<uint8_t>* record);
uint32_t CalcOldTDSize(const TDImpPtr& type, uint32_t version);  // 0 when the type has no such record
UPtr ConvertTDRToOldTD(const TDImpPtr& type, uint32_t version);  // the caller disposes of the result
MgErr FlattenTDRToOldTD(void* buffer, size_t size, const TDImpPtr& type, uint32_t version);

// Converts records in place between native order and the standard order of saved data. A refused record is unchanged.
enum OldTDDirection : int32_t { kOldTDToNative = 0, kOldTDToStandard = 1 };
MgErr StandardizeOldTD(void* record, int32_t direction, uint32_t version, size_t available = SIZE_MAX);
MgErr StandardizeOldOMId(void* id, size_t available, int32_t direction, uint32_t version);

// Type strings: handles with the number of 16-bit words as a 32-bit number, followed by the record. The record is in
// standard order, but the bytes of each word are swapped, so that 16-bit fields are native. A string without words
// means no type: it is written but can't be read. kErrNotInstantiable for an object whose class isn't loaded.
MgErr OldTDHandleToTDR(UHandle handle, TDImpPtr* type, uint64_t context);
MgErr TDRToOldTDHandle(const TDImpPtr& type, UHandle* handle, bool disconnectTypedefs);
// Converts a saved value and its type string from the form of version 4 to the present one, or back. newType and output
// may be null; without output only the type string is converted. kErrBadArg when the type string has neither form, or
// the value doesn't fit its type.
MgErr ConvertOldFlatData(UHandle typeString, UHandle* newType, LStrHandle input, LStrHandle* output, bool to4);

// Types in streams of versions that use old records.
class QXDataReader;
class QXDataWriter;
TDImpPtr ReadOldTD(QXDataReader& reader);
size_t WriteOldTD(QXDataWriter& writer, const TDImpPtr& type);  // answers the number of bytes

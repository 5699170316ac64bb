// Data logs: files of records of one type.
//
//     0 "DTLG" | 4 u32 format | 8 u32 records | 12 u32 offset of the root index block, or 0 | 16 the record type |
//     records
//
// All is big-endian. The format is the version of the saved form of the type and the records. Records of one size lie
// one after the other. Others are found through a tree of index blocks of 128 offsets: blocks of level 0 hold those of
// records, and blocks of level k those of blocks of level k - 1, so that record r has slot (r >> 7k) & 127 in its block
// of level k. The tree has as many levels as the last record's number has groups of 7 bits; only its root is in the
// header. The index blocks lie among the records, each in front of the first record that needs it.
#pragma once
#include "execsupp/FileRefNums.h"

constexpr int32_t kDatalogNeedsConversion = -1;
// Options for comparing the type of a log's records. It is stored in the oldest form that will do, which may leave out
// what refnums hold.
constexpr uint32_t kCompareStored =
    kCmpTypedefAloneIsFine | kCmpTerminalsOnly | kCmpTerminalLengthsMayDiffer | kCmpIgnoreThralls | kCmpIgnoreHeldTypes;

struct DatalogHeader {
    uint32_t format = 0, count = 0, root = 0;
};
constexpr uint32_t kDatalogHeaderSize = 16;
constexpr uint32_t kFirstWritableDatalog = 0x08006080;  // older ones can be read, and converted

// The versions in which the records of a format are saved, and their type.
constexpr uint32_t DatalogDataVersion(uint32_t format) {
    return format <= 2 ? 0x04008000 : format == 3 ? 0x05008000 : format;
}
constexpr uint32_t DatalogTypeVersion(uint32_t format) {
    return format > 0x08002183 && format < kFirstWritableDatalog ? 0x08002183 : DatalogDataVersion(format);
}

MgErr WriteDatalogHeader(File file, const DatalogHeader& header);
MgErr ReadDatalogHeader(File file, DatalogHeader* header);
struct DatalogType {
    DatalogHeader header;
    TDImpPtr record;
    uint64_t dataStart = 0;  // where the records begin
};
MgErr ReadDatalogHeaderAndType(File file, uint64_t context, DatalogType* log);

// Writes the header and type of an empty log, in the oldest format that can hold the type.
MgErr WriteNewDatalog(File file, const TDImpPtr& record, uint32_t* format);
MgErr OldestDatalogVersionForType(const TDImpPtr& record, uint32_t* format);

// Answers 71 unless the file is a data log of the expected type; without an expected type, 71 when it is a data log at
// all. The position in the file stays.
struct DatalogCheck {
    uint32_t format = 0;  // 0 when the file is no log
    bool isOld = false;
};
MgErr CheckDatalogType(File file, const TDImpPtr& expected, uint64_t context, DatalogCheck* check);
bool IsDatalogOfType(Path path, const DSTM* types, uint32_t index, uint64_t context);

// Writes an old log anew in the present format; its refnum goes on with the new file. Until that is complete the old
// one stays as it is.
MgErr ConvertDatalogFile(MagicCookie refnum, uint16_t access, uint16_t deny);
// Opens a log. When an old one is to be written, the user is asked whether it may be converted; kErrCancelled when it
// may not. context: the one with the classes of objects in the records.
MgErr OpenDatalogWithConversion(Path path, uint16_t access, uint16_t deny, const TDImpPtr& record, MagicCookie* refnum,
                                uint64_t context);

struct DatalogConversion {
    std::string question, button;
};
// Gets the question for the user, for others who ask it. False: there is nothing to ask, and answer tells what holds.
bool GetDatalogConversionQuestion(const PathRef& log, DatalogConversion* question, bool* answer);

// Appends records to the log. type: the record type, or an array of it.
MgErr WriteDatalogRecords(MagicCookie refnum, const TDImpPtr& record, const void* data, const TDImpPtr& type);
// Reads one record when count is null, else an array of them; -1: all that follow. kErrEOF when there are fewer.
MgErr ReadDatalogRecords(MagicCookie refnum, const TDImpPtr& record, const int32_t* count, void* data,
                         const TDImpPtr& type, uint32_t version);
// Moves to another record. mode: offset counts 0 from the start, 1 from the end, 2 from the current record. kErrEOF for
// a place outside of the log; the nearest end is taken then.
MgErr SeekDatalogRecord(MagicCookie refnum, uint16_t mode, int64_t offset, int64_t* position);
MgErr CountDatalogRecords(MagicCookie refnum, uint64_t* count);
// Writes the log anew without the records whose mark is not 0; records beyond the marks stay. After a failure the old
// file is there as it was.
MgErr RemoveDatalogRecords(MagicCookie refnum, const uint8_t* marks, size_t count);
// Keeps only the first count records. kErrBadArg when the log has fewer.
MgErr CutDatalog(MagicCookie refnum, uint32_t count);

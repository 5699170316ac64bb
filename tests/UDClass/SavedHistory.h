// The history of a class's data, as class files have it.
#pragma once
#include "UDClass/MadeClasses.h"
#include "libraries/ProjectXMLFormat.h"
#include "wuq_shared/TextEncoding.h"

// Makes the text that a class source returns as its genealogy: one record for each version of the
// data, with the type, the defaults and a map to the record before. SavedHistory writes the
// records as bytes, turns these into printable characters and wraps them in a String element. The
// tests list the records from the oldest to the newest.
struct SavedRecord {
    ClassVersion version;
    TDImpPtr type;
    // With {1, 0xFFFFFFFF, 0} the first element comes from the former second, the second is new
    // and the third comes from the former first.
    std::vector<uint32_t> map;
    uint8_t nameKey = 0, parentNameKey = 0;
    uint16_t levelsAdded = 0, levelsRemoved = 0;
    const char* parent = "Qarnix Object";
    void (*setDefaults)(void* level) = nullptr;
};
inline std::string SavedHistory(const LinkIdentity& udClass, const std::vector<SavedRecord>& records) {
    HandleOutputBuf out(64);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    EXPECT_EQ(0, udClass.Flatten(writer, udClass));
    writer.Align(4);
    writer.WriteInt32(static_cast<int32_t>(records.size()));
    for (const SavedRecord& record : records) {
        Value defaults(record.type);
        if (record.setDefaults) record.setDefaults(defaults.Data());
        writer.Align(4);
        for (const uint16_t part :
             {record.version.major, record.version.minor, record.version.fix, record.version.build})
            writer.WriteUInt16(part);
        writer.WriteUInt8(record.nameKey);
        writer.WriteTD(record.type);
        writer.WriteInt32(static_cast<int32_t>(record.map.size()));
        for (const uint32_t entry : record.map) writer.WriteUInt32(entry);
        MgErr err = 0;
        record.type.WriteData(writer, defaults.Data(), 1, &err);
        EXPECT_EQ(0, err);
        EXPECT_EQ(0, LinkId(record.parent, 0, nullptr).Flatten(writer, udClass));
        writer.WriteUInt8(0);
        writer.WriteUInt32(kRunningVersion);
        writer.WriteInt32(0);
        writer.WriteUInt8(record.parentNameKey);
        writer.WriteUInt16(record.levelsAdded);
        writer.WriteUInt16(record.levelsRemoved);
    }
    writer.WriteUInt8(1);
    writer.WriteLStrString("Former.qxclass");
    AutoDSHandle<> bytes(out.ReleaseHandle(true));
    // The length is passed along, because the bytes contain zeros.
    const zd::pemso::NarrowString printable =
        zd::pemso::BytesToPrintable({*bytes, static_cast<uint32_t>(DSGetHandleSize(bytes.Get()))});
    std::string text = "<String><Name></Name><Val>";
    AppendEscaped(&text, std::string(printable.begin(), printable.end()), "&<>");
    return text + "</Val></String>";
}

// Values of any type for tests, and their saved form.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TypeManager.h"

// The type manager runs as long as it lives: types can be read from saved data.
class StartTypes {
public:
    StartTypes() { EXPECT_EQ(0, GetTypeManagerService()->Acquire()); }
    ~StartTypes() { EXPECT_EQ(0, GetTypeManagerService()->Release()); }
};

// A value with room of its own, released at the end.
class Value {
public:
    // The extra byte keeps Data() from being null for a type of size zero, as an empty vector may
    // have no storage. The bytes start as zeros and are then filled with the type's default value.
    explicit Value(const TDImpPtr& type) : m_type(type), m_bytes(type.DataSize() + 1) {
        type.InflateDefData(Data(), false, true);
    }
    // Lays the bytes of a plain value over the default one. What was there is not released, so
    // this is for types without handles, and T must not be larger than the type's data.
    template <class T>
    Value(const TDImpPtr& type, T plain) : Value(type) {
        std::memcpy(Data(), &plain, sizeof plain);
    }
    // A copy would hold the same handles, and both would release them.
    Value(const Value&) = delete;
    Value& operator=(const Value&) = delete;
    ~Value() { m_type.DeflateDataEx(Data(), true); }

    void* Data() { return m_bytes.data(); }
    const TDImpPtr& Type() const { return m_type; }
    // Copies the first bytes out, since the storage need not be aligned for T. T must not be
    // larger than the room of the value.
    template <class T>
    T As() const {
        T value;
        std::memcpy(&value, m_bytes.data(), sizeof value);
        return value;
    }

private:
    TDImpPtr m_type;
    std::vector<uint8_t> m_bytes;
};

// Without an error pointer, saving has to succeed. With one, the caller gets the error, and the
// bytes returned may be just the part that was written before it.
inline std::string Saved(const TDImpPtr& type, const void* data, size_t count = 1, uint32_t version = kRunningVersion,
                         MgErr* error = nullptr) {
    HandleOutputBuf out(64);
    QXDataWriter writer(&out, version, GetSwappingEndianizer());
    MgErr err = kErrNone;
    const size_t written = type.WriteData(writer, data, count, &err);
    if (error)
        *error = err;
    else
        EXPECT_EQ(0, err);
    AutoDSHandle<> bytes(out.ReleaseHandle(true));
    // The count that WriteData returns must match what reached the buffer. After an error the two
    // may differ.
    EXPECT_TRUE(err || written == out.Count());
    return std::string(reinterpret_cast<char*>(*bytes), DSGetHandleSize(bytes.Get()));
}

// Returns the error and leaves judging it to the caller. Bytes left over after the value are not
// noticed here. With null data the value is read but not kept.
inline MgErr Load(const TDImpPtr& type, const std::string& bytes, void* data, size_t count = 1,
                  uint32_t version = kRunningVersion) {
    MemInputBuf in(bytes.data(), bytes.size());
    QXDataReader reader(&in, version, 0, GetSwappingEndianizer());
    MgErr err = kErrNone;
    type.ReadData(reader, data, count, &err);
    return err;
}

// Writes nothing: the writer only tells the version and the byte order for which the size is
// wanted.
inline size_t FlatSize(const TDImpPtr& type, const void* data, uint32_t version = kRunningVersion) {
    HandleOutputBuf out(64);
    QXDataWriter writer(&out, version, GetSwappingEndianizer());
    return type.FlatDataSize(writer, data);
}

// A type's saved records and back; null when they cannot be read.
inline std::string SavedType(const TDImpPtr& type, uint32_t version = kRunningVersion, MgErr expected = kErrNone) {
    PersistTDData persist(version);
    AutoDSHandle<> flat;
    EXPECT_EQ(expected, FlattenOneType(persist, type, flat.Var()));
    return flat ? std::string(reinterpret_cast<char*>(*flat), DSGetHandleSize(flat.Get())) : "";
}
// Gives only the first type of the list. A failed read and an empty list both end in a null type.
inline TDImpPtr LoadType(const std::string& bytes, uint32_t version = kRunningVersion, uint64_t context = 0) {
    PersistTDData persist(nullptr, context, version);
    TMTypeList list;
    const MgErr err = UnFlattenListOfTypesFromBuffer(persist, bytes.data(), bytes.size(), list, nullptr, true);
    return !err && list.Count() ? list.GetTD(0) : TDImpPtr();
}

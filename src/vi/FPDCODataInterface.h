// The values that a panel shows and edits, apart from those of the running program. Each control with data has a
// record, in the order of the panel's list. Each VI owns a table of them, which exists before its panel is loaded and
// after the panel has gone; the panel's controls share the records. UI thread only.
#pragma once
#include <vector>

#include "tdcore/QXDataPtr.h"

class VirtualInstrument;

class FPDCOData {
public:
    // Makes a record in which all values are the type's default. Null when memory runs out. The caller has the first
    // reference.
    static FPDCOData* New(const TDImpPtr& type);
    // Copies another record. With shareDefault, the copy uses the default value of the other record, and keeps that one
    // in memory.
    static FPDCOData* NewCopy(FPDCOData& source, bool shareDefault);
    FPDCOData* Retain() { return m_references++, this; }
    void Release();  // the last release deletes the record

    // Sets the present and the default value from one value, which is converted.
    MgErr Init(const QXDataPtr& value);

    const TDImpPtr& Type() const { return operate.type; }
    QXDataPtr operate, defaultValue, old;  // the present value, the value to reset to, and the one before a change
    bool hasOld = false;                   // there was a change that programs haven't been told of
    std::vector<int64_t> changedPlace;     // where in the value that was: the indices of an ObjRecipe

private:
    FPDCOData() = default;
    ~FPDCOData();
    FPDCOData* m_lender = nullptr;  // the record whose default value this one uses
    uint32_t m_references = 1;
};

class FPDCODataInterface {
public:
    FPDCODataInterface() = default;
    ~FPDCODataInterface() { RemoveAll(); }
    FPDCODataInterface(const FPDCODataInterface&) = delete;
    FPDCODataInterface& operator=(const FPDCODataInterface&) = delete;

    // Takes the values that the VI was saved with from its data space, which InitDataSpace has made ready. A VI without
    // a data space, or without controls, keeps its present table.
    MgErr Init(VirtualInstrument& vi);
    MgErr CopyFrom(const FPDCODataInterface& source);  // for clones, whose table must be empty
    bool IsInitialised() const { return m_isInitialised; }
    bool IsUpToDate() const { return m_isUpToDate; }  // false when controls have been added or removed since Init

    int32_t GetCount() const { return int32_t(m_records.size()); }
    FPDCOData* GetDCORecord(int32_t index) const;       // null when the control has no record
    MgErr AddDCO(int32_t index, FPDCOData* record);     // at the index; takes over a reference
    // Moves later records up; kErrBadArg: the index lies behind the end.
    MgErr InsertDCO(int32_t index, FPDCOData* record);
    void RemoveDCO(int32_t index);                      // moves later records down
    void ClearDCO(int32_t index);                       // leaves the place empty
    void RemoveAll();

    // The record must exist: otherwise the process ends. Other parts of the engine ask GetDCORecord.
    void* GetOperateDataPtr(int32_t index) const { return Record(index, "GetOperateDataPtr").operate.data; }
    void* GetDefaultDataPtr(int32_t index) const { return Record(index, "GetDefaultDataPtr").defaultValue.data; }
    void* GetOldDataPtr(int32_t index) const { return Record(index, "GetOldDataPtr").old.data; }
    const TDImpPtr& GetDCOData(int32_t index) const { return Record(index, "GetDCOData").Type(); }
    MgErr SetOperateDataPtr(int32_t index, const QXDataPtr& value);  // converts the value

private:
    FPDCOData& Record(int32_t index, const char* caller) const;

    std::vector<FPDCOData*> m_records;
    bool m_isInitialised = false, m_isUpToDate = false;
};

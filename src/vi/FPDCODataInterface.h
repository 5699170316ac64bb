// The values that a panel shows and edits, apart from the running program: a record for each control that has data, in
// the order of the panel's list of them. Each VI owns a table of them, which is there before its panel is loaded and
// after that has gone; the controls of the panel share its records. UI thread only.
#pragma once
#include <vector>

#include "tdcore/QXDataPtr.h"

class VirtualInstrument;

class FPDCOData {
public:
    // With the type's default in all of them. Null when memory runs out. The caller has the first reference.
    static FPDCOData* New(const TDImpPtr& type);
    // With the values of another record. One that shares the default value keeps the other record.
    static FPDCOData* NewCopy(FPDCOData& source, bool shareDefault);
    FPDCOData* Retain() { return m_references++, this; }
    void Release();  // the last one deletes it

    // Both from one value, which is converted.
    MgErr Init(const QXDataPtr& value);

    const TDImpPtr& Type() const { return operate.type; }
    QXDataPtr operate, defaultValue, old;  // what it is now, what it can be reset to, and what it was before a change
    bool hasOld = false;                   // since the last change that programs were told of

private:
    FPDCOData() = default;
    ~FPDCOData();
    FPDCOData* m_lender = nullptr;  // of the default value
    uint32_t m_references = 1;
};

class FPDCODataInterface {
public:
    FPDCODataInterface() = default;
    ~FPDCODataInterface() { RemoveAll(); }
    FPDCODataInterface(const FPDCODataInterface&) = delete;
    FPDCODataInterface& operator=(const FPDCODataInterface&) = delete;

    // The values that a VI has been saved with, out of its data space, which InitDataSpace has made ready. A VI without
    // one, or without controls, keeps the table that it has.
    MgErr Init(VirtualInstrument& vi);
    MgErr CopyFrom(const FPDCODataInterface& source);  // for a clone; into an empty table
    bool IsInitialised() const { return m_isInitialised; }
    bool IsUpToDate() const { return m_isUpToDate; }  // with the data space: nothing has been added or removed since

    int32_t GetCount() const { return int32_t(m_records.size()); }
    FPDCOData* GetDCORecord(int32_t index) const;       // null where there is none
    MgErr AddDCO(int32_t index, FPDCOData* record);     // at this place; takes a reference
    MgErr InsertDCO(int32_t index, FPDCOData* record);  // in front of what is there; 1 behind the end
    void RemoveDCO(int32_t index);                      // the later ones move down
    void ClearDCO(int32_t index);                       // which leaves the place empty
    void RemoveAll();

    // For whoever knows that the record is there; otherwise the process ends. From outside ask GetDCORecord.
    void* GetOperateDataPtr(int32_t index) const { return Record(index, "GetOperateDataPtr").operate.data; }
    void* GetDefaultDataPtr(int32_t index) const { return Record(index, "GetDefaultDataPtr").defaultValue.data; }
    void* GetOldDataPtr(int32_t index) const { return Record(index, "GetOldDataPtr").old.data; }
    const TDImpPtr& GetDCOData(int32_t index) const { return Record(index, "GetDCOData").Type(); }
    MgErr SetOperateDataPtr(int32_t index, const QXDataPtr& value);  // which is converted

private:
    FPDCOData& Record(int32_t index, const char* caller) const;

    std::vector<FPDCOData*> m_records;
    bool m_isInitialised = false, m_isUpToDate = false;
};

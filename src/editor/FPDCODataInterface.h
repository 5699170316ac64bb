// The values that a panel shows and edits, apart from the running program: a record for each control that has data, in
// the order of the panel's list of them. A control and its VI share the record.
#pragma once
#include <vector>

#include "tdcore/QXDataPtr.h"

class FPDCOData {
public:
    // With the type's default in all of them. Null when memory runs out. The caller has the first reference.
    static FPDCOData* New(const TDImpPtr& type);
    FPDCOData* Retain() { return m_references++, this; }
    void Release();  // the last one deletes it

    // Both from one value, which is converted.
    MgErr Init(const QXDataPtr& value);

    const TDImpPtr& Type() const { return operate.type; }
    QXDataPtr operate, defaultValue, old;  // what it is now, what it can be reset to, and what it was before a change

private:
    FPDCOData() = default;
    ~FPDCOData();
    uint32_t m_references = 1;
};

class FPDCODataInterface {
public:
    FPDCODataInterface() = default;
    ~FPDCODataInterface() { RemoveAll(); }
    FPDCODataInterface(const FPDCODataInterface&) = delete;
    FPDCODataInterface& operator=(const FPDCODataInterface&) = delete;

    int32_t GetCount() const { return int32_t(m_records.size()); }
    FPDCOData* GetDCORecord(int32_t index) const;       // null where there is none
    MgErr AddDCO(int32_t index, FPDCOData* record);     // at this place; takes a reference
    MgErr InsertDCO(int32_t index, FPDCOData* record);  // in front of what is there; 1 behind the end
    void RemoveDCO(int32_t index);                      // the later ones move down
    void ClearDCO(int32_t index);                       // which leaves the place empty
    void RemoveAll();

private:
    std::vector<FPDCOData*> m_records;
};

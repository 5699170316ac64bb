#include "editor/FPDCODataInterface.h"

#include <new>

#include "mgcore/DebugStream.h"

FPDCOData* FPDCOData::New(const TDImpPtr& type) {
    FPDCOData* made = new (std::nothrow) FPDCOData;
    if (!made) return nullptr;
    for (QXDataPtr* value : {&made->operate, &made->defaultValue, &made->old}) {
        value->type = type;
        if (!value->Allocate()) continue;
        value->data = nullptr;
        made->Release();
        return nullptr;
    }
    return made;
}
FPDCOData::~FPDCOData() {
    for (QXDataPtr* value : {&operate, &defaultValue, &old}) {
        if (value->data) value->Dispose();
    }
}
void FPDCOData::Release() {
    if (!--m_references) delete this;
}

MgErr FPDCOData::Init(const QXDataPtr& value) {
    if (MgErr err = operate.CopyFrom(value)) return err;
    return defaultValue.CopyFrom(value);
}

FPDCOData* FPDCODataInterface::GetDCORecord(int32_t index) const {
    return index >= 0 && index < GetCount() ? m_records[size_t(index)] : nullptr;
}

MgErr FPDCODataInterface::AddDCO(int32_t index, FPDCOData* record) try {
    if (index < 0) return kErrBadArg;
    if (index >= GetCount()) m_records.resize(size_t(index) + 1);
    FPDCOData*& place = m_records[size_t(index)];
    if (place) {
        DbgMsg(kDWarn) << "FPDCODataInterface::AddDCO adding dco at pos " << index << " that's already populated.";
        place->Release();
    }
    place = record->Retain();
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr FPDCODataInterface::InsertDCO(int32_t index, FPDCOData* record) try {
    if (index < 0 || index > GetCount()) {
        DbgMsg(kDWarn) << "FPDCODataInterface::InsertDCO: pos " << index << " > m_dataArr.size() " << GetCount();
        return kErrBadArg;
    }
    m_records.insert(m_records.begin() + index, record);
    record->Retain();
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

void FPDCODataInterface::ClearDCO(int32_t index) {
    if (FPDCOData* record = GetDCORecord(index)) record->Release();
    if (index >= 0 && index < GetCount()) m_records[size_t(index)] = nullptr;
}
void FPDCODataInterface::RemoveDCO(int32_t index) {
    ClearDCO(index);
    if (index >= 0 && index < GetCount()) m_records.erase(m_records.begin() + index);
}
void FPDCODataInterface::RemoveAll() {
    for (int32_t i = GetCount(); i-- > 0;) ClearDCO(i);
    m_records.clear();
}

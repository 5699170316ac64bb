/*
 * Keeps a table of counted records with the values of a panel's controls. Init fills it from the
 * defaults in the VI's data space, CopyFrom from the table of another VI, and the methods for
 * single records keep it in step with the panel's list. A place in the table may be null, and each
 * other place holds one reference, which ClearDCO gives up. A record may borrow its default value
 * from another one, which it then keeps alive.
 */
#include "vi/FPDCODataInterface.h"

#include <new>

#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "vi/VI.h"

FPDCOData* FPDCOData::New(const TDImpPtr& type) {
    FPDCOData* made = new (std::nothrow) FPDCOData;
    if (!made) return nullptr;
    for (QXDataPtr* value : {&made->operate, &made->defaultValue, &made->old}) {
        value->type = type;
        // Allocate returns an error code, so zero means that the value is there. After a failure,
        // the destructor disposes of just the values that were made.
        if (!value->Allocate()) continue;
        made->Release();
        return nullptr;
    }
    return made;
}
FPDCOData* FPDCOData::NewCopy(FPDCOData& source, bool shareDefault) {
    FPDCOData* const made = New(source.Type());
    if (!made) return nullptr;
    if (shareDefault) {
        // The copy gives up the default that New made for it and points to the one of the source.
        // The reference to the source keeps that memory valid. The old value and hasOld aren't
        // copied in either case.
        made->defaultValue.Dispose();
        made->defaultValue.data = source.defaultValue.data;
        made->m_lender = source.Retain();
    } else if (made->operate.CopyFrom(source.operate) || made->defaultValue.CopyFrom(source.defaultValue)) {
        made->Release();
        return nullptr;
    }
    return made;
}
FPDCOData::~FPDCOData() {
    if (m_lender) {
        // The lender owns this memory. Without the null, the loop below would dispose of it while
        // others may still use it.
        defaultValue.data = nullptr;
        m_lender->Release();
    }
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

MgErr FPDCODataInterface::Init(VirtualInstrument& vi) try {
    // Set before anything can fail, so it tells that Init was called, not that it succeeded.
    m_isInitialised = true;
    DataSpace* const space = vi.Execution().DataBlock();
    DSHeader* const program = space ? space->Header() : nullptr;
    MgErr err = kErrNone;
    // Without a first control the present table stays, as nothing has been removed yet.
    if (program && GetFPDCOInfo(program, 0)) {
        RemoveAll();
        m_records.resize(size_t(program->nDCOs));
        for (int32_t i = 0; i < program->nDCOs && !err; i++) {
            const FPDCOInfo& control = *GetFPDCOInfo(program, i);
            const QXDataPtr saved{DCOValueType(program, control), DCODefaultData(program, control)};
            FPDCOData* const record = FPDCOData::New(saved.type);
            err = record ? record->Init(saved) : MgErr{kErrNoMemory};
            // Stored even when its Init failed, so that the table owns the record and RemoveAll
            // releases it. After an error the later places are null.
            m_records[size_t(i)] = record;
        }
    }
    // This has to come after RemoveAll, which clears the flag through ClearDCO.
    m_isUpToDate = true;
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

static bool ClonesShareDefaults() {
    return GetSetting("shareDefaultsAmongClones");
}
MgErr FPDCODataInterface::CopyFrom(const FPDCODataInterface& source) try {
    // With the room reserved, adding to an empty table can't throw, which would leak the copy just
    // made.
    m_records.reserve(source.m_records.size());
    for (FPDCOData* const record : source.m_records) {
        // Empty places are copied as such, so that each index means the same control in both
        // tables.
        FPDCOData* const copy = record ? FPDCOData::NewCopy(*record, ClonesShareDefaults()) : nullptr;
        if (record && !copy) return kErrNoMemory;
        m_records.push_back(copy);
    }
    m_isInitialised = source.m_isInitialised;
    m_isUpToDate = source.m_isUpToDate;
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Returns a reference, so a missing record can't be reported to the caller and is fatal, unlike in
// GetDCORecord.
FPDCOData& FPDCODataInterface::Record(int32_t index, const char* caller) const {
    FPDCOData* const record = GetDCORecord(index);
    if (!record)
        DbgMsg(kDAbort) << "FPDCODataInterface::" << caller << " invalid dcoIdx " << index
                        << ", m_dataArr.size() = " << GetCount();
    return *record;
}
MgErr FPDCODataInterface::SetOperateDataPtr(int32_t index, const QXDataPtr& value) {
    return Record(index, "SetOperateDataPtr").operate.CopyFrom(value);
}

FPDCOData* FPDCODataInterface::GetDCORecord(int32_t index) const {
    return index >= 0 && index < GetCount() ? m_records[size_t(index)] : nullptr;
}

MgErr FPDCODataInterface::AddDCO(int32_t index, FPDCOData* record) try {
    if (index < 0) return kErrBadArg;
    m_isUpToDate = false;
    // Places in between become null: index 5 in a table of 3 makes it 6 long, with 3 and 4 empty.
    if (index >= GetCount()) m_records.resize(size_t(index) + 1);
    FPDCOData*& place = m_records[size_t(index)];
    if (place) {
        DbgMsg(kDWarn) << "FPDCODataInterface::AddDCO adding dco at pos " << index << " that's already populated.";
        place->Release();
    }
    // The table adds its own reference; the caller still has to release the one it holds.
    place = record->Retain();
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr FPDCODataInterface::InsertDCO(int32_t index, FPDCOData* record) try {
    // An index equal to the count is valid and appends.
    if (index < 0 || index > GetCount()) {
        DbgMsg(kDWarn) << "FPDCODataInterface::InsertDCO: pos " << index << " > m_dataArr.size() " << GetCount();
        return kErrBadArg;
    }
    m_isUpToDate = false;
    m_records.insert(m_records.begin() + index, record);
    // Retained only after the insertion, so that the count is unchanged when memory runs out.
    record->Retain();
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

void FPDCODataInterface::ClearDCO(int32_t index) {
    m_isUpToDate = false;
    if (FPDCOData* record = GetDCORecord(index)) record->Release();
    if (index >= 0 && index < GetCount()) m_records[size_t(index)] = nullptr;
}
void FPDCODataInterface::RemoveDCO(int32_t index) {
    // Releases the record first, since erasing the pointer alone would leak it.
    ClearDCO(index);
    if (index >= 0 && index < GetCount()) m_records.erase(m_records.begin() + index);
}
void FPDCODataInterface::RemoveAll() {
    for (int32_t i = GetCount(); i-- > 0;) ClearDCO(i);
    m_records.clear();
}

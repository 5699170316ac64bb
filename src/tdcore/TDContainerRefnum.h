// Refnums whose objects hold typed values, such as queues. Their ids are of the class TDContainerOMIdBaseImp.
#pragma once
#include "tdcore/TDRefnumImp.h"

class TDContainerRefnumImp : public TDRefnumImp {
public:
    using TDRefnumImp::TDRefnumImp;
    bool IsValid() const override;  // whether the element type exists and is valid
    void Accept(ITDVisitor& visitor) override;
    bool IsContainerRefnum() const override { return true; }
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;

    const TDImpPtr& ElementTD() const;            // null for none
    MgErr SetElementTD(const TDImpPtr& element);  // shares an interned type, and copies a writable one
    static bool IsKind(const TDImp& type) { return type.IsContainerRefnum(); }
};

const TDImpPtr& RefnumEltTD(const TDImpPtr& type);                  // null for any other type
MgErr SetRefnumEltTD(const TDImpPtr& type,
                     const TDImpPtr& element);  // kErrGeneric unless the type is a writable refnum of these kinds

// Files with records of one type.
class TDDataLogRefnumImp final : public TDRefnumOfKind<TDDataLogRefnumImp, TDContainerRefnumImp> {
    TD_REFNUM_KIND(DataLog, "datalog refnum", IsDataLogRefnum)
    bool ConvertBooleanKind(TDImpPtr* result, bool toOld) override;  // converts the record type
    bool DataLogRefnumQuery() const override { return ElementTD().IsValid(); }
};

// Refnums of objects with a name. Converted to strings, their values become that name.
class TDNamedSyncRefnumImp : public TDContainerRefnumImp {
public:
    using TDContainerRefnumImp::TDContainerRefnumImp;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    bool IsSyncRefnum() const override { return true; }
};
class TDNotifierRefnumImp final : public TDRefnumOfKind<TDNotifierRefnumImp, TDNamedSyncRefnumImp> {
    TD_REFNUM_KIND(Notifier, "notifier refnum", IsNotifierRefnum)
};
class TDQueueRefnumImp final : public TDRefnumOfKind<TDQueueRefnumImp, TDNamedSyncRefnumImp> {
    TD_REFNUM_KIND(Queue, "queue refnum", IsQueueRefnum)
};

class TDUserEventRefnumImp final : public TDRefnumOfKind<TDUserEventRefnumImp, TDContainerRefnumImp> {
    TD_REFNUM_KIND(UserEvent, "user event refnum", IsUserEventRefnum)
    bool IsSyncRefnum() const override { return true; }
};

class TDFIFORefnumImp final : public TDRefnumOfKind<TDFIFORefnumImp, TDContainerRefnumImp> {
    TD_REFNUM_KIND(FIFO, nullptr, IsFIFORefnum)
    void Dump(const char* prefix) const override { TDContainerRefnumImp::Dump(prefix); }
    bool IsSyncRefnum() const override { return true; }
};

// References to values. External ones refer to data that the engine doesn't own. Saved body: as for refnums | u8
// external.
class TDDataValueRefnumImp final : public TDRefnumOfKind<TDDataValueRefnumImp, TDContainerRefnumImp> {
    TD_REFNUM_KIND(DataValue, "Data Value refnum", IsDataValueRefnum)
    uint32_t ComputeHash() const override;
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsSyncRefnum() const override { return true; }

    bool IsExternal() const { return m_external; }  // true only in types from saved records

private:
    bool m_external = false;
};

// Objects of a program: applications, VIs, controls and others. TDQXObjOMIdImp describes their classes.
class TDQXObjRefnumImp final : public TDRefnumOfKind<TDQXObjRefnumImp, TDContainerRefnumImp> {
    TD_REFNUM_KIND(QXObj, "QX object refnum", IsQXObjRefnum)
    static TDOMIdImpPtr DefaultOMId();
#define TD_ASK_ID(name, question) \
    bool name() const override { return OMId() && OMId()->question(); }
    TD_ASK_ID(QXObjRefnumQuery1, IsClass1)
    TD_ASK_ID(QXObjRefnumQuery2, IsClass138)
    TD_ASK_ID(QXObjRefnumQuery3, IsKindOfClass2)
    TD_ASK_ID(QXObjRefnumOMIdQuery, IsStrictFunctionType)
    TD_ASK_ID(QXObjRefnumQuery5, ClassAllowsStrictType)
    TD_ASK_ID(QXObjRefnumQuery6, IsStrictType)
    TD_ASK_ID(QXObjRefnumQuery7, IsKindOfClassGroup1)
    TD_ASK_ID(QXObjRefnumQuery8, IsKindOfClassGroup2)
#undef TD_ASK_ID
    bool HasFunctionExtra() const override { return ElementTD().HasFunctionExtra(); }
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;
    bool QXObjRefnumTailQuery() const { return OMId() && OMId()->IsKindOfClass91(); }
};

void RegisterContainerRefnumFactories();  // called by RegisterRefnumFactories

// Functions with TDW or WithType in their names answer a new writable type, the others an interned one. Null when
// memory runs out.
TDImpPtr MakeContainerRefnumTDW(uint16_t kind,
                                const TDImpPtr& element);  // any kind except objects; element may be null
TDImpPtr MakeDataLogRefnumTD(const TDImpPtr& record);
TDImpPtr MakeDataLogRefnumTDW(const TDImpPtr& record);
TDImpPtr MakeUserEventRefnumTD(const TDImpPtr& eventData);
TDImpPtr MakeQXObjRefnumTD();  // for the class of all objects
TDImpPtr MakeQXObjRefnumTDW(uint16_t classId);
TDImpPtr MakeQXObjRefnumTDWithType(uint16_t classId, const TDImpPtr& type, const char* name);  // type void: none

TDRead<TDQXObjRefnumImp> CanonicalQXObjRefnumTDR(const TDImpPtr& type);      // null for any other type
TDWrite<TDDataLogRefnumImp> WritableDataLogRefnumCopy(const TDImpPtr& type);  // a new type; null for any other type
TDOMIdRead<TDOMIdImp> GetOMIdTDR(const TDImpPtr& type);                      // null for none
TDOMIdWrite<TDOMIdImp> GetOMIdTDW(const TDImpPtr& type);                     // null for none, and for a shared id

// The application context in which this thread converts refnums to names; 0 for none. Queues and notifiers of other
// contexts have no name there. So code that makes texts for people sets the context of the program to which the values
// belong.
uint64_t GetRefnumConversionContext();
class RefnumConversionContext {  // sets the context while it exists
public:
    explicit RefnumConversionContext(uint64_t context);
    ~RefnumConversionContext();
    RefnumConversionContext(const RefnumConversionContext&) = delete;
    RefnumConversionContext& operator=(const RefnumConversionContext&) = delete;

private:
    const uint64_t m_before;
};

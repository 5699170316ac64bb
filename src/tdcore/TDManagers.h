// The interfaces through which types and typed values reach the managers above them. The type services install them at
// start-up, before values are handled; until then the getters answer null. The order of the virtual functions is fixed.
#pragma once
#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

// Refnum objects: by reference, or by cookie where the value holds one.
class IReferenceManagerForTDCore {
public:
    virtual uint32_t RefObjNameLength(const void* value) = 0;
    virtual uint32_t RefObjNameLengthByCookie(const void* value) = 0;
    virtual MgErr CopyRefObjName(const void* value, LStrHandle* name, int32_t strlen) = 0;  // the string type's length class
    virtual MgErr CopyRefObjNameByCookie(const void* value, LStrHandle* name, int32_t strlen) = 0;
    virtual MgErr FindRefObjTDR(const LStr* name, void* value, const TDImpPtr& type) = 0;
    virtual MgErr FindRefObjTDRCookie(const LStr* name, void* value, const TDImpPtr& type) = 0;
    virtual size_t WriteRefObjName(const void* value, QXDataWriter& writer) = 0;  // as a long string; the bytes written
    virtual size_t WriteRefObjNameByCookie(const void* value, QXDataWriter& writer) = 0;
    virtual bool UDRefnumDataIsCookie() = 0;  // a setting: user-defined refnum values are 8 bytes, a cookie

protected:
    ~IReferenceManagerForTDCore() = default;
};
void SetReferenceManagerForTDCore(IReferenceManagerForTDCore* manager);
IReferenceManagerForTDCore* GetReferenceManagerForTDCore();

// The classes of refnums and their sessions.
class IObjectManagerForTDCore {
public:
    // Mode 1 writes what the class saves for the value's session, mode 0 answers its size.
    virtual int32_t FlattenSessionData(const TDImpPtr& type, const void* value, int32_t mode, void* transferContext,
                                       QXDataWriter& writer, uint32_t transferWord, size_t sizeSoFar) = 0;
    virtual bool WriteSavedSessionData(const TDImpPtr& type, const void* value, void* transferContext,
                                       QXDataWriter& writer, uint32_t transferWord) = 0;
    virtual MgErr GMRegisterSesnTDR(uint64_t* session, void* value, const TDImpPtr& type) = 0;
    virtual MgErr CookieToSession(const void* value, uint64_t* session) = 0;
    virtual bool HasClassHierarchy(const TDOMIdImpPtr& id) = 0;
    virtual bool IsAncestor(const TDOMIdImpPtr& a, const TDOMIdImpPtr& b) = 0;  // b's class is among a's ancestors
    virtual uint32_t ClassState(const TDOMIdImpPtr& id) = 0;
    virtual bool AreClassesRelated(const TDOMIdImpPtr& a, const TDOMIdImpPtr& b) = 0;
    virtual MgErr GetParentClassOMId(const TDOMIdImpPtr& id, TDOMIdImpPtr* parent) = 0;
    virtual bool HasCompatibleParent(const TDImpPtr& a, const TDImpPtr& b) = 0;
    virtual bool QueryClassFlag(const TDOMIdImpPtr& id) = 0;
    virtual MgErr UnflattenSessionData(const TDImpPtr& type, void* value, QXDataReader& reader) = 0;

protected:
    ~IObjectManagerForTDCore() = default;
};
void SetObjectManagerForTDCore(IObjectManagerForTDCore* manager);
IObjectManagerForTDCore* GetObjectManagerForTDCore();

// The classes of panel, VI and application objects.
struct QXObjClassRecord;
class IQXObjectManagerForTDCore {
public:
    virtual bool ClassExistsInVersion(uint32_t version, int32_t classId) = 0;
    virtual bool ComparesClassStructure(int32_t classId) = 0;
    virtual bool IsA(int32_t classId, int32_t ancestorId) = 0;
    virtual const QXObjClassRecord* FindClassRecord(int32_t classId) = 0;  // null for an unknown class
    virtual bool AllowsStrictType(int32_t classId) = 0;

protected:
    ~IQXObjectManagerForTDCore() = default;
};
void SetQXObjectManagerForTDCore(IQXObjectManagerForTDCore* manager);
IQXObjectManagerForTDCore* GetQXObjectManagerForTDCore();

// Measurement data: what differs between flavors and no cluster type can say.
class IMDTBase {
public:
    virtual int16_t GetFlavor() const = 0;
    virtual MgErr InflateDefData(void* data, bool initialised) = 0;
    virtual bool IsDefaultData(const void* data) = 0;
    virtual const TDImpPtr& GetArrayTDR() const = 0;  // a one-dimensional array of the flavor
    virtual const TDImpPtr& GetTDR() const = 0;
    virtual uint32_t DataShape(uint32_t selector) = 0;
    virtual TDImpPtr GetElementTDR() const = 0;  // of its samples; null for flavors without
    // Called on the destination's flavor.
    virtual MgErr CopyConvert(const IMDTBase& sourceClass, const void* source, void* destination, uint32_t flags) = 0;
    virtual const char* GetName() const = 0;
    virtual ~IMDTBase() = default;
    virtual const TDImpPtr& GetClusterTDR() const = 0;  // the layout of its values
};
class IMDTManagerForTDCore {
public:
    virtual IMDTBase* GetMDTClass(int16_t flavor) = 0;  // null for an unknown one
    // Kinds are flavors. For dynamic data a type outside measurement data is given as its negated type code.
    virtual MgErr CopyConvertMeasureData(const void* source, void* destination, int16_t sourceKind,
                                         int16_t destinationKind, uint32_t flags) = 0;
    virtual MgErr CopyConvertDynamicData(const void* source, void* destination, int16_t sourceKind,
                                         int16_t destinationKind, uint32_t flags) = 0;

protected:
    ~IMDTManagerForTDCore() = default;
};
// tdcore/Above.h has the manager.

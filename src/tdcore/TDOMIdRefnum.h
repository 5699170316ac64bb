// Refnums of sessions: with instruments, and of classes that the object manager loads. Values are a pointer or a
// cookie, of 8 bytes. Sessions of tag refnums have names, which represent them in saved data.
#pragma once
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDUserData.h"

class TDRCRefnumImp : public TDRefnumImp {
public:
    using TDRefnumImp::TDRefnumImp;

    uint32_t ComputeHash() const override;
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t ShapeCode(uint32_t selector) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    void Accept(ITDVisitor& visitor) override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsRCRefnum() const override { return true; }
    uint64_t GetContext() const override { return m_context; }
    void SetContext(uint64_t context) override;
    bool HasContext() const override { return true; }
    MgErr SetOMId(const TDOMIdImpPtr& id) override;

    // With a tag type, these are that type's user data.
    const QxVariant* GetUserData() const;
    MgErr SetUserData(const QxVariant* data);  // copies the data
    MgErr SetTagTD(const TDImpPtr& tag);       // for tag refnums
    static bool IsKind(const TDImp& type) { return type.IsRCRefnum(); }

protected:
    void DumpFields(const char* prefix) const override;

private:
    MgErr CopyFields(TDRCRefnumImp& copy) const;
    bool SavesNames(uint32_t version) const;
    bool HasSameUserData(const TDRCRefnumImp& other) const;
    uint32_t CompareUserData(const TDRCRefnumImp& other, uint32_t options, uint32_t result) const;
    void MoveUserDataToTag();

    uint64_t m_context = 0;  // the application context of the type; never saved
    TDUserData m_userData;
};

class TDIORefnumImp : public TDRCRefnumImp {
public:
    using TDRCRefnumImp::TDRCRefnumImp;
    void Accept(ITDVisitor& visitor) override;
    bool IsIORefnum() const override { return true; }
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;
    static bool IsKind(const TDImp& type) { return type.IsIORefnum(); }
};

class TDUDRefnumImp : public TDRCRefnumImp {
public:
    using TDRCRefnumImp::TDRCRefnumImp;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    void Accept(ITDVisitor& visitor) override;
    bool IsUDRefnum() const override { return true; }
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;
    static bool IsKind(const TDImp& type) { return type.IsUDRefnum(); }
};

class TDTevrinRefnumImp final : public TDRefnumOfKind<TDTevrinRefnumImp, TDIORefnumImp> {
    TD_REFNUM_KIND(Tevrin, "TEVRIN refnum", IsTevrinRefnum)
    static TDOMIdImpPtr DefaultOMId();
};

class TDVisaRefnumImp final : public TDRefnumOfKind<TDVisaRefnumImp, TDIORefnumImp> {
    TD_REFNUM_KIND(Visa, "Visa refnum", IsVisaRefnum)
    static TDOMIdImpPtr DefaultOMId();
    bool IsTagRefnum() const override { return true; }
};

class TDIVIRefnumImp final : public TDRefnumOfKind<TDIVIRefnumImp, TDIORefnumImp> {
    TD_REFNUM_KIND(IVI, "IVI refnum", IsIVIRefnum)
    bool IsTagRefnum() const override { return true; }
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;
};

class TDUserDefinedRefnumImp final : public TDRefnumOfKind<TDUserDefinedRefnumImp, TDUDRefnumImp> {
    TD_REFNUM_KIND(UserDefined, "user defined refnum", IsUserDefinedRefnum)
    static TDOMIdImpPtr DefaultOMId();
    bool IsFPGAInterfaceDynamicRefnum() const override;
    bool CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void* source, void* destination,
                                      uint32_t options, MgErr* result) const override;
};

class TDUserDefinedTagRefnumImp : public TDRefnumOfKind<TDUserDefinedTagRefnumImp, TDUDRefnumImp> {
    TD_REFNUM_KIND(UserDefinedTag, "user defined tag refnum", IsUDTagRefnum)
    static TDOMIdImpPtr DefaultOMId();
    bool IsTagRefnum() const override { return true; }
};

// Tag refnums whose saved data also contain what the class's library needs to make the session again.
class TDUserDefinedTagFlattenRefnumImp final : public TDRefnumOfKind<TDUserDefinedTagFlattenRefnumImp, TDUDRefnumImp> {
    TD_REFNUM_KIND(UserDefinedTagFlatten, "user defined tag flatten refnum",
                   IsUserDefinedTagFlattenRefnum)
    static TDOMIdImpPtr DefaultOMId();
    bool IsTagRefnum() const override { return true; }
};

// Tasks: user-defined tag refnums whose id has the name "QUARV".
class TDPlivexRefnumImp final : public TDRefnumOfKind<TDPlivexRefnumImp, TDUserDefinedTagRefnumImp> {
    TD_REFNUM_KIND(UserDefinedTag, "Plivex refnum", IsPlivexRefnum)
    static TDOMIdImpPtr DefaultOMId();
};

// Refnums with an id of their own, and with 4-byte values without context or user data.

class TDCallbackRefnumImp final : public TDRefnumOfKind<TDCallbackRefnumImp, TDRefnumImp> {
    TD_REFNUM_KIND(Callback, "callback refnum", IsCallbackRefnum)
    static TDOMIdImpPtr DefaultOMId();
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;
};

class TDEventRegRefnumImp final : public TDRefnumOfKind<TDEventRegRefnumImp, TDRefnumImp> {
    TD_REFNUM_KIND(EventReg, "event registration refnum", IsEventRegRefnum)
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;
};

class TDAutoRefnumImp final : public TDRefnumOfKind<TDAutoRefnumImp, TDRefnumImp> {
    TD_REFNUM_KIND(Auto, "automation refnum", IsAutoRefnum)
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;
};

// CmpOMId for refnums whose classes have parents, which the options may accept.
uint32_t CmpClassOMId(const TDRefnumImp& refnum, const TDRefnumImp& other, uint32_t options);

// Registers the types in this file; called by RegisterRefnumFactories.
void RegisterOMIdRefnumFactories();
TDImpPtr NewUserDefinedTagRefnum(TDDataReader& reader);  // the record's kind has been read

bool IsStaticAutoRefnum(const TDImpPtr& type);          // true for an automation refnum with a fixed class
const TDImpPtr& GetRefnumDataTD(const TDImpPtr& type);  // the tag type in the id of a tag refnum; null for none

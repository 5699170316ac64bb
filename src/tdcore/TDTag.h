// Tags: named references to I/O resources. Their values are the names, and the type tells the kind of resource.
#pragma once
#include "tdcore/SharedTDs.h"
#include "tdcore/TDStringBaseImp.h"
#include "tdcore/TDUserData.h"

constexpr uint32_t kTagUserDefined = 5, kTagPlivexTask = 15, kLastTagType = 23;

class TDTagBaseImp : public TDStringBaseImp {
public:
    explicit TDTagBaseImp(uint32_t tagType, int32_t strlen = kVariable) : TDStringBaseImp(strlen), m_tagType(tagType) {}

    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCTag; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;  // the factory has read the length and the tag type
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsTag() const override { return true; }
    uint64_t GetContext() const override { return m_context; }
    void SetContext(uint64_t context) override;
    bool HasContext() const override { return true; }

    uint32_t TagType() const { return m_tagType; }
    void SetTagType(uint32_t tagType);  // not for changes to or from the user-defined type
    const QxVariant* UserData() const { return m_userData.Get(); }
    MgErr SetUserData(const QxVariant* data);
    static bool IsKind(const TDImp& type) { return type.IsTag(); }

protected:
    uint32_t CompareTagTypes(const TDImp& other, uint32_t options) const;
    uint32_t CompareUserData(const TDImp& other, uint32_t options, uint32_t result) const;

private:
    MgErr CopyFields(TDImp& target) const;
    uint32_t m_tagType;
    uint64_t m_context = 0;
    TDUserData m_userData;
};

class TDTagImp final : public TDTagBaseImp {
public:
    explicit TDTagImp(uint32_t tagType = 0, int32_t strlen = kVariable) : TDTagBaseImp(tagType, strlen) {}
    TDImpPtr MakeNew() const override;
    void Accept(ITDVisitor& visitor) override;
};

class TDUserDefinedTagImp final : public TDTagBaseImp {
public:
    explicit TDUserDefinedTagImp(const TDNameImpPtr& className, int32_t strlen = kVariable);
    ~TDUserDefinedTagImp() override;

    uint32_t ComputeHash() const override;
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    TDImpPtr MakeNew() const override;  // copies the class name
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsUserDefinedTag() const override { return true; }

    ConstPStr ClassName() const;  // null for none
    void SetClassName(const TDNameImpPtr& className);
    static bool IsKind(const TDImp& type) { return type.IsUserDefinedTag(); }

private:
    int32_t CompareNames(const TDUserDefinedTagImp& other) const;
    TDNameImpPtr m_className;  // null, or a name with text
};

using TDRTagBase = TDRead<TDTagBaseImp>;

void RegisterTagFactory();  // called when the type manager starts

TDImpPtr MakeTagTDWithName(uint32_t tagType, const char* name);  // interned
TDImpPtr MakeUserDefinedTagTD(ConstPStr className);              // interned
TDImpPtr NewUserDefinedTagTD(ConstPStr className);               // writable

// These accept any type, and answer 0, null or false unless it is a tag. Setters answer 1 unless it is a writable tag.
uint32_t TagType(const TDImpPtr& type);
void SetTagType(const TDImpPtr& type, uint32_t tagType);
const QxVariant* TagUserData(const TDImpPtr& type);
MgErr SetTagUserData(const TDImpPtr& type, const QxVariant* data);  // copies the data
bool HasTagClassName(const TDImpPtr& type);
ConstPStr TagClassName(const TDImpPtr& type);  // null for none
MgErr SetTagClassName(const TDImpPtr& type, ConstPStr name);  // null removes the name
MgErr SetTagClassNameC(const TDImpPtr& type, const char* name);
bool TryGetContext(const TDImpPtr& type, uint64_t* context);  // false for 0 and for all ones

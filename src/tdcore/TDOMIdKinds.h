// The ids of most refnum kinds. They hold the kind alone; or a class of sessions, with a tag type for their names; or
// the type of the values in the refnum's object.
#pragma once
#include "tdcore/TDOMIdImp.h"

class QxVariant;

class TDOMIdText {  // null, or a C text that it owns
public:
    explicit TDOMIdText(const char* text) { Set(text); }
    TDOMIdText(const TDOMIdText&) = delete;
    TDOMIdText& operator=(const TDOMIdText&) = delete;
    ~TDOMIdText() { delete[] m_text; }
    MgErr Set(const char* text);  // when memory runs out, it answers kErrNoMemory and becomes null
    const char* Get() const { return m_text; }
    const char* OrEmpty() const { return m_text ? m_text : ""; }
    bool IsSet() const { return m_text != nullptr; }
    int32_t Compare(const TDOMIdText& other) const;  // compares the bytes; null comes first

private:
    char* m_text = nullptr;
};

// The common part of ids that contain a type. The type is interned and shared, or writable and owned by this id.
class TDTypedOMIdImp : public TDOMIdImp {
public:
    explicit TDTypedOMIdImp(uint16_t kind, const TDImpPtr& type = TDImpPtr()) : TDOMIdImp(kind), m_type(type) {}

    uint32_t ComputeHash() const override;
    bool IsEqual(const TDOMIdImp& other) const override;
    uint32_t InvalidateHash(bool deep) override;
    bool IsValid() const override;
    int32_t CompareOrder(const TDOMIdImp& other) const override;
    int32_t ForEachHeldType(TDVisitProc visit, void* argument, TDDescendProc descend) override;

protected:
    const TDImpPtr& HeldTD() const { return m_type; }
    void ClearHeldTD() { m_type = TDImpPtr(); }
    MgErr SetHeldTD(const TDImpPtr& type);  // shares an interned type, and copies a writable one; kErrBadArg for null
    MgErr FlattenHeldTD(TDDataWriter& writer) const;  // writes the type's record, unless the writer has it
    // The last step of Copy: gives the new id a copy of this id's type. Null when memory runs out.
    TDOMIdImpPtr WithHeldTD(TDTypedOMIdImp* copy, bool canonical) const;

private:
    TDImpPtr m_type;
};

class TDBasicOMIdImp final : public TDOMIdCopies<TDBasicOMIdImp, TDOMIdImp> {
public:
    using TDOMIdCopies::TDOMIdCopies;
    TDOMIdImpPtr Copy(bool canonical) const;
    void Accept(ITDVisitor& visitor) override;
    bool IsBasicOMId() const override { return true; }
    uint32_t OMIdCmp(const TDOMIdImp&, uint32_t) const override { return 0; }
    static bool IsKind(const TDOMIdImp& id) { return id.IsBasicOMId(); }
};

// Sessions. Saved body: class name | u16 whether a tag type follows, and its index. Texts in bodies have a length byte,
// and are padded to an even size.
class TDIOBaseOMIdImp : public TDTypedOMIdImp {
public:
    explicit TDIOBaseOMIdImp(uint16_t kind, const char* className = nullptr)
        : TDTypedOMIdImp(kind), m_className(className) {}

    uint32_t ComputeHash() const override;
    MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const override;
    bool IsEqual(const TDOMIdImp& other) const override;
    void Accept(ITDVisitor& visitor) override;
    MgErr FlattenReferencedTypes(TDDataWriter& writer) const override;
    MgErr FlattenOMId(TDDataWriter& writer) const override;
    MgErr UnflattenOMId(TDDataReader& reader) override;
    int32_t CompareOrder(const TDOMIdImp& other) const override;
    bool IsIOBaseOMId() const override { return true; }
    void Dump(const char* prefix) const override;

    bool HasClassName() const { return m_className.IsSet(); }
    const char* ClassName() const { return m_className.Get(); }
    MgErr SetClassName(const char* name);
    const TDImpPtr& GetTagTD() const { return HeldTD(); }  // the type of the session's name; null for none
    MgErr SetTagTD(const TDImpPtr& type) { return SetHeldTD(type); }
    const QxVariant* GetTagTDUserData() const;  // null without a tag type
    MgErr SetTagTDUserData(const QxVariant* data);
    static bool IsKind(const TDOMIdImp& id) { return id.IsIOBaseOMId(); }

protected:
    bool SameClassName(const TDIOBaseOMIdImp& other) const;  // ignores letter case; a missing name equals an empty one
    uint32_t CompareTags(const TDIOBaseOMIdImp& other) const;

private:
    bool WritesTag(TDDataWriter& writer) const;
    TDOMIdText m_className;
};

class TDIOOMIdImp final : public TDOMIdCopies<TDIOOMIdImp, TDIOBaseOMIdImp> {
public:
    using TDOMIdCopies::TDOMIdCopies;
    TDOMIdImpPtr Copy(bool canonical) const;
    void Accept(ITDVisitor& visitor) override;
    bool IsIOOMId() const override { return true; }
    uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const override;
    static bool IsKind(const TDOMIdImp& id) { return id.IsIOOMId(); }
};

// Sessions of classes that the object manager loads. Saved body: as for sessions | type name.
class TDUserDefinedOMIdImp final : public TDOMIdCopies<TDUserDefinedOMIdImp, TDIOBaseOMIdImp> {
public:
    explicit TDUserDefinedOMIdImp(uint16_t kind, const char* typeName = nullptr, const char* className = nullptr)
        : TDOMIdCopies(kind, className), m_typeName(typeName) {}
    TDOMIdImpPtr Copy(bool canonical) const;

    uint32_t ComputeHash() const override;
    MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const override;
    bool IsEqual(const TDOMIdImp& other) const override;
    void Accept(ITDVisitor& visitor) override;
    MgErr FlattenOMId(TDDataWriter& writer) const override;
    MgErr UnflattenOMId(TDDataReader& reader) override;
    int32_t CompareOrder(const TDOMIdImp& other) const override;
    bool IsUserDefinedOMId() const override { return true; }
    void Dump(const char* prefix) const override;
    uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const override;

    bool HasTypeName() const { return m_typeName.IsSet(); }
    const char* TypeName() const { return m_typeName.Get(); }
    MgErr SetTypeName(const char* name);
    static bool IsKind(const TDOMIdImp& id) { return id.IsUserDefinedOMId(); }

private:
    uint32_t CompareClasses(const TDUserDefinedOMIdImp& other, uint32_t mode, uint32_t state) const;
    TDOMIdText m_typeName;
};

// Queues, data value references, and other refnums whose objects contain typed values. Saved body: u16 whether an
// element type follows, and its index.
class TDContainerOMIdBaseImp : public TDTypedOMIdImp {
public:
    using TDTypedOMIdImp::TDTypedOMIdImp;  // shares the element type, interned or not

    MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const override;
    void Accept(ITDVisitor& visitor) override;
    MgErr FlattenReferencedTypes(TDDataWriter& writer) const override;
    MgErr FlattenOMId(TDDataWriter& writer) const override;
    MgErr UnflattenOMId(TDDataReader& reader) override;
    bool IsContainerBaseOMId() const override { return true; }
    void Dump(const char* prefix) const override;

    const TDImpPtr& GetElementTD() const { return HeldTD(); }  // null for none
    MgErr SetElementTD(const TDImpPtr& type) { return SetHeldTD(type); }
    static bool IsKind(const TDOMIdImp& id) { return id.IsContainerBaseOMId(); }
};

class TDContainerOMIdImp final : public TDOMIdCopies<TDContainerOMIdImp, TDContainerOMIdBaseImp> {
public:
    using TDOMIdCopies::TDOMIdCopies;
    TDOMIdImpPtr Copy(bool canonical) const;
    void Accept(ITDVisitor& visitor) override;
    bool IsContainerOMId() const override { return true; }
    bool IsElementTypeValid() const override { return IsValid(); }
    uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const override;
    static bool IsKind(const TDOMIdImp& id) { return id.IsContainerOMId(); }
};

// Reads the names and the tag of a user-defined class in a record without consuming them. The reader must stand behind
// the kind.
bool PeekOMIdNames(TDDataReader& reader, uint8_t className[256], uint8_t typeName[256]);

void RegisterBasicOMIdFactories();  // registers the factories of the ids in this file

// Interned ids. Null for a kind that doesn't belong to the class.
TDOMIdImpPtr MakeCanonicalBasicOMId(uint16_t kind);
TDOMIdImpPtr MakeCanonicalContainerOMId(uint16_t kind, const TDImpPtr& element);
TDOMIdImpPtr MakeCanonicalIOOMId(uint16_t kind, const char* className);
TDOMIdImpPtr TDSetOMIdFromKind(uint16_t kind, const char* typeName,
                               const char* className);  // user-defined, for any kind
TDOMIdImpPtr MakeEphemeralUserDefinedOMId(uint16_t kind, const char* typeName, const char* className);

// Null for ids of other classes.
const char* IOClassName(const TDOMIdImpPtr& id);
const char* OMIdTypeName(const TDOMIdImpPtr& id);
const TDImpPtr& TagTDOf(const TDOMIdImpPtr& id);
const TDImpPtr& ElementTDOf(const TDOMIdImpPtr& id);

// The attributes of a type descriptor: the label of the value, the type definition to which it belongs, and for numbers
// the item names of an enumeration or a physical unit. Equal attributes are shared, as types are. An attribute is
// filled while it is private, and never changes once it is interned.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "mgcore/Path.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDAttributeRefs.h"

class TDDataReader;
class TDDataWriter;
struct TDBodyCursor;

class TDAttributeImp : public TDRefCountedHashedObj {
public:
    virtual bool IsEqual(const TDAttributeImp& other) const = 0;
    virtual MgErr FlatAttrSize(size_t* size, uint32_t version) const = 0;  // adds the size of what WriteAttr writes
    virtual MgErr WriteAttr(TDDataWriter& writer) const = 0;
    virtual MgErr ReadAttr(TDDataReader& reader) = 0;
    virtual void Dump(const char* prefix) const = 0;
    virtual bool IsName() const { return false; }
    virtual bool IsTypedef() const { return false; }
    virtual bool IsEnum() const { return false; }
    virtual bool IsUnits() const { return false; }
};

class TDNameImp final : public TDAttributeImp {
public:
    TDNameImp() = default;
    TDNameImp(const void* bytes, size_t length);  // takes the first 255 bytes

    uint32_t ComputeHash() const override;
    bool IsEqual(const TDAttributeImp& other) const override;
    MgErr FlatAttrSize(size_t* size, uint32_t version) const override;
    MgErr WriteAttr(TDDataWriter& writer) const override;
    MgErr ReadAttr(TDDataReader& reader) override;
    void Dump(const char* prefix) const override;
    bool IsName() const override { return true; }

    MgErr SetText(const void* bytes, size_t length);  // null, or length 0, removes the text
    MgErr SetText(const std::string& text) { return SetText(text.data(), text.size()); }
    MgErr GetText(std::string* text) const;
    ConstPStr Text() const {  // null for none
        return m_text.empty() ? nullptr : reinterpret_cast<ConstPStr>(m_text.data());
    }
    // 0: equal; 1: only one has text; 2: the texts differ.
    uint32_t CompareNames(const TDNameImp& other) const;
    int32_t OrderNames(const TDNameImp& other) const;

private:
    std::string m_text;  // begins with the length byte; empty without text
};
TDNameImpPtr CopyNameAttr(const TDNameImpPtr& source);
TDNameImpPtr InternName(const TDNameImpPtr& name);

class TDTypedefImp final : public TDAttributeImp {
public:
    explicit TDTypedefImp(uint32_t timeStamp = 0) : m_timeStamp(timeStamp) {}
    ~TDTypedefImp() override;

    uint32_t ComputeHash() const override;
    bool IsEqual(const TDAttributeImp& other) const override;
    MgErr FlatAttrSize(size_t* size, uint32_t version) const override;
    MgErr WriteAttr(TDDataWriter& writer) const override;
    MgErr ReadAttr(TDDataReader& reader) override;
    void Dump(const char* prefix) const override;
    bool IsTypedef() const override { return true; }
    static void SkipFlattened(TDBodyCursor& cursor);  // for the current form of records

    const QualifiedName& Name() const { return m_name; }
    MgErr SetQualifiedName(const QualifiedName& name);
    uint32_t TimeStamp() const { return m_timeStamp; }
    void SetTimeStamp(uint32_t timeStamp);
    Path GetPath() const { return m_path; }  // stays the attribute's; null for none
    MgErr SetPath(Path path);                // copies the path
    // 0x100 when the names differ, or when the time stamps differ and the options don't ignore that.
    uint32_t CompareTypedefs(const TDTypedefImp& other, uint32_t options) const;
    int32_t OrderTypedefs(const TDTypedefImp& other) const;

private:
    QualifiedName m_name;
    uint32_t m_timeStamp;
    Path m_path = nullptr;  // owned
};
TDTypedefImpPtr MakeTypedefAttr(const QualifiedName& name, uint32_t timeStamp);
TDTypedefImpPtr CopyTypedefAttr(const TDTypedefImpPtr& source);
TDTypedefImpPtr InternTypedef(const TDTypedefImpPtr& typedefAttr);

class TDEnumImp final : public TDAttributeImp {
public:
    uint32_t ComputeHash() const override;
    bool IsEqual(const TDAttributeImp& other) const override;
    MgErr FlatAttrSize(size_t* size, uint32_t version) const override;
    MgErr WriteAttr(TDDataWriter& writer) const override;
    MgErr ReadAttr(TDDataReader& reader) override;
    void Dump(const char* prefix) const override;
    bool IsEnum() const override { return true; }

    uint32_t NumItems() const { return static_cast<uint32_t>(m_items.size()); }
    ConstPStr ItemName(uint32_t index) const;  // null for an unknown item
    int32_t IndexOf(ConstPStr name) const;     // the first one of that name; -1 for none
    MgErr AppendItem(const void* bytes, size_t length);  // takes the first 255 bytes; at most 65535 items are possible
    MgErr AppendCString(const char* text);
    MgErr AppendPStr(ConstPStr text);
    MgErr SetItem(const char* text, uint32_t index);
    MgErr RemoveAllItems();
    MgErr Reserve(uint32_t count);
    // Whether names at positions that both have differ. Then values are converted by name.
    bool ItemsDiffer(const TDEnumImp* other) const;
    int32_t OrderEnums(const TDEnumImp& other) const;

private:
    std::vector<std::string> m_items;  // each begins with its length byte
};
TDEnumImpPtr CopyEnumAttr(const TDEnumImpPtr& source);
TDEnumImpPtr InternEnum(const TDEnumImpPtr& attr);

class TDUnitsImp final : public TDAttributeImp {
public:
    uint32_t ComputeHash() const override;
    bool IsEqual(const TDAttributeImp& other) const override;
    MgErr FlatAttrSize(size_t* size, uint32_t version) const override;
    MgErr WriteAttr(TDDataWriter& writer) const override;
    MgErr ReadAttr(TDDataReader& reader) override;
    void Dump(const char* prefix) const override;
    bool IsUnits() const override { return true; }

    // Codes: 0 to 8 are the base units from radians to candelas, 9 is invalid, -1 to -9 are polymorphic units.
    MgErr SetUnit(int32_t code, int16_t exponent);  // exponent 0 removes the unit
    MgErr AddUnit(int32_t code, int16_t delta);
    int16_t GetExponent(int32_t code) const;
    uint32_t NumUnits() const { return static_cast<uint32_t>(m_units.size()); }
    const std::map<int32_t, int16_t>& Units() const { return m_units; }
    bool HasPolymorphicUnit() const;
    int32_t OrderUnits(const TDUnitsImp& other) const;

private:
    std::map<int32_t, int16_t> m_units;  // without exponents of 0
};
TDUnitsImpPtr CopyUnitsAttr(const TDUnitsImpPtr& source);
TDUnitsImpPtr InternUnits(const TDUnitsImpPtr& attr);

class ITDDictionary;
// The dictionaries in which attributes are interned, for garbage collection.
ITDDictionary& GetNameDictionary();
ITDDictionary& GetTypedefDictionary();
ITDDictionary& GetEnumDictionary();
ITDDictionary& GetUnitsDictionary();

// Build an enumeration or a unit step by step: TDWEnum(attr) << "off" << "on". After a reported failure the rest of the
// chain does nothing.
class TDWEnum {
public:
    explicit TDWEnum(TDEnumImpPtr attr) : m_attr(std::move(attr)) {}
    TDWEnum& operator<<(const char* item);
    const TDEnumImpPtr& Get() const { return m_attr; }

private:
    TDEnumImpPtr m_attr;
};
struct TDUnit {
    int32_t code;
    int16_t exponent;
};
class TDWUnits {
public:
    explicit TDWUnits(TDUnitsImpPtr attr) : m_attr(std::move(attr)) {}
    TDWUnits& operator<<(const TDUnit& unit);
    const TDUnitsImpPtr& Get() const { return m_attr; }

private:
    TDUnitsImpPtr m_attr;
};

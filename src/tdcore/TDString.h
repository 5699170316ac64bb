// Strings, paths and pictures.
#pragma once
#include "tdcore/SharedTDs.h"
#include "tdcore/TDStringBaseImp.h"

class TDStringImp final : public TDStringBaseImp {
public:
    explicit TDStringImp(int32_t strlen = kVariable) : TDStringBaseImp(kTCString, strlen) {
        NoteSize(sizeof(LStrHandle));
    }
    TDStringImp(const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr, int32_t strlen)
        : TDStringBaseImp(name, typedefAttr, strlen, kTCString) {
        NoteSize(sizeof(LStrHandle));
    }
    uint16_t TypeCode() const override { return kTCString; }
    TDImpPtr MakeNew() const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsStringOrSubString() const override { return true; }
    bool IsString() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsString(); }
};

class TDPictImp final : public TDStringBaseImp {  // a recorded drawing, stored like the bytes of a string
public:
    using TDStringBaseImp::TDStringBaseImp;
    uint16_t TypeCode() const override { return kTCPict; }
    TDImpPtr MakeNew() const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsPict() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsPict(); }
};

// Compares a string type with another type; also used for sub-strings.
uint32_t CompareStringTypes(const TDStringBaseImp& type, const TDImp& other, uint32_t options);
// The same for paths and pictures, which match only their own kind.
uint32_t CompareTextTypes(const TDStringBaseImp& type, const TDImp& other, uint32_t options);
// The part of a comparison that results from different lengths: 8 for the difference, 0x80000 when text may be cut.
uint32_t CompareTextLengths(const TDStringBaseImp& type, const TDStringBaseImp& other, uint32_t options);
void DumpStringKind(const TDStringBaseImp& type, const char* prefix, const char* kind);

void RegisterStringFactories();  // called when the type manager starts

TDImpPtr MakePictTD(const char* name = nullptr, int32_t strlen = -1);
const TDImpPtr& GetPictTDR();
int32_t StringKind(const TDImpPtr& type);  // the length class; 0 for other types
void SetStringKind(const TDImpPtr& type, int32_t strlen);

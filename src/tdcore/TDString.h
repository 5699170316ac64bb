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

class TDPictImp final : public TDStringBaseImp {  // recorded drawing, held as a string's bytes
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

// How a string's type compares with another; sub-strings share it.
uint32_t CompareStringTypes(const TDStringBaseImp& type, const TDImp& other, uint32_t options);
// The same for kinds that match only themselves: paths and pictures.
uint32_t CompareTextTypes(const TDStringBaseImp& type, const TDImp& other, uint32_t options);
// What their lengths add to the comparison of two different texts: 8 they differ, 0x80000 text may be cut.
uint32_t CompareTextLengths(const TDStringBaseImp& type, const TDStringBaseImp& other, uint32_t options);
void DumpStringKind(const TDStringBaseImp& type, const char* prefix, const char* kind);

void RegisterStringFactories();  // when the type manager starts

TDImpPtr MakePictTD(const char* name = nullptr, int32_t strlen = -1);
const TDImpPtr& GetPictTDR();
int32_t StringKind(const TDImpPtr& type);  // the length class; 0 for what is no text
void SetStringKind(const TDImpPtr& type, int32_t strlen);

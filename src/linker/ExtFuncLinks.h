// Functions of external libraries that programs call.
#pragma once
#include <string>

#include "linker/DSLinkRefs.h"
#include "qxrt/ExternalCode.h"

// One for each function that any program calls. It is broken while its library or the function in it is missing.
class ExtFuncLinkObj final : public LinkObj {
public:
    // The name of the identity is that of the linker, its path that of the library.
    explicit ExtFuncLinkObj(const LinkIdentity& identity) : LinkObj(identity) {}
    uint32_t GetType() const override { return FourCC("XFun"); }
    // The library where the path says, or else where programs are searched, or where the system's loader finds it.
    MgErr LoadLibrary(const std::string& library, const std::string& function, LoadState& load);
    ExtLib_t* GetLibrary() const { return m_library; }

private:
    ~ExtFuncLinkObj() override;
    bool FindOwnErrors() override { return !m_function; }

    ExtLib_t* m_library = nullptr;
    ExtProc m_function = nullptr;
};

class DSToExtFuncLinkRef final : public DataSpaceLinkRef {
public:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    uint32_t GetType() const override { return FourCC("DSEF"); }
    uint32_t GetRefeeType() const override { return FourCC("XFun"); }

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    bool AffectsRefer() const override { return true; }
    void PatchOffset(DataSpace& dataSpace, int32_t offset) override;
};

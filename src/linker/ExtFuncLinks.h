// Functions of external libraries that programs call.
#pragma once
#include <string>

#include "linker/DSLinkRefs.h"
#include "qxrt/ExternalCode.h"

struct DSHeader;

// What the compiler made for a node that calls a function: the offset of its state in the data space, and the names of
// the function and of three that its library may have: called before the program may run, when it may no more, and when
// the call is aborted. The first name is only there when the program says the library's path while it runs.
struct ExtFuncNode {
    int32_t state;
    uint32_t reserved;
    LStrHandle function, callbacks[3];
};
static_assert(sizeof(ExtFuncNode) == 40);
struct ExtFuncState {
    ExtProc function, callbacks[3];
    uint32_t hooks;
    void* instanceData;  // of the callbacks
    Path path;           // of the library
    ExtLib_t* library;   // when the node has loaded it itself
    ExtProc status;      // tells of the library's own errors
    uint32_t asksStatus;
    MgErr statusCode;
    LStrHandle statusText;
};
static_assert(sizeof(ExtFuncState) == 88 && offsetof(ExtFuncState, path) == 48 &&
              offsetof(ExtFuncState, status) == 64 && offsetof(ExtFuncState, statusText) == 80);
constexpr char kExtStatusFunction[] = "QXDLLStatus";
// The shared block of a program has the values that never change. Null when this isn't there.
const ExtFuncNode* SharedNodeAt(const DSHeader* program, int32_t offset);

// One for each function that any program calls. It is broken while its library or the function in it is missing, unless
// the program runs on a real-time target, which may have it.
// Libraries of one name in different folders have functions of their own.
class ExtFuncLinkObj final : public LinkObj {
public:
    // The name of the identity is that of the linker, its path that of the library.
    explicit ExtFuncLinkObj(const LinkIdentity& identity) : LinkObj(identity) {}
    uint32_t GetType() const override { return FourCC("XFun"); }
    // The library where the path says, or else where programs are searched, or where the system's loader finds it.
    MgErr LoadLibrary(const std::string& library, const std::string& function, LoadState& load);
    bool IsThatOf(const LinkIdentity& wanted) const;  // of the same name
    ExtLib_t* GetLibrary() const { return m_library; }
    ExtProc GetFunction() const { return m_function; }

private:
    ~ExtFuncLinkObj() override;
    bool FindOwnErrors() override;
    bool MayBeElsewhere() const;  // real-time targets have libraries that aren't here

    ExtLib_t* m_library = nullptr;
    ExtProc m_function = nullptr;
};

class DSToExtFuncLinkRef final : public DataSpaceLinkRef {
public:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    uint32_t GetType() const override { return FourCC("DSEF"); }
    uint32_t GetRefeeType() const override { return FourCC("XFun"); }
    bool MayReferTo(const LinkObj& object) const override;

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    bool AffectsRefer() const override { return true; }
    void PatchOffset(DataSpace& dataSpace, int32_t offset) override;
    void ReleaseOffset(DataSpace& dataSpace, int32_t offset) override;
    ExtFuncState* StateAt(DataSpace& dataSpace, int32_t offset, const ExtFuncNode** node) const;
};

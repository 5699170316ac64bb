// Functions of external libraries that programs call.
#pragma once
#include <string>

#include "linker/DSLinkRefs.h"
#include "qxrt/ExternalCode.h"

struct DSHeader;

// What the compiler has made for a node that calls a function: the offset of the node's state in the data space, the
// name of the function, and those of three callbacks that its library may have. They are called before the program may
// run, when it can't run any more, and when the call is aborted. The function is only named here when the program gives
// the library's path while it runs.
struct ExtFuncNode {
    int32_t state;
    uint32_t reserved;
    LStrHandle function, callbacks[3];
};
static_assert(sizeof(ExtFuncNode) == 40);
struct ExtFuncState {
    ExtProc function, callbacks[3];
    uint32_t hooks;
    void* instanceData;  // for the callbacks
    Path path;           // the library's path
    ExtLib_t* library;   // set when the node has loaded the library itself
    ExtProc status;      // a function that tells of the library's own errors
    uint32_t asksStatus;
    MgErr statusCode;
    LStrHandle statusText;
};
static_assert(sizeof(ExtFuncState) == 88 && offsetof(ExtFuncState, path) == 48 &&
              offsetof(ExtFuncState, status) == 64 && offsetof(ExtFuncState, statusText) == 80);
constexpr char kExtStatusFunction[] = "QXDLLStatus";
// The node in the program's shared block, which holds values that never change. Null when there is none.
const ExtFuncNode* SharedNodeAt(const DSHeader* program, int32_t offset);

// A function that programs call. It is broken while its library is missing, or the function in it, unless the program
// runs on a real-time target, which may have the library. Libraries with the same name in different folders have
// functions of their own.
class ExtFuncLinkObj final : public LinkObj {
public:
    // identity: its name is the linker's name of the function, its path that of the library.
    explicit ExtFuncLinkObj(const LinkIdentity& identity) : LinkObj(identity) {}
    uint32_t GetType() const override { return FourCC("XFun"); }
    // Loads the library from its path, else from the folders where programs are searched, or by the system's loader.
    MgErr LoadLibrary(LoadState& load);
    // The library may have been installed since another program has missed it: then both get the function.
    void LookAgain(LoadState& load);
    bool IsThatOf(const LinkIdentity& wanted) const;  // the function has that name
    ExtLib_t* GetLibrary() const { return m_library; }
    ExtProc GetFunction() const { return m_function; }
    // What the system had against a library that was there, such as one for another processor; or empty.
    const std::string& GetRefusal() const { return m_refusal; }

private:
    ~ExtFuncLinkObj() override;
    bool FindOwnErrors() override;
    bool MayBeElsewhere() const;  // real-time targets have libraries that aren't here

    ExtLib_t* m_library = nullptr;
    ExtProc m_function = nullptr;
    std::string m_refusal;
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

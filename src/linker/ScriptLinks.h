// The servers that run the text of script nodes, one for each language: libraries in the folder "script".
#pragma once
#include "linker/DSLinkRefs.h"
#include "qxrt/ExternalCode.h"

// The functions that a server exports, each with "qxsn" in front of its name. Those that can fail answer 1 for success,
// and write the text of an error into a buffer of kScriptErrorSize bytes. For values, only the ...Ex functions get such
// a buffer.
#define QX_SCRIPT_ENTRIES(ENTRY)                                                                                \
    ENTRY(ImplementsVersion, int32_t, (int32_t version))                                                        \
    ENTRY(InitNew, uint64_t, (int32_t on))                                                                      \
    ENTRY(Cleanup, void, (uint64_t instance))                                                                   \
    ENTRY(SetScript, int32_t, (uint64_t instance, LStrHandle * script))                                         \
    ENTRY(Execute, int32_t, (uint64_t instance, int32_t * line, int32_t * column, char* error))                 \
    ENTRY(GetScriptName, void, ())                                                                              \
    ENTRY(ServerSupportTypes, void, (int32_t * first, int32_t * second, int32_t * third))                       \
    ENTRY(SetQarnixData, int32_t, (uint64_t instance, void* data, const char* name, void* type))                \
    ENTRY(GetQarnixData, int32_t, (uint64_t instance, void* data, const char* name, void* type))                \
    ENTRY(EditScript, void, ())                                                                                 \
    ENTRY(FinishEdit, void, ())                                                                                 \
    ENTRY(BringEditWinToFront, void, ())                                                                        \
    ENTRY(Compile, void, ())                                                                                    \
    ENTRY(GetScript, void, ())                                                                                  \
    ENTRY(FirstImplementedVersion, int32_t, ())                                                                 \
    ENTRY(LastImplementedVersion, int32_t, ())                                                                  \
    ENTRY(BeginExecute, void, (uint64_t instance))                                                              \
    ENTRY(EndExecute, void, (uint64_t instance))                                                                \
    ENTRY(SetQarnixDataEx, int32_t, (uint64_t instance, void* data, const char* name, void* type, char* error)) \
    ENTRY(GetQarnixDataEx, int32_t, (uint64_t instance, void* data, const char* name, void* type, char* error))
constexpr size_t kScriptErrorSize = 16384;

class ScriptDLLObj final : public LinkObj {
public:
    // Loads the server that the identity names. Null and an error when that fails, or the name can't be that of a file
    // in the folder.
    static ScriptDLLObj* Create(MgErr* err, const LinkIdentity& identity, LoadState* load);
    static PathRef GetFolder();
    uint32_t GetType() const override { return FourCC("SFTB"); }

#define ENTRY(name, result, arguments) result(*name) arguments = nullptr;  // null when the library lacks the function
    QX_SCRIPT_ENTRIES(ENTRY)
#undef ENTRY
    int32_t supportedTypes[3] = {};

private:
    ScriptDLLObj(const LinkIdentity& identity, ExtLib_t* library);
    ~ScriptDLLObj() override;

    ExtLib_t* const m_library;
};

class DSToScriptLinkRef final : public DataSpaceLinkRef {
public:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    uint32_t GetType() const override { return FourCC("DSSC"); }
    uint32_t GetRefeeType() const override { return FourCC("SFTB"); }

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override { return ScriptDLLObj::Create(err, GetIdentity(), &load); }
    void PatchOffset(DataSpace& dataSpace, int32_t offset) override;  // writes the address of the server
};

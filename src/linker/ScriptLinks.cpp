/*
 * Loads the library that runs one language's script nodes and hands its address to data spaces.
 * Create turns the identity's name into a path in the script folder, loads the library and builds
 * the object, whose constructor fills the table of entry points. PatchOffset later writes the
 * object's address into a slot of a data space.
 */
#include "linker/ScriptLinks.h"

#include "archives/PseudoPaths.h"
#include "linker/FileLocator.h"
#include "mgcore/PathRef.h"

static constexpr char kFolder[] = "script", kExtension[] = "so";

PathRef ScriptDLLObj::GetFolder() {
    return RealPath(CreatePseudoPath(kPseudoResource, kFolder));
}

ScriptDLLObj::ScriptDLLObj(const LinkIdentity& identity, ExtLib_t* library) : LinkObj(identity), m_library(library) {
    // A failed lookup leaves the entry null, so an entry must be tested before it is called.
    const auto find = [library]<class Entry>(const char* name, Entry* entry) {
        ExtProc function = nullptr;
        if (!LoadExternalFunc(name, library, &function)) *entry = reinterpret_cast<Entry>(function);
    };
#define ENTRY(name, result, arguments) find("qxsn" #name, &name);
    QX_SCRIPT_ENTRIES(ENTRY)
#undef ENTRY
    if (ServerSupportTypes) ServerSupportTypes(&supportedTypes[0], &supportedTypes[1], &supportedTypes[2]);
}
ScriptDLLObj::~ScriptDLLObj() {
    UnloadExternalLib(m_library);
}

ScriptDLLObj* ScriptDLLObj::Create(MgErr* err, const LinkIdentity& identity, LoadState* load) {
    // The name comes from a program: it must be that of a server in the folder, and no other library.
    const std::string name = identity.GetName();
    *err = kErrNotFound;
    if (name.empty() || name.find('/') != std::string::npos || name.find("..") != std::string::npos) return nullptr;
    const AutoPath path(GetFolder().Append(name + "." + kExtension));
    ExtLib_t* library = nullptr;
    *err = LoadExternalLibByPath(path, &library, nullptr);
    if (*err) return nullptr;
    // From here on the object owns the library. It is returned even when Complete reports an
    // error.
    auto* const server = new ScriptDLLObj(identity, library);
    *err = server->Complete(load);
    return server;
}

void DSToScriptLinkRef::PatchOffset(DataSpace& dataSpace, int32_t offset) {
    if (void** slot = SlotAt(dataSpace, offset)) *slot = GetRefee();
}

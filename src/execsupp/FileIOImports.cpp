#include "execsupp/FileIOImports.h"

#include "mgcore/DebugStream.h"

static FileIOComponentImports gImports;
const FileIOComponentImports& GetFileIOComponentImports() {
    return gImports;
}

MgErr SetFileIOComponentImports(const FileIOComponentImports& imports) {
    gImports = imports;
    const struct {
        const char* name;
        const void* component;
    } all[] = {
#define IMPORT(name) {#name, imports.name}
        IMPORT(mi_Editor),
        IMPORT(mi_Exec),
        IMPORT(mi_ExecVI),
        IMPORT(mi_QXDataManager),
        IMPORT(mi_VirtualInstrument),
        IMPORT(mi_ObjectManager),
        IMPORT(mi_ArcCaching),
        IMPORT(mi_QXArchive),
        IMPORT(mi_Linker),
        IMPORT(mi_QXLibrary),
#undef IMPORT
    };
    MgErr err = kErrNone;
    for (const auto& one : all) {
        if (one.component) continue;
        DbgMsg(kDWarn) << one.name << " interface is required";
        err = kErrBadArg;
    }
    return err;
}

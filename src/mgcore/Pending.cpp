// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "mgcore/FileManager.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/Path.h"
#include "mgcore/PathManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/UnixUserUtil.h"

// Services that start and do nothing.
#define PENDING_SERVICE(name)                                             \
    static IServiceObject* Make##name() {                                 \
        class Pending final : public RefcountedServiceObject_T<Pending> { \
            const char* GetName() const override { return #name; }        \
        };                                                                \
        return Pending::Instance();                                       \
    }                                                                     \
    IServiceObject* Get##name##Service() {                                \
        return Make##name();                                              \
    }

PENDING_SERVICE(FileManager)             // open files and access rights
PENDING_SERVICE(OccurrenceManager)       // occurrences and their timer thread
PENDING_SERVICE(PathManager)             // tree of path elements
PENDING_SERVICE(ResourceManager)         // open resource files
PENDING_SERVICE(UnixUserUtil)            // users and groups


size_t FlattenPathToBuffer(Path, OutputBuf*, const Endianizer*, MgErr* error) {
    *error = kErrNotSupported;
    return 0;
}

MgErr UnflattenPathFromBuffer(InputBuf*, Path*, const Endianizer*) {
    return kErrNotSupported;
}

MgErr FPathToPath(Path*) { return kErrNotSupported; }
int32_t FPathCmp(Path a, Path b) { return a == b ? 0 : -1; }
int32_t FPathCmpForData(Path a, Path b) { return a == b ? 0 : a < b ? -1 : 1; }
MgErr FDestroyPath(Path*) { return kErrNotSupported; }
MgErr FPathToText(Path, LStrPtr) { return kErrNotSupported; }
ConstPStr GetPathTooLongText() { return reinterpret_cast<ConstPStr>("\x0F<path too long>"); }

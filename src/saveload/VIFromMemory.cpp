#include "saveload/VIFromMemory.h"

#include <cstring>

#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadInstrumentSource.h"
#include "vi/VISet.h"

MgErr OpenResFileFromHandleCopy(UHandle image, uint32_t* file) {
    uint32_t count = 0;
    const int64_t size = image ? DSGetHandleSize(image) : 0;
    *file = 0;
    if (size < int64_t{sizeof count}) return kErrBadArg;
    std::memcpy(&count, *image, sizeof count);
    if (!count || count > size - int64_t{sizeof count}) return kErrBadArg;
    return OpenCopyAsResFile(*image + sizeof count, count, file);
}

VirtualInstrument* ExtractAndLoadVIFromHandle(MgErr* err, const LinkIdentity& identity, UHandle image, uint64_t flags) {
    *err = kErrNone;
    if (VirtualInstrument* const vi = FindVIByIdentity(identity)) {
        DbgMsg(kDWarnInternal) << "ExtractAndLoadVIFromHandle : oops - VI is already in memory; this is legit during a "
                                  "failed transaction";
        return vi;
    }
    uint32_t file;
    OwnLoadSource source;
    *err = OpenResFileFromHandleCopy(image, &file);
    if (!*err) *err = LoadInstrumentSource::Create(&source.its, identity, file, true, true);
    // The panel is loaded at once: later the bytes are gone.
    return *err ? nullptr : LoadVIByIdentity(identity, flags | kLoadNeedsPanel, err, nullptr, &source.its);
}

#include "wuq_shared/qx/ThrowIfQXError.h"

#include "mgcore/MemoryManager.h"
#include "qxrt/ErrorTexts.h"
#include "wuq_shared/Exception.h"

namespace zd::pemso::qx {

void ThrowIfQXError(MgErr code) {
    if (code) exception::ThrowAt(QXErrorException(code), "zd/pemso/qx/ThrowIfQXError", 75);
}

void ErrorTextForCode(MgErr code, NarrowString* text) {
    AutoDSHandle<LStrHandle> found;
    if (GGetOneErrorCode(code, found.Var()) && found)
        text->Assign(reinterpret_cast<const char*>((*found)->str), static_cast<uint32_t>((*found)->cnt));
    else
        text->Assign("Unknown error code or error text unavailable.");
}

}  // namespace zd::pemso::qx

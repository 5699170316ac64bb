// What is asked of images that a procedure draws. Images without one answer with a default.
#include "QXManager/ImagesPriv.h"

MgErr IProcImageRequest(int32_t image, uint32_t request, ProcImageParams* params) {
    const Image* found = image ? ValidateImage(image) : nullptr;
    if (!found || found->kind != kProcImage) return kErrNotSupported;
    ProcImageState state = found->proc.state;  // the table may move meanwhile
    found->proc.procedure(request, &state, params);
    if (Image* after = FindImage(image); after && after->kind == kProcImage) after->proc.state = state;
    return kErrNone;
}

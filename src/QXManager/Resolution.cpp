// The resolution for which pictures are drawn, in dots per inch. Printing changes it, and pictures remember the change.
#include <algorithm>

#include "QXManager/DrawProcs.h"
#include "QXManager/Images.h"
#include "QXManager/Port.h"
#include "QXManager/qxpict.h"

namespace {

// Keeps the present drawing resolution and the one before it, so that a caller can set another,
// draw, and go back. Changes are recorded while a picture is being made, and passed on to the
// drawing procedures. There is one step back: a second setting before the restore forgets the
// first former value.
struct Resolution {
    int32_t vertical = 72, horizontal = 72;
};
Resolution gResolution, gPreviousResolution;

}  // namespace

void ISetDrawResolution(int32_t horizontal, int32_t vertical) {
    if (gPort.recording) IRecord(kOpSetResolution, horizontal, vertical);
    if (!horizontal || !vertical) return;
    gPreviousResolution = gResolution;
    gResolution = {vertical, horizontal};
    gDrawProcs->DBeginResolution(horizontal, vertical);
}
int32_t IRestoreDrawResolution(int32_t* vertical, int32_t* horizontal) {
    if (gPort.recording) IRecord(kOpRestoreResolution);
    // Asked before the next line changes it: the caller gets the resolution that ends here, not
    // the restored one.
    IGetResolution(vertical, horizontal, kPresentResolution);
    gResolution = gPreviousResolution;
    gDrawProcs->DEndResolution();
    return 0;
}
void IGetResolution(int32_t* vertical, int32_t* horizontal, int32_t which) {
    const Resolution wanted = which == kPresentResolution    ? gResolution
                              : which == kPreviousResolution ? gPreviousResolution
                                                             : Resolution();
    if (vertical) *vertical = wanted.vertical;
    if (horizontal) *horizontal = wanted.horizontal;
}

/*
 * Reads the system's clipboard, preferring an image to text, and answers which kind was found.
 */
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "qxrt/Images.h"
#include "windows/Selections.h"

ClipboardContent WGetExternalClipboard(int32_t* image, LStrHandle* text) {
    *image = 0;
    *text = nullptr;
    if (GetSetting("ClipboardDebugOutput")) DbgMsg(kDPrintf) << "Reading OS clipboard";
    if (!HasClipboard()) return kNoClipboard;
    // Zero from IGetClipboard means success, so text is tried only when no image could be read.
    if (!IGetClipboard(image)) return kClipboardImage;
    AutoDSHandle<LStrHandle> found(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    if (!found || TGetClipboard(found.Get())) return kNoClipboard;
    *text = found.Release();
    return kClipboardText;
}

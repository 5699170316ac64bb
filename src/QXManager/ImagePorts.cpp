// Images as ports: all drawing goes to the image that gPort names. IOpen and IClose are brackets; each saves the
// present state in the caller's record, so they nest.
#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/Pixels.h"
#include "QXManager/PostScriptPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "windows/Display.h"
#include "windows/Windows.h"

// Rebuilds the global port for each image that drawing is sent to: a window, a pixmap, a picture
// or a print page. ISetGPort does every switch, and IOpen, IClose and AnyPort all go through it.
// It starts by wiping gPort, so IOpen must save the origins, mono flag and clip first, and IClose
// can put them back only after its own switch. As gPort and gCurWind are shared by all callers,
// nested brackets have to close in the reverse order of their opening.
WindowBehindImage gWindowBehindImage;

namespace {

void SetOrigin(int32_t h, int32_t v) {  // sets the origin without recording it
    gPort.originH = h;
    gPort.originV = v;
}

// The clip region is a handle that outlives each switch: wiping it with the rest would lose the
// region, and ISetGPort would make another one every time.
void Detach() {
    Region clipRegion = gPort.clipRegion;
    gPort = {};
    gPort.clipRegion = clipRegion;
    gCurWind = nullptr;
}

void AttachWindow(Wind_t& w) {
    gPort.hidden = !w.visible;
    gPort.drawable = w.xWindow;
    // A window that is going away still gets its drawable and hidden flag, but its origins stay at
    // the zeros that Detach left.
    if (w.disposing) return;
    SetOrigin(w.contentRect.left, w.contentRect.top);
    gPort.baseOriginH = gPort.originH;
    gPort.baseOriginV = gPort.originV;
}

// A window that is never shown and takes no drawing.
Wind_t gNoWindow;
Wind_t* gNoWindowPointer = &gNoWindow;
int32_t gNoWindowImage;

}  // namespace

// Makes a port only where none is set, and m_made tells the destructor whether there is one to
// take away. Inside another port, or a second AnyPort, it changes nothing.
AnyPort::AnyPort() {
    StartFonts();
    m_made = !gPort.image;
    if (!m_made) return;
    gNoWindow.style = kOffscreenStyle;
    gNoWindow.depth = static_cast<int16_t>(gVisualFormat.depth);
    // The image is made at the first use and kept for later ones; it is made again when its number
    // no longer names an image.
    if (!FindImage(gNoWindowImage)) ICreateWindowImage(&gNoWindowImage, &gNoWindowPointer);
    ISetGPort(gNoWindowImage, &gNoWindowPointer);
}
AnyPort::~AnyPort() {
    if (m_made) ISetGPort(0, nullptr);
}
// Nulling the regions makes a second call harmless, and the zero makes the next AnyPort create its
// image anew.
void FreeAnyPort() {
    for (Region* region : {&gNoWindow.visibleRegion, &gNoWindow.clipRegion}) {
        if (*region) DDestroyRgn(*region);
        *region = nullptr;
    }
    gNoWindowImage = 0;
}

// Passing 0 and nullptr is the normal way to detach; a warning comes only when one of the two is
// missing. The draw procs are set on every way out, so they are renewed for a detached port too.
void ISetGPort(int32_t image, WindHandle window) {
    Detach();
    if (!image || !window) {
        if (image) DbgMsg(kDWarn) << "image but no window";
        if (window) DbgMsg(kDWarn) << "NULL image in ISetGPort";
        DSetDrawProcs();
        return;
    }
    const Image* found = ValidateImage(image);
    if (!found) return DSetDrawProcs();
    const int32_t kind = found->kind;
    gCurWind = window;
    gPort.image = image;
    gPort.kind = kind;
    gPort.depth = static_cast<int32_t>(IGetImageDepth(image));
    if (kind == kPixmapImage) gPort.depth = HostDepth(gPort.depth);
    gPort.mono = gPort.depth == 1 || gDisplayColors.mono;
    gPort.recording = kind == kPictureImage;
    gPort.printing = (kind == kWindowImage || kind == kPrintPageImage) && (*window)->style == kOffscreenStyle;
    if (kind == kWindowImage) {
        AttachWindow(**window);
    } else {
        IGetRect(image, &gPort.bounds);
    }
    DSetDrawProcs();
    DResetCurPen();
    // Windows are done here: their clipping comes from the visible region. The other kinds get a
    // clip of their whole bounds below.
    if (kind == kWindowImage) return WUpdateVisibleRegion(window);

    if (kind == kPixmapImage) {
        int32_t depth;
        gPort.drawable = PixmapHostPixmap(image, &depth);
        WSetOrigin(window, {gPort.bounds.top, gPort.bounds.left});  // the window counts as the pixmap's bounds do
    } else if (kind != kPictureImage && kind != kPrintPageImage) {
        DbgMsg(kDPrintf) << "ISetGPort: unrecognized imageType " << kind;
    }
    gPort.clip = gPort.bounds;
    if (!gPort.clipRegion) gPort.clipRegion = DRectRgn(nullptr);
    DSetRectRgn(gPort.clipRegion, &gPort.clip);
}
void IGetGPort(int32_t* image, WindHandle* window) {
    if (image) *image = gPort.image;
    if (window) *window = gCurWind;
}
int32_t IIsRecording() {
    return gPort.recording;
}

// Needs a current window and a port. Every refusal comes before the record is filled, so after a
// failed IOpen the matching IClose does nothing.
void IOpen(int32_t image, IPortSave* save) {
    *save = {};  // IClose restores nothing from an empty record
    if (!gCurWind) {
        DbgMsg(kDWarn) << "no gCurWind in IOpen";
        return;
    }
    if (!gPort.image) {
        DbgMsg(kDWarn) << "gPort.image not exist !!";
        return;
    }
    const Image* found = ValidateImage(image);
    if (!found) return;
    if (found->kind != kPixmapImage && found->kind != kPictureImage && found->kind != kPrintPageImage) {
        DbgMsg(kDWarn) << "Can't open this kind of image.";
        return;
    }
    if (found->kind == kPixmapImage) {
        ForgetPixmapBits(image);
    } else if (found->kind == kPictureImage) {
        // A picture can't be opened directly inside another. Opening one also empties it, so
        // recording starts afresh and never appends.
        if (gPort.recording) {
            DbgMsg(kDWarn) << "can't start pict while recording one";
            return;
        }
        IEmptyPicture(image);
    }
    // All of this has to be read before ISetGPort below, which wipes gPort and, for a pixmap,
    // moves the origin of the window.
    save->image = gPort.image;
    save->originH = gPort.originH;
    save->originV = gPort.originV;
    save->mono = gPort.mono;
    WGetOrigin(gCurWind, &save->windowOrigin);
    WGetClipRect(&save->clip);
    // Only the outermost bracket leaves a window, so nested ones keep the window and origin noted
    // here.
    if (gPort.kind == kWindowImage) {
        gWindowBehindImage = {gCurWind, save->windowOrigin};
        WSetPortOriginRect(gCurWind, save->windowOrigin);
    }
    (*gCurWind)->ownPort = image;  // the window's owner, too, draws on the image until IClose
    ISetGPort(image, gCurWind);
    if (gPort.kind == kPrintPageImage) PSFlushFileToPrinter(*FindImage(image)->printPage);
}

void IClose(int32_t image, const IPortSave* save) {
    if (!image || !save->image) return;
    const Image* found = ValidateImage(image);
    WindHandle window = gCurWind;
    if (!window) DbgMsg(kDWarn) << " no wind in IClose";
    if (!found || !window) return;
    // Pictures and print pages are finished while the port still draws on them, before the switch
    // away.
    if (found->kind == kPictureImage) IEndPicture(image);
    if (found->kind == kPrintPageImage) PSClosePage(*found->printPage);
    const bool pixmap = found->kind == kPixmapImage;
    ISetGPort(0, nullptr);
    // Of the kinds that IOpen takes, only a pixmap made ISetGPort move the window's origin, so
    // only then is it moved back.
    if (pixmap) WSetOrigin(window, save->windowOrigin);

    ISetGPort(save->image, window);
    // ISetGPort has just worked out a fresh origin, mono flag and clip, so the saved values go in
    // after it.
    SetOrigin(save->originH, save->originV);
    gPort.mono = save->mono;
    (*window)->ownPort = gPort.kind == kWindowImage ? 0 : save->image;
    WRestoreClip(&save->clip);
    if (gPort.kind == kWindowImage) {
        gWindowBehindImage = {};
        WSetPortOriginRect(window, {});
    }
    DResetCurPen();
}

// Cursors that programs show over their panels.
#include "QXManager/Cursors.h"
#include "execsys/LeakReport.h"
#include "execsys/UIThreadCall.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/PathRef.h"
#include "panel/PanelCursors.h"
#include "panel/PanelLocks.h"
#include "qxrt/Cursors.h"
#include "qxrt/Execution.h"
#include "qxrt/References.h"
#include "server/References.h"
#include "vi/VI.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

static constexpr int32_t kArrow = -1;
static int32_t gUserCursor = kArrow;  // the last cursor that a program has set; for the UI thread

static WindHandle WindowOfVI(const uint32_t* refnum) {
    const Held<VIRef> ref = refnum ? ResolveVIRef(*refnum) : Held<VIRef>();
    const VirtualInstrument* const vi = ref ? ref->TargetVI() : nullptr;
    ObjectHeap* const panel = vi ? vi->GetFPHeap() : nullptr;
    return panel ? HeapGetWindow(panel) : nullptr;
}

static void SetWindowClicksDisabled(WindHandle window, bool disable) {
    uint32_t& flags = (*window)->flags;
    flags = disable ? flags | kClicksDisabled : flags & ~uint32_t{kClicksDisabled};
    if (!disable) TakeHeldInput();
}

// Restores the window when the program that changed it has ended, of which other threads hear first. The window is
// found by the VI's number: another window may lie at the old one's address.
static void RestoreWindow(uint32_t ownRef) {
    const WindHandle window = WindowOfVI(&ownRef);
    if (!window) return;
    (*window)->flags &= ~uint32_t{kProgramCursor};
    SetWindowClicksDisabled(window, false);
    SetObjCursor(kArrow, window);
}
static void RestoreUserCursor(void* argument) {
    const auto ownRef = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument));
    if (IsUIThreadContext())
        RestoreWindow(ownRef);
    else
        PostWork([ownRef] { RestoreWindow(ownRef); });
}
static const LeakKind kCursorKind(RestoreUserCursor, 9, "Cursor");

static MgErr SetForVI(int32_t cursor, int32_t* previous, const uint32_t* vi) {
    constexpr int32_t kFirstImage = 86;  // smaller numbers are cursors of the panels
    if ((cursor < 0 || cursor >= kFirstImage) && !IIsValidCursorId(cursor)) return kErrUnusable;
    const WindHandle window = WindowOfVI(vi);
    if (!window) return kErrNoWindow;
    uint32_t& flags = (*window)->flags;
    if (cursor == kArrow) {
        flags &= ~uint32_t{kProgramCursor};
        SetWindowClicksDisabled(window, false);
        SetObjCursor(0, window);
    } else {
        flags &= ~uint32_t{kProgramCursor};
        SetObjCursor(cursor >= kFirstImage || PanelCursorImage(cursor) ? cursor : kArrow, window);
        flags |= kProgramCursor;
    }
    if (previous) *previous = gUserCursor;
    gUserCursor = cursor;
    return kErrNone;
}
// The clean-up belongs to the calling program, so it is registered on its thread. Its panel may be in a subpanel, and
// leave the window before the program ends: so the window is found by the panel around all others. mode: kCleanRemove
// when the window is as usual again, since another program may close it before this one ends.
static MgErr RestoreAtEnd(const uint32_t* vi, int32_t mode = kCleanOnIdle) {
    uint32_t ownRef = 0;
    CallOnUIThread([&] {
        const Held<VIRef> ref = WindowOfVI(vi) ? ResolveVIRef(*vi) : Held<VIRef>();
        if (!ref) return MgErr{kErrNone};
        return QXObjGetThisVIRef(HeapGetVI(HeapGetTop(ref->TargetVI()->GetFPHeap())), &ownRef);
    });
    if (ownRef) RTSetCleanupProc(RestoreUserCursor, reinterpret_cast<void*>(uintptr_t{ownRef}), mode);
    return kErrNone;
}

MgErr UserSetCursor(int32_t cursor, int32_t* previous, const uint32_t* vi) {
    const MgErr err = CallOnUIThread([&] { return SetForVI(cursor, previous, vi); });
    return err ? err : RestoreAtEnd(vi, cursor == kArrow ? kCleanRemove : kCleanOnIdle);
}

MgErr CreateSystemCursor(int32_t kind, int32_t* cursor, int32_t* previous, const uint32_t* vi) {
    *cursor = 0;
    if (!vi) return kErrNoWindow;
    if (const MgErr err = CallOnUIThread([&] { return ICreateSystemCursor(kind, cursor); })) return err;
    return UserSetCursor(*cursor, previous, vi);
}

static MgErr CursorOfFile(Path path, uint32_t hotSpot, int32_t* cursor) {
    int32_t image;
    if (const MgErr err = IGetFile(path, &image, 0)) return err;
    const MgErr err = ICreateImageCursor(image, {int16_t(hotSpot >> 16), int16_t(hotSpot)}, cursor);
    IRelease(image);
    return err ? err : INamedImageRegister(cursor, PathRef(path).ToString().c_str(), true, hotSpot);
}
MgErr CreatePremadeFileCursor(Path path, int32_t, uint32_t hotSpot, int32_t* cursor) {
    *cursor = 0;
    return path ? CallOnUIThread([&] { return CursorOfFile(path, hotSpot, cursor); }) : MgErr{kErrBadArg};
}
MgErr ReleaseCursor(int32_t cursor) {
    return CallOnUIThread([=] { return INamedImageRelease(cursor); });
}

MgErr DisableCursorClick(const uint8_t* disable, const uint32_t* vi) {
    bool hasCursor = false;
    const MgErr err = CallOnUIThread([&] {
        const WindHandle window = WindowOfVI(vi);
        if (!window) return MgErr{kErrNoWindow};
        SetWindowClicksDisabled(window, *disable);
        hasCursor = (*window)->flags & kProgramCursor;
        return MgErr{kErrNone};
    });
    if (err || (hasCursor && !*disable)) return err;
    return RestoreAtEnd(vi, *disable ? kCleanOnIdle : kCleanRemove);
}

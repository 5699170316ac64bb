/*
 * Translates between port coordinates and those of X by adding or subtracting the origin in gPort.
 * It also provides a hidden window to set up as the port when code has none, and a pair of calls
 * that brackets such code. The window is made on first use and made again after it was destroyed.
 */
#include "QXManager/Port.h"

#include <algorithm>

#include "mgcore/DebugStream.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

DrawPort gPort;

namespace {

// Takes the low 16 bits of the value and limits the result, so that far points stay on their side:
// 32000 with origin -1000 gives 32767, not a negative number.
int16_t ToX(int32_t value, int32_t origin) {
    const int64_t moved = int64_t{static_cast<int16_t>(value)} - origin;
    return static_cast<int16_t>(std::clamp<int64_t>(moved, INT16_MIN, INT16_MAX));
}
// Wraps around instead of limiting: 32767 with origin 1 gives -32768.
int16_t FromX(int32_t value, int32_t origin) {
    return static_cast<int16_t>(uint32_t(value) + uint32_t(origin));
}

// Answers map(*source), or 0 after reporting that there is no source.
template <class T, class F>
auto Mapped(const T* source, F map) -> decltype(map(*source)) {
    if (source) return map(*source);
    DbgMsg(kDWarn) << "bad parameter";
    return {};
}

// Negates without overflow: the lowest number stays itself.
int32_t Opposite(int32_t value) {
    return static_cast<int32_t>(0 - uint32_t(value));
}

}  // namespace

PackedPoint DMapPtCoordsToOS(int32_t h, int32_t v) {
    return PackPoint({ToX(v, gPort.originV), ToX(h, gPort.originH)});
}
PackedPoint DMapPtToOS(const Point* p) {
    return Mapped(p, [](Point from) { return DMapPtCoordsToOS(from.h, from.v); });
}
PackedPoint DMapPtCoordsToQX(int32_t h, int32_t v) {
    return PackPoint({FromX(v, gPort.originV), FromX(h, gPort.originH)});
}
PackedPoint DMapPtToQX(const Point* p) {
    return Mapped(p, [](Point from) { return DMapPtCoordsToQX(from.h, from.v); });
}

Rect DMapRectToOS(const Rect* r) {
    return Mapped(r, [](Rect moved) {
        DOffsetRect(&moved, Opposite(gPort.originH), Opposite(gPort.originV));
        return moved;
    });
}
Rect DMapRectToQX(const Rect* r) {
    return Mapped(r, [](Rect moved) {
        DOffsetRect(&moved, gPort.originH, gPort.originV);
        return moved;
    });
}

uint64_t DMapPt32CoordsToOS(int32_t h, int32_t v) {
    // Each half is subtracted in 32 bits of its own, so a negative v doesn't borrow from h.
    return uint64_t{uint32_t(h) - uint32_t(gPort.originH)} << 32 | (uint32_t(v) - uint32_t(gPort.originV));
}
uint64_t DMapPt32ToOS(const Point32* p) {
    return Mapped(p, [](Point32 from) { return DMapPt32CoordsToOS(from.h, from.v); });
}

static WindHandle gBitBucketWindow;
static int32_t ForgetBitBucket(WEvent* event, uint64_t, Wind_t*) {
    // Without this, CurDrawWindow would go on answering a window that is gone.
    if (event->what == weWindDestroy) gBitBucketWindow = nullptr;
    return 0;
}
WindHandle CurDrawWindow() {
    constexpr uint32_t kStyle = kDecoratedStyle | kCloseBoxStyle | kMinimizableStyle;
    constexpr Rect kNowhere = {};
    if (!gBitBucketWindow)
        gBitBucketWindow =
            WCreateEx(kStyle, reinterpret_cast<ConstPStr>("\6Closed"), ForgetBitBucket, &kNowhere, 0, false, 0, 0);
    return gBitBucketWindow;
}
void DSetupCurWindow(WSetupSave* save) {
    WSetup(CurDrawWindow(), save);
}

// Marks a record for which no port was set up. Null wouldn't do, as there may have been no
// previous window.
static const WindHandle kNotSetUp = reinterpret_cast<WindHandle>(intptr_t{-4});
void DSetupPortForWindow(WSetupSave* save, bool setUp) {
    *save = {};
    if (setUp)
        DSetupCurWindow(save);
    else
        save->previous = kNotSetUp;
}
void DRestorePortIfSet(const WSetupSave* save) {
    if (save->previous != kNotSetUp) WRestore(save);
}

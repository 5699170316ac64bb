#include "QXManager/Animation.h"

#include <algorithm>

#include "QXManager/AnimationPriv.h"
#include "QXManager/Pixels.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"

bool AnimationsAreOn() {
    return GetSetting("animateImages");
}
int32_t LeastFrameDelay() {
    constexpr int32_t kUsual = 100, kLeast = 10;
    const int32_t configured = GetSetting("animationMinFrameDelay");
    return configured > 0 ? std::max(configured, kLeast) : kUsual;
}

bool CanvasAnimation::TimeToUpdate(uint32_t now) {
    return Delay() != kForever && now - m_shownSince >= uint32_t(Delay());
}
int32_t CanvasAnimation::GetCurFrameDelay(uint32_t now) {
    return Delay() == kForever ? kForever : std::max(static_cast<int32_t>(m_shownSince - now + uint32_t(Delay())), 0);
}
void CanvasAnimation::GetBounds(Rect* out) {
    *out = {0, 0, static_cast<int16_t>(m_height), static_cast<int16_t>(m_width)};
}
bool CanvasAnimation::HasAlpha() {
    return std::any_of(m_canvas.begin(), m_canvas.end(), [](uint32_t pixel) { return pixel >> 24 != 0xFF; });
}
PixelBlock CanvasAnimation::CurrentFrame(uint32_t now) {
    if (!m_wasShown) {
        m_wasShown = true;
        m_shownSince = now;  // the time of the first frame begins when somebody sees it
    } else if (AnimationsAreOn() && TimeToUpdate(now)) {
        m_shownSince = now;
        Advance();
    }
    return {reinterpret_cast<const uint8_t*>(m_canvas.data()), m_width, m_height, 32};
}

// Plays both files anew, beside what they show at present. Files that would take too long for that count as different.
bool CanvasAnimation::CompareWith(AnimatedImage& other) {
    constexpr size_t kMostFrames = 1000;
    auto& its = static_cast<CanvasAnimation&>(other);  // all animated images are of this class
    if (this == &its) return true;
    if (CountFrames() != its.CountFrames()) return false;
    const std::unique_ptr<CanvasAnimation> a = CopyFromStart(), b = its.CopyFromStart();
    if (!a || !b || a->m_width != b->m_width) return false;
    for (size_t left = std::min(CountFrames(), kMostFrames); a->m_canvas == b->m_canvas; left--) {
        if (left <= 1) return CountFrames() <= kMostFrames;
        a->Advance();
        b->Advance();
    }
    return false;
}
MgErr CanvasAnimation::WriteToHandle(UHandle* mng) {
    std::string file;
    *mng = nullptr;
    const MgErr err = MakeMNG(&file);
    return err ? err : DSSetHandleFromBytes(mng, file.data(), file.size());
}

// What images that move have in common, whatever their files: a canvas that one frame after the other is drawn on, and
// the times at which the next one comes. UI thread only.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "QXManager/ImagesPriv.h"

// Milliseconds that any frame shows at least: 100, as many files have shorter times and were never shown faster, or
// what the setting "animationMinFrameDelay" says.
int32_t LeastFrameDelay();

class CanvasAnimation : public AnimatedImage {
public:
    bool TimeToUpdate(uint32_t now) final;
    int32_t GetCurFrameDelay(uint32_t now) final;
    int32_t GetFrameDelay() final { return Delay(); }
    void GetBounds(Rect* out) final;
    bool HasAlpha() final;
    PixelBlock CurrentFrame(uint32_t now) final;
    bool CompareWith(AnimatedImage& other) final;
    MgErr WriteToHandle(UHandle* mng) final;

protected:
    static constexpr int32_t kForever = INT32_MAX;

    virtual int32_t Delay() const = 0;                                   // of the frame that shows; kForever: it stays
    virtual void Advance() = 0;                                          // draws the next frame
    virtual size_t CountFrames() const = 0;                              // about
    virtual std::unique_ptr<CanvasAnimation> CopyFromStart() const = 0;  // null when that fails
    virtual MgErr MakeMNG(std::string* file) const = 0;

    int32_t m_width = 0, m_height = 0;
    std::vector<uint32_t> m_canvas;  // blue, green, red, alpha in memory
    uint32_t m_shownSince = 0;

private:
    bool m_wasShown = false;
};

// What all images that move have in common, whatever their files: a canvas on which one frame after the other is drawn,
// and the times at which the next one comes. UI thread only.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "QXManager/ImagesPriv.h"

// The least time in milliseconds that a frame shows: what the setting "animationMinFrameDelay" says, or else 100, as
// many files have shorter times and were never shown faster.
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

    // How long this frame shows; kForever: it stays.
    virtual int32_t Delay() const = 0;
    virtual void Advance() = 0;                                          // draws the next frame
    virtual size_t CountFrames() const = 0;                              // an estimate is enough
    virtual std::unique_ptr<CanvasAnimation> CopyFromStart() const = 0;  // null on failure
    virtual MgErr MakeMNG(std::string* file) const = 0;

    int32_t m_width = 0, m_height = 0;
    std::vector<uint32_t> m_canvas;  // pixels: blue, green, red, alpha in memory
    uint32_t m_shownSince = 0;

private:
    bool m_wasShown = false;
};

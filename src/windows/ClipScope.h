// What is drawn as long as this lives is clipped to the rectangle, too.
#pragma once
#include "qxrt/Windows.h"

class ClipScope {
public:
    explicit ClipScope(const Rect& r) { WLimitClipRect(&r, &m_save); }
    ~ClipScope() { WRestoreClip(&m_save); }
    ClipScope(const ClipScope&) = delete;
    ClipScope& operator=(const ClipScope&) = delete;

private:
    WClipSave m_save;
};

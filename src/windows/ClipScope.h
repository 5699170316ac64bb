// Limits the clip to a rectangle, too, until the end of the scope.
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

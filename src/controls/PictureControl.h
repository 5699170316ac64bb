// A picture that programs draw: its value is a stream of drawing operations, see QXManager/qxpict.h. The control plays
// it back in its content area, scrolled and zoomed, and tells programs where on it the mouse was last.
//
// It keeps an image of what it has drawn. Unless it erases, new values are drawn over that: programs add to a picture
// by sending only what is new.
#pragma once
#include "heapobjs/DDO.h"
#include "heapobjs/PartProperties.h"
#include "panes/BarTracking.h"

class StdPicture final : public DDO {
public:
    int32_t pixmap;    // the image of what the control shows; owned; 0: none
    Rect totalBounds;  // around all that the value draws, in the value's coordinates
    Rect srcRect;      // the part of it that the content area shows
    float zoom;        // 0: as 1

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    void DisposeAuxData(void* data) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Method(MethodCall& call) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

    uint32_t ResetView();  // scrolls back to the beginning, without zoom
    // Shows or hides a scroll bar. The content area gets the room that is left.
    uint32_t ShowScrollBar(bool vertical, bool show);

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t EraseModeProperty(PropCall& call);
    uint32_t MousePlaceProperty(PropCall& call);
    uint32_t ZoomProperty(PropCall& call);
    uint32_t OriginProperty(PropPair which, PropCall& call);

private:
    Part* Content() const;
    UHandle StreamOf(const void* value) const;  // null when the value draws nothing
    Rect Frame(const Part& content) const;      // srcRect, as large as the content is now
    double Scale() const { return zoom > 0 ? double(zoom) : 1; }
    void Play(const void* value, const Part& content);
    bool KeepsCopy(const Part& content) const;
    void DrawIntoCopy(const void* value, Part& content);
    void ReleaseCopy();
    uint32_t Redraw();  // draws all anew, without anything of earlier values

    BarState StateOfBar(bool vertical) const;
    void UpdateBars();
    uint32_t ScrollBy(bool vertical, int32_t by);
};

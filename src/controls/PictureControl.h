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
    int32_t pixmap;    // the image of what it shows; owned; 0: none
    Rect totalBounds;  // of all that the value draws, in its coordinates as the next
    Rect srcRect;      // what of it the content area shows
    float zoom;        // 0: none, as 1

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

    uint32_t ResetView();  // from where it begins, and in its own size
    // A scroll bar; the content area gets the room that it leaves.
    uint32_t ShowScrollBar(bool vertical, bool show);

    // What programs ask, see heapobjs/ObjectProperties.h.
    uint32_t EraseModeProperty(PropCall& call);
    uint32_t MousePlaceProperty(PropCall& call);
    uint32_t ZoomProperty(PropCall& call);
    uint32_t OriginProperty(PropPair which, PropCall& call);

private:
    Part* Content() const;
    UHandle StreamOf(const void* value) const;  // null when it draws nothing
    Rect Frame(const Part& content) const;      // srcRect for the content's present size
    double Scale() const { return zoom > 0 ? double(zoom) : 1; }
    void Play(const void* value, const Part& content);
    bool KeepsCopy(const Part& content) const;
    void DrawIntoCopy(const void* value, Part& content);
    void ReleaseCopy();
    uint32_t Redraw();  // all of it anew, with nothing of earlier values

    BarState StateOfBar(bool vertical) const;
    void UpdateBars();
    uint32_t ScrollBy(bool vertical, int32_t by);
};

// A small image, 32 by 32 pixels, that users paint: an icon. Its value is the array of the image's bytes.
#pragma once
#include <array>

#include "heapobjs/DDO.h"

struct TextRecord;

constexpr int32_t kPixmapClass = 96;

class StdPixMap final : public DDO {
public:
    static constexpr int32_t kSide = 32;
    using Image = std::array<uint32_t, size_t{kSide} * kSide>;  // a colour for each pixel, row by row
    enum Type : uint32_t { kMonochrome = 1, kSixteenColors = 2, k256Colors = 3 };

    uint16_t zoom;  // pixels of the screen for one of the image
    uint32_t type;
    uint32_t fgColor, bgColor;
    TextRecord* textRec;  // owned: the font and colour of texts that are written into the image; null: the usual ones

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    void DrawSelectionAgain();  // without the rest of the control

private:
    // The nearest point that makes a square with the start; for lines also one straight beside, above or below it.
    static Point Straightened(Point start, Point at, bool isLine);
    int32_t Depth() const { return type == k256Colors ? 8 : type == kSixteenColors ? 4 : 1; }
    void DrawImage(const Part& area, const void* value) const;
    void ReadImage(const void* value, Image* out) const;  // all white without a value
    MgErr StoreImage(const Image& image);
    void DrawSelection(const Part& area) const;  // or the caret, while a text is being written
    Rect PlaceOfCaret() const;
    uint32_t Paint(const ActionRecord& record);
    uint32_t PickColor(const ActionRecord& record);
    uint32_t UseToolOnAll();
    uint32_t Select(const ActionRecord& record);  // follows the mouse with the tool that selects
    uint32_t SelectAll();
    bool IsSelected(Point where) const;
    void PutDown();  // makes a floating area, or a text, part of the image
    void UseColors(uint32_t fore, uint32_t back);
    uint32_t PasteImage();  // as a selected area
    int32_t PointerFor(const ToolRecord& tool) const;
    uint32_t SetZoom(int32_t wanted, ActionRecord& record);
    uint32_t SetType(Type wanted);
    uint32_t ChooseTextStyle(bool onlyFont);
    uint32_t BeginText(const ActionRecord& record);
    uint32_t TakeKey(const ActionRecord& record);  // a key for the selected area or the text
    uint32_t Change(const Image& image);           // stores an image that the user has changed
    uint32_t ChooseSwatch(int32_t swatchPart);

    Point PixelAt(const Part& area, Point where) const;  // the pixel nearest to a point

    int32_t m_toolPart;  // the chosen tool's button in the control's palette; 0: none
};

// How the menu of colors looks, and what lies under the mouse there:
//
//     [gray ramp                  ] [transparent]
//     [muted spectrum                           ]
//     [full spectrum                            ]
//     [] [] [] [] standard colors
//     [] [] [] the last ones         [] the desktop's
//     [sample] its name             [more colors]
//     [ which letter picks what                 ]
#pragma once
#include "controls/ColorHistory.h"
#include "controls/ColorMenu.h"
#include "menus/BaseMenu.h"

enum ColorPart : int32_t {  // also what the menu answers as the chosen item
    kNoColorPart = 0,
    kGrayRamp = 100,
    kMutedSpectrum = 101,
    kFullSpectrum = 102,
    kRecentColors = 103,
    kTransparentBox = 104,
    kStandardColors = 105,
    kUserColors = 106,
    kMoreColors = 1000,
    kPanelItself = 2000,  // the space between the others
    kColorEscape = 3000,
};

// Only one color is picked at a time, of whichever copy of the menu.
struct ColorPick {
    uint32_t startFlags = 0, flags = 0;
    uint32_t initialFore = 0, initialBack = 0, fore = 0, back = 0;
    int32_t depth = 0;    // for kOnlyOfDepth: 1, 4 or else 8 bits
    int32_t swatch = -1;  // the one under the mouse, counted in its row; -1: none
    int32_t part = kNoColorPart;
    Point where = {};  // the mouse
    ColorMenuCallback callback = nullptr;
    void* context = nullptr;
    ColorHistory standard{18, false}, recent{11, true}, user{6, false};
};
ColorPick& GetColorPick();
void ColorMenuNotifyPreview(int32_t part, int32_t oldPart, bool force);

uint32_t ColorOfRamp(int32_t part, int32_t h, int32_t v);  // h and v: from the corner of the ramp
uint32_t ReduceToDepth(uint32_t color);

// Draws the mark for transparent with the present pen: a "T" when isLetter is set, else an "X".
void DrawTransparentMark(const Rect* r, bool isLetter);

class ColorPanel final : public BaseMenu {
public:
    ColorPanel(int32_t id, const uint32_t (&panelColors)[4]);
    BaseMenu* Clone(int32_t newMenuID) const override { return new ColorPanel(*this, newMenuID); }
    bool AcceptsItem(const BaseMenuItem&) const override { return false; }
    void CalcSize(const Rect* screen) override;
    void GetItemRect(int32_t position, Rect* out) override;  // position: a ColorPart
    void PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t initialItem,
                   bool below) override;
    void Draw() override;
    int32_t HandleWindowEvent(WEvent* event) override;
    int32_t UnhiliteItem() override;
    bool ShowsLastItemEnabled() const override { return true; }

    int32_t PartAt(Point where) const;

private:
    ColorPanel(const ColorPanel& other, int32_t newMenuID);
    Rect PartRect(int32_t part) const;
    Rect SampleRect() const;
    void SetPart(int32_t part, Point where, bool force);
    void DrawRamp(int32_t part);
    void DrawSwatches(int32_t part, const ColorHistory& colors, int32_t text);
    void DrawSample(int32_t part, int32_t oldPart, bool force);
    std::string SampleName(int32_t part) const;
    void ChooseByLetter(uint32_t character);

    uint32_t m_frame, m_fill;
    int32_t m_textHeight = 0;
};

// Draws the parts of controls. Each function draws into the rectangle with two colours, either of which may be none;
// flags are those of shapes, from the glyph's key.
#pragma once
#include "glyphs/GlyphSupport.h"

// Switches, lamps, check boxes.
void DrawCheckBox(const Rect* r, uint32_t frame, uint32_t fill, uint32_t style);
void DrawCheckBoxArrow(const Rect* r, uint32_t frame, uint32_t fill, uint32_t style);
void DrawUDSwitch(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction);
void DrawLRSwitch(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction);
void DrawToggle(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction);
void DrawLEDMark(const Rect* r, uint32_t color, uint32_t back, uint32_t flags);
void DrawRoundLED(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags);
void DrawSquareLED(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags);
void DrawLEDButt(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags);

// Knobs, slides, push buttons. option: how far the cap stands out; push: in which direction; see KnobGlyphs.cpp.
void DrawKnob(const Rect* r, uint32_t frame, uint32_t fill);
void DrawSquarePush(const Rect* r, uint32_t frame, uint32_t fill, uint32_t option, uint32_t push);
void DrawRoundPush(const Rect* r, uint32_t frame, uint32_t fill, uint32_t option, uint32_t push);
void DrawUDSlider(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction, uint32_t push);
void DrawLRSlider(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction, uint32_t push);

// Triangles, buttons with arrows, and the parts of the flat style.
bool MakeRightTri(const Rect* r, uint32_t direction, Point out[3]);  // the right angle is in the given direction
void DrawArrowRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t style, uint32_t direction);
void DrawKOVArrowRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction);
void DrawKOVTriangle(const Rect* r, uint32_t color, uint32_t direction);
void DrawSymbolButton(const Rect* r, uint32_t frame, uint32_t fill, int32_t symbol);
void DrawKOVSlidePointer(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction);  // points down or left
void DrawKOVSplitterBar(const Rect* r, uint32_t frame, uint32_t fill, uint32_t orientation);
void DrawKOVSlideSwitch(const Rect* r, uint32_t thumbFrame, uint32_t thumbFill, uint32_t trackFrame, uint32_t trackFill,
                        uint32_t direction, uint32_t flags);
void DrawKOVRadioButton(const Rect* r, uint32_t frame, uint32_t fill);
void DrawKOVCheckBoxButton(const Rect* r, uint32_t frame, uint32_t fill);
void DrawKOVErrorStatus(const Rect* r, uint32_t frame, uint32_t fill);

// Reference numbers, documents, paths, classes, tags.
void DrawRefNum(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, bool flat = false);
void DrawDocument(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags);
void DrawPathGlyph(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags);
void DrawClassGlyph(const Rect* r, uint32_t color);
void DrawTagGlyph(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags);
void DrawDiamond(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags);

// How the parts of controls look. Each call draws into the rectangle, in two colours of which either may be none; the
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

// Knobs, slides, push buttons. The option says how far the cap stands out, push where to: see KnobGlyphs.cpp.
void DrawKnob(const Rect* r, uint32_t frame, uint32_t fill);
void DrawSquarePush(const Rect* r, uint32_t frame, uint32_t fill, uint32_t option, uint32_t push);
void DrawRoundPush(const Rect* r, uint32_t frame, uint32_t fill, uint32_t option, uint32_t push);
void DrawUDSlider(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction, uint32_t push);
void DrawLRSlider(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction, uint32_t push);

// Kinds of glyphs that are defined in sources of their own.
#pragma once
#include "glyphs/GlyphProcs.h"

// Rendered bodies, and glyphs that consist of them.
extern const GlyphKind kRendered, kRenderedWithSheet, kRenderedWithBox, kRenderedSlider, kRenderedTab, kRenderedPage,
    kRenderedMarkedBox, kRenderedField, kRenderedBarBox;

// Lines between two points. Each user of such a glyph has an image of its own.
extern const GlyphKind kLine, kFlatLine, kSysLine, kSysBar;

// Pipes, and the machines of plants.
extern const GlyphKind kPipe, kElbow, kFlangedPipe, kFlangedElbow, kTee, kBoxValve, kDomeValve, kPump, kMotor, kHopper,
    kFunnel, kCorner;

// Symbols of machines in diagrams.
extern const GlyphKind kTankSign, kExchangerSign, kBottleSign, kConveyorSign, kCrossedSign, kStirrerSign, kConeSign,
    kZigzagSign;

// Buttons and fields with a sign on them.
extern const GlyphKind kImageOnButton, kImageOnKnob, kImageSign, kFolderButton, kWindowButton, kDropDownSign,
    kPointerSign, kPlusMinusSign, kDottedBox;

// Draws a built-in image as a part of a glyph; draws nothing for an unknown number.
void DrawPanelImage(int32_t index, const Rect& r, uint32_t frame, uint32_t fill, const Rect* source = nullptr);

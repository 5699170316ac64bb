// Kinds of glyphs that have a source of their own.
#pragma once
#include "glyphs/GlyphProcs.h"

// Rendered bodies, and what is made of them.
extern const GlyphKind kRendered, kRenderedWithSheet, kRenderedWithBox, kRenderedSlider, kRenderedTab, kRenderedPage,
    kRenderedMarkedBox, kRenderedField, kRenderedBarBox;

// Lines between two points, which each user of one has for itself.
extern const GlyphKind kLine, kFlatLine, kSysLine, kSysBar;

// Pipes and plants.
extern const GlyphKind kPipe, kElbow, kFlangedPipe, kFlangedElbow, kTee, kBoxValve, kDomeValve, kPump, kMotor, kHopper,
    kFunnel, kCorner;

// Signs of machines in plans.
extern const GlyphKind kTankSign, kExchangerSign, kBottleSign, kConveyorSign, kCrossedSign, kStirrerSign, kConeSign,
    kZigzagSign;

// Buttons and fields with a sign on them.
extern const GlyphKind kImageOnButton, kImageOnKnob, kImageSign, kFolderButton, kWindowButton, kDropDownSign,
    kPointerSign, kPlusMinusSign, kDottedBox;

// Draws a built-in image as a part of a glyph; there may be none with this number.
void DrawPanelImage(int32_t index, const Rect& r, uint32_t frame, uint32_t fill, const Rect* source = nullptr);

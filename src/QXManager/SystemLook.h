// Draws controls as the desktop draws its own, in its colours.
#pragma once
#include "qxrt/Drawing.h"

struct TextRecord;

enum SystemState : int32_t { kSysOff = 0, kSysOn = 1, kSysPressedOff = 2, kSysPressedOn = 3 };

void SysDrawRadioButton(const Rect* r, int32_t state);
void SysDrawCheckBox(const Rect* r, int32_t state);
void SysDrawCheckMark(const Rect* r);
void SysCheckMarkSize(int32_t* width, int32_t* height);
void SysDrawSquareMark(Rect* r, bool gray);  // makes r the place of the mark
void SysDrawPushButton(const Rect* r, int32_t state);
void SysDrawButtonFrame(const Rect* r, int32_t state, bool arrow);
void SysDrawArrowButton(const Rect* r, int32_t state, bool back, bool vertical);  // back: up or left
void SysDrawProgressChunks(const Rect* r, bool vertical);
void SysDrawSliderPointer(const Rect* r, bool dithered, bool back, bool vertical);

void SysDrawWhiteField(const Rect* r);
void SysDrawFieldWithFill(const Rect* r, uint32_t fill);
void SysDrawFrame69(const Rect* r);
void SysDrawTrackFace(const Rect* r, bool dithered);
void SysDrawTrackRect(const Rect* r);
void SysDrawDitheredBar(const Rect* r);
void SysDrawSunkenBorder(const Rect* r, bool vertical);
void SysDrawSunkenWell(const Rect* r, bool vertical);
void SysDrawFilledRect6(const Rect* r);
void SysPaintRect(const Rect* r, uint32_t color);
void SysDrawBevelFace(const Rect* r, int32_t state);
void SysDrawArrowFace(const Rect* r, bool pressed, int32_t direction);

void SysDrawScrollBox(const Rect* r, bool field);  // the button of a pull-down list; field: r is the list's field
void SysDrawShapeByKey(const Rect* r, uint32_t frame, uint32_t fill, uint32_t key);  // draws a mark by its ShapeFlags
// SysDrawTabPart, SysDrawPageTab and SysDrawShadedRect draw shapes in the desktop's gray.
void SysDrawTabPart(const Rect* r, uint32_t flags, uint32_t direction);
void SysDrawPageTab(const Rect* r, int32_t kind, uint32_t side);
void SysDrawShadedRect(const Rect* r, uint32_t flags, int32_t bevel, uint32_t extra, int32_t kind);

enum SystemFocus : int32_t { kFocusAround, kFocusInside, kNoFocusFrame };
// Tells how broad the frame around the control with the keyboard is; r becomes the frame's place. Outputs may be null.
int32_t SysFocusMetrics(SystemFocus focus, Rect* r, int32_t* width, int32_t* height);
void SysDrawFocusFrame(SystemFocus focus, const Rect* r);

void SysDrawTextInLook(TextRecord* text, int32_t state);  // the text is a pixel lower on pressed buttons
uint32_t SysTextColorForState(int32_t state);
uint32_t SysFrameColorForState(int32_t state);

// The connection to the X display, for the UI thread. An engine that shows nothing needs none: until it is open, and
// when there is no display, gDisplay is null and drawing draws nothing.
#pragma once
#include <cstddef>

#include "mgcore/MgTypes.h"
#include "qxrt/Display.h"

// Connects to the display that the command line or the environment names. 1 when there is none that can be used; the
// user has been told.
int32_t WOpenDisplay();
void WCloseDisplay();
bool IsDisplayNamed();  // by either
// Texts are loaded with their fonts: before panels are, also those that may never show. Nobody is told when there is no
// display.
void StartFonts();

// When the server goes away, calls of the X library do nothing from then on, and the main loop ends with 1: programs
// and their files are closed as at any other end.
int DisplayFile();                            // to wait for its events; -1 without a server
void DropRequests(struct _XDisplay* display);  // from now on

struct VisualFormat {  // how pixels hold colours
    uint32_t id;       // of the visual
    int32_t depth;
    int32_t bitsPerPixel;  // of images of that depth
    bool redLow;           // of 24 bits and more
    struct {
        int32_t shift, lost;
    } channels[3];  // red, green, blue of 15 and 16 bits
};
extern VisualFormat gVisualFormat;

bool WHasPixmapDepth(int32_t depth);
bool WIsPixmapLost(unsigned long pixmap);  // the server had no memory for it; it is asked only when it has lacked some

// How many bytes one request to the server may carry; a larger one ends the process.
size_t MostRequestBytes();
void WComputeColorShift(uint32_t mask, int32_t* lost, int32_t* shift);

// The connection to the X display, for the UI thread. It is opened when it is first needed. Before that, and when there
// is no display, gDisplay is null and drawing does nothing.
#pragma once
#include <cstddef>

#include "mgcore/MgTypes.h"
#include "qxrt/Display.h"

// Connects to the display that the command line or the environment names. 1 when no display can be used; the user has
// been told.
int32_t WOpenDisplay();
void WCloseDisplay();
bool IsDisplayNamed();  // by the command line or the environment
// Opens the display without telling the user when there is none. Texts need their fonts even if they are never shown,
// so loading a panel calls this.
void StartFonts();

// When the server goes away, calls of the X library do nothing from then on, and the main loop ends with code 1.
// Programs and their files are closed as usual.
int DisplayFile();                             // a descriptor for awaiting the display's events; -1 without a server
void DropRequests(struct _XDisplay* display);  // drops all further requests to a lost server

struct VisualFormat {  // the form of pixels
    uint32_t id;       // the id of the visual
    int32_t depth;
    int32_t bitsPerPixel;  // for images of that depth
    bool redLow;           // for pixels of 24 bits and more
    struct {
        int32_t shift, lost;
    } channels[3];  // red, green and blue in pixels of 15 and 16 bits
};
extern VisualFormat gVisualFormat;

bool WHasPixmapDepth(int32_t depth);
// True when the server had no memory for the pixmap. Asks the server only after it has ever run out of memory.
bool WIsPixmapLost(unsigned long pixmap);

// The largest size of a request to the server. A larger one would end the process.
size_t MostRequestBytes();
void WComputeColorShift(uint32_t mask, int32_t* lost, int32_t* shift);

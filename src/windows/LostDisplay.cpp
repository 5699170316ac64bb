// What the X library would send to a server that is gone. It stays in the library's buffer, and the first request that
// finds no room there ends the process; so each one is taken out as soon as it is complete.
#include <X11/Xlibint.h>

#include "windows/Display.h"

static int DropRequest(_XDisplay* display) {
    alignas(8) static char none[64];  // some calls add to the last request
    display->last_req = none;
    display->bufptr = display->buffer;
    return 0;
}

void DropRequests(_XDisplay* display) {
    display->synchandler = DropRequest;
    DropRequest(display);
}

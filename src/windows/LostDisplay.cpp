// Drops the requests of the X library after the server has gone. They would fill the library's buffer, and the first
// request without room there would end the process: so each is removed as soon as it is complete.
#include <X11/Xlibint.h>

#include "windows/Display.h"

static int DropRequest(_XDisplay* display) {
    alignas(8) static char none[64];  // some calls write to the last request
    display->last_req = none;
    display->bufptr = display->buffer;
    return 0;
}

void DropRequests(_XDisplay* display) {
    display->synchandler = DropRequest;
    DropRequest(display);
}

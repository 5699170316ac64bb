// The mouse while it drags something over a panel.
#pragma once
#include "windows/WindowsFixture.h"

inline void SendMouse(WindHandle window, int type, int x, int y, unsigned state = Button1Mask) {
    XEvent event = {};
    event.type = type;
    event.xbutton.display = gDisplay;
    event.xbutton.window = WGetXWindow(window);
    event.xbutton.x = x;
    event.xbutton.y = y;
    event.xbutton.button = type == MotionNotify ? 0 : Button1;
    event.xbutton.state = type == ButtonPress ? 0 : state;
    event.xbutton.time = 9000;
    XSendEvent(gDisplay, event.xbutton.window, 0, 0, &event);
}
// From one place of the window to another.
inline void Drag(WindHandle window, Point from, Point to, unsigned state = Button1Mask) {
    SendMouse(window, ButtonPress, from.h, from.v);
    SendMouse(window, MotionNotify, from.h + 6, from.v, state);
    SendMouse(window, ButtonRelease, to.h, to.v, state);
    WindowsFixture::Pump();
}

// A display for tests, without a desktop: one server serves all tests of the process and ends with it.
#pragma once

// Makes it the display that the environment names; false when there is none to start. Screens 0, 1 and 2 have 24, 16
// and 8 bits per pixel.
bool StartXServer(int screen = 0);

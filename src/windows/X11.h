// The X library, for sources only, without those of its macros that break names of ours.
#pragma once
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#undef FontChange
#undef None
#undef Status
#undef Bool
#undef Success
#undef Always
#undef True
#undef False

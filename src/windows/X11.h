// Includes the X library without those macros that conflict with names of the engine. For sources only.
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

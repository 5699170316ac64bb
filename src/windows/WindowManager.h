// The window manager as a service of the engine. It opens the display when the first window is made.
#pragma once
class IServiceObject;
IServiceObject* GetWindowManagerService();

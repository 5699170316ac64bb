// The window manager as a service of the engine. It needs no display until somebody makes a window.
#pragma once
class IServiceObject;
IServiceObject* GetWindowManagerService();

// When a process ends, static objects are destroyed one after the other, the latest first. The engine may still work
// then, on threads of its own. So the functions registered here are called before any of the engine's objects goes,
// however late that was made.
#pragma once

bool HaveStaticObjectsEnded();  // after that the engine can't start: libraries of the host end later

// Called at the end of the process, or when the library is unloaded; the last one is called first.
void CallAtExit(void (*function)());
// Call it after loading a foreign library that programs use until the engine has ended: then the registered functions
// run before that library's objects go, too.
void StayFirstAtExit();

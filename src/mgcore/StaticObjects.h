// When a process ends, static objects go one after the other, the latest first. The engine may still work then, on
// threads of its own. So its objects don't go before what was asked for here has been called, however late they were
// made.
#pragma once

bool HaveStaticObjectsEnded();  // from then on the engine can't start: libraries of the host end later

void CallAtExit(void (*function)());  // or when the library is unloaded; what came last is called first
// After loading a library of others, which programs use until the engine has ended: it is called before the objects of
// that go, too.
void StayFirstAtExit();

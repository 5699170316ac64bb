// When a process ends, static objects go one after the other, the latest first. The engine may still work then, on
// threads of its own. So its objects don't go before what was asked for here has been called, however late they were
// made.
#pragma once

void CallAtExit(void (*function)());  // or when the library is unloaded; what came last is called first

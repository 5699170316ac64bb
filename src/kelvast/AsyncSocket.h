// What the library for data connections needs of the engine to reach other machines: sockets that tell it of news, and
// a thread. It makes both with CreateQXClassInstance. Results are HResults.
#pragma once
#include "mgcore/MgTypes.h"

void* NewAsyncSocket();                // IZDAsyncSocket, with a reference; null when memory runs out
void* NewAsyncSocketThreadProvider();  // IZDAsyncSocketThreadProvider, as well

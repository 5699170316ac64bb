// Lets the library for data connections reach other machines: sockets that report news to a client, and a thread. The
// library makes both with CreateQXClassInstance. Results are HResults.
#pragma once
#include "mgcore/MgTypes.h"

void* NewAsyncSocket();                // IZDAsyncSocket, with a reference; null when memory runs out
void* NewAsyncSocketThreadProvider();  // IZDAsyncSocketThreadProvider, with a reference; null when memory runs out

// What tests see and change of the library for data connections that takes the place of the real one.
#pragma once
#include "tdcore/IFlexData.h"

// Its values are those of its user.
struct VelkasValues {
    IFlexData* (*create)();
    IFlexData* (*copy)(IFlexData* value);
    void (*dispose)(IFlexData* value);
    uint32_t (*size)(IFlexData* value);
    void (*setAttribute)(IFlexData* value, const char* name, IFlexData* attribute);
};

struct VelkasBehaviour {
    bool connects = true;      // else a connection waits for VelkasTell
    bool acknowledges = true;  // writes, step by step
    HResult connectResult = 0;  // others than 0 are all that the engine hears
    HResult writeResult = 0;
};

extern "C" {
void VelkasReset(const VelkasValues* values, uint32_t version);  // forgets everything
VelkasBehaviour* VelkasBehave();
// To each connection with the URL, on a thread of the library; waits until they know.
void VelkasTell(const char* url, uint32_t status, HResult error, const char* message);
int32_t VelkasConnections();  // that are not released
int32_t VelkasConnects();     // since the reset
int64_t VelkasLimits();       // the last ones: packets, and bytes above 32 bits
int32_t VelkasIsEnded();      // by the engine
}

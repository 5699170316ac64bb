// When each VI began to load, and came to an end, as a text file. Written while the setting dumpLoadLog is on. For the
// thread that loads.
#pragma once

void LoadTraceLogPhase(const char* phase, const char* file);

class IServiceObject;
IServiceObject* GetLoadTracerService();

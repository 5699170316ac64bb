// Writes a text file with the times at which each VI began and finished loading, while the setting dumpLoadLog is on.
// For the thread that loads.
#pragma once

void LoadTraceLogPhase(const char* phase, const char* file);

class IServiceObject;
IServiceObject* GetLoadTracerService();

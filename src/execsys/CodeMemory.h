// Memory for compiled code. Small blocks share mappings: making and ending a mapping interrupts all processors, and
// programs consist of thousands of VIs.
#pragma once
#include <cstddef>
#include <cstdint>

// Readable, writable, executable; holds zeros or old code; null when memory runs out.
uint8_t* NewCodeMemory(size_t size);
void FreeCodeMemory(uint8_t* start, size_t size);
bool IsCodeMemory(const void* address);
void FreeSpareCodeMemory();  // call it at the end of the engine, whose library may be unloaded next

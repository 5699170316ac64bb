// Memory for compiled code. Small blocks share mappings: making and ending a mapping interrupts all processors, and
// programs consist of thousands of VIs.
#pragma once
#include <cstddef>
#include <cstdint>

uint8_t* NewCodeMemory(size_t size);  // readable, writable, executable, zeros or old code; null when memory runs out
void FreeCodeMemory(uint8_t* start, size_t size);
bool IsCodeMemory(const void* address);
void FreeSpareCodeMemory();  // at the end of the engine, whose library may be unloaded next

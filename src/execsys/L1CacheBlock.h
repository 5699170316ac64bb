// Memory that fits the first cache of a processor, for compiled code to work on array blocks in.
#pragma once

void* NewL1CacheBlock();              // 32768 bytes on a multiple of 64, cleared; null when memory runs out
void FreeL1CacheBlock(void** block);  // may hold null; is cleared

// Application contexts by the numbers that code outside the engine knows them by. Any thread may ask.
#pragma once
#include <cstdint>

uint64_t QXContextFromId(uint32_t id);  // 0 when there is none
uint32_t QXContextGetId(uint64_t context);
uint32_t ContextSearchKey(uint64_t context);  // of its programs in run queues; 0: they have no special one

// The numbers by which external code knows application contexts. For any thread.
#pragma once
#include <cstdint>

uint64_t QXContextFromId(uint32_t id);  // 0 when there is no such context
uint32_t QXContextGetId(uint64_t context);
uint32_t ContextSearchKey(uint64_t context);  // the key of its programs in run queues; 0: none

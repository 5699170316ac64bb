// Reads resources that hold a list of texts or paths. Indices count from 1. 15 when there is no such item, or when it
// doesn't lie within the resource.
#pragma once
#include "mgcore/MgTypes.h"

// u16 count, then one length byte and the text each
MgErr FindPStrInList(const uint8_t* list, size_t size, int32_t index, const uint8_t** string);
// u32 count, then a u32 length, the text and up to 3 bytes of padding each
MgErr FindLongStringInList(const uint8_t* list, size_t size, int32_t index, const uint8_t** text, uint32_t* length);
// u32 count, then flattened paths: 'PTH0', u32 length of what follows, the path and up to 3 bytes of padding each
MgErr FindPathInList(const uint8_t* list, size_t size, int32_t index, const uint8_t** path, uint32_t* pathSize);

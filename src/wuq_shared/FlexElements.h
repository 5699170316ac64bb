// Walks over flex data without reading its values: a list of elements, each behind a 16-bit tag in the host's order.
//
//     tag & 0xE000  0x4000 attribute, number in the low 13 bits | 0x8000 marker | 0 type description | others: invalid
//
// Any peer may have made the bytes. Each function gets the end of the packet and reads nothing beyond it; an element
// that is damaged or does not fit has the size 0, and a walk that meets one answers null.
#pragma once
#include "mgcore/MgTypes.h"

int32_t FlexElementSize(const void* element, const void* end);  // from the element's tag to the next one
// The next element, or the end of the packet. tag: gets the next element's tag, or 0 at the end; may be null.
const uint8_t* FlexNextElement(const void* element, const void* end, uint16_t* tag = nullptr);
// The first type description behind a header of 4 bytes; null when there is none.
const uint8_t* FlexSkipAttributes(const void* header, const void* end);
// The attribute with this number among those that stand before the next type description, or null.
const uint8_t* FlexFindAttribute(const void* element, const void* end, uint16_t number);
// As FlexFindAttribute, but returns the place behind the attribute's tag.
const uint8_t* FlexFindAttributePayload(const void* element, const void* end, uint16_t number);
// The number of bytes that hold a fixed-point word: 1, or a power of two from 2 to 4096; 0 for more than 32768 bits.
int32_t FlexWordLengthToBytes(uint16_t bits);

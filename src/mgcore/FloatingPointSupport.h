// Floating-point numbers beyond what the compiler offers. An extended value has 10 bytes in memory: the 64-bit
// significand with its integer bit, then the word of sign and exponent.
#pragma once
#include "mgcore/MgTypes.h"

// The 16 stored bytes of an extended value and back; neither side needs to be aligned.
void FlattenExtended(const void* value, void* stored);
void UnflattenExtended(const void* stored, void* value);

// Questions to the user, and notices that he has to confirm. For the UI thread; other events are handled meanwhile, and
// programs may close panels.
//
// kind says what the message is: 48 an LStrHandle, of which it is the address; 52 a text that ends with 0; 53 a PStr. A
// button of null has its usual text. The default one is pressed by Return. 32767 as a place: wherever it fits.
#pragma once
#include "mgcore/MgTypes.h"

constexpr uint32_t kMessageIsHandle = 48, kMessageIsCText = 52, kMessageIsPStr = 53;
constexpr int32_t kAnyPlace = 32767;

// Whether it was the first button.
bool TwoButtonAlert(uint32_t kind, const void* message, ConstPStr first, ConstPStr second, int32_t defaultButton,
                    int32_t h = kAnyPlace, int32_t v = kAnyPlace, ConstPStr title = nullptr);
// The number of the button, from 1.
int32_t ThreeButtonAlert(uint32_t kind, const void* message, ConstPStr first, ConstPStr second, ConstPStr third,
                         int32_t defaultButton, int32_t h = kAnyPlace, int32_t v = kAnyPlace,
                         ConstPStr title = nullptr);

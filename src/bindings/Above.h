// What bound controls ask of those who show panels on other machines. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

void TellViewersOfBinding(const VirtualInstrument& vi, int32_t control);  // the connection's state has changed

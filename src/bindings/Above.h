// What bound controls ask of charts, and of those who show panels on other machines. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class BasicObject;
class VirtualInstrument;

void AddValueToChart(const BasicObject* control, const void* value);  // does nothing for other controls

void TellViewersOfBinding(const VirtualInstrument& vi, int32_t control);  // the connection's state has changed

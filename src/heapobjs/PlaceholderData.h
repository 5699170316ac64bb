// Tells whether controls contain objects of missing classes, of which only the bytes are kept. Ask before using such
// values. defaults: checks the default values, not the shown ones. For the UI thread.
#pragma once
class BasicObject;
class ObjectHeap;
class VirtualInstrument;

bool DCOContainsPlaceholderData(BasicObject* control, bool defaults);
bool HeapContainsPlaceholderData(ObjectHeap* heap, bool defaults);
bool VIContainsPlaceholderData(const VirtualInstrument* vi, bool defaults);  // checks its panel, if that is loaded

// Whether controls hold objects of classes that aren't in memory, of which only the bytes are kept. Whoever uses such
// values asks first. defaults: the default values, not those that show. For the UI thread.
#pragma once
class BasicObject;
class ObjectHeap;
class VirtualInstrument;

bool DCOContainsPlaceholderData(BasicObject* control, bool defaults);
bool HeapContainsPlaceholderData(ObjectHeap* heap, bool defaults);
bool VIContainsPlaceholderData(const VirtualInstrument* vi, bool defaults);  // in its panel, if that is loaded

#pragma once

class TDImpPtr;

// Numbers and Booleans, maybe in clusters and arrays. A text that such a value is read from cannot lie in it.
bool HoldsOnlyNumbers(const TDImpPtr& type);

#pragma once

class TDImpPtr;

// True for numbers and Booleans, also in clusters and arrays. Such a value has no strings, so the text that it is read
// from can't be a part of it.
bool HoldsOnlyNumbers(const TDImpPtr& type);

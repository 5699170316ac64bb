// Pages of a printer as the target of drawing.
#pragma once
#include <cstdint>

bool DrawingToPrinter();                                               // the current port is a page
void PSGetPrinterResolution(int32_t* horizontal, int32_t* vertical);   // dots per inch
int32_t PSSetPrinterResolution(int32_t horizontal, int32_t vertical);  // at most 1000 each; 1 for 0 in either: kept

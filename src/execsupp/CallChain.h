// Who called whom among running programs. So far only what others ask of it.
#pragma once

void DPrintfCallChain(const char* label);  // as a debug message; label may be null

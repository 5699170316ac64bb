// Tells which types of buffers and panels can take the values of the diagram as they are, and the other way round.
#pragma once

class TDImpPtr;

// Whether a buffer of the second type can take values of the first one as they are.
bool PassesFor(const TDImpPtr& type, const TDImpPtr& buffered);

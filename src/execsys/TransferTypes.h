// Values go from the diagram to its buffer and the panel, and back, as what the diagram has.
#pragma once

class TDImpPtr;

bool PassesFor(const TDImpPtr& type, const TDImpPtr& buffered);  // whether the other type can take them for its own

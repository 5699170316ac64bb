// Charts on panels that others see.
#pragma once

class StdGraph;

// A user or a program clears one: the others are told. True: its program is on another machine, which clears it, and
// says so then.
bool ClearChartElsewhere(const StdGraph* chart);

// What charts ask of the layer that shows panels on other machines.
#pragma once

class StdGraph;

// Tells other machines that a user or a program clears the chart. True when the chart's program runs on another
// machine, which clears the chart and reports it.
bool ClearChartElsewhere(const StdGraph* chart);
// The chart's history has begun anew: machines that show the chart get all of it with the next value.
void SendWholeHistory(const StdGraph* chart);

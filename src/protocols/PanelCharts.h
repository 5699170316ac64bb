// Charts on panels that are viewed from other machines. Viewers know a chart by the index of its control on the panel,
// and its own index among the charts of that control. On the UI thread, but for the last function.
#pragma once
#include <cstddef>
#include <cstdint>

class StdGraph;
class VirtualInstrument;

// Null when there is no such chart.
StdGraph* FindChartOfControl(const VirtualInstrument& vi, int32_t control, uint32_t chart);
void TakeOverChartPoints(const VirtualInstrument& vi,
                         int32_t control);  // takes over what the program has written, so that viewers get it
bool FPGetChartOfDDO(const StdGraph* chart, int32_t* control, uint32_t* place);
void FPClearChartHistoryOfDDO(const VirtualInstrument& vi, int32_t control, uint32_t chart);
// Has the viewers get the chart anew, from its first point on.
void FPClearRemoteChartHistory(const VirtualInstrument& vi, int32_t control, uint32_t chart);

// On the viewer's machine: shows points that have been sent. data/PanelBytes.h describes each history; those that don't
// fit change nothing.
void ShowSentPoints(const VirtualInstrument& vi, int32_t control, uint32_t histories, const uint8_t* descriptors,
                    const uint8_t* points, size_t size);
void DropSentPoints(const VirtualInstrument& vi);

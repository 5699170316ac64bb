// Charts on panels that others see: they know a chart by the place of its control on the panel, and by its own place
// among the charts of that control. On the UI thread, but for the last function.
#pragma once
#include <cstddef>
#include <cstdint>

class StdGraph;
class VirtualInstrument;

StdGraph* FindChartOfControl(const VirtualInstrument& vi, int32_t control, uint32_t chart);  // null for none
void TakeOverChartPoints(const VirtualInstrument& vi,
                         int32_t control);  // what its program has written: for the viewers
bool FPGetChartOfDDO(const StdGraph* chart, int32_t* control, uint32_t* place);
void FPClearChartHistoryOfDDO(const VirtualInstrument& vi, int32_t control, uint32_t chart);
// Its viewers need it from its first point on.
void FPClearRemoteChartHistory(const VirtualInstrument& vi, int32_t control, uint32_t chart);

// On the viewer's machine. Each history is as data/PanelBytes.h says; those that don't fit change nothing.
void ShowSentPoints(const VirtualInstrument& vi, int32_t control, uint32_t histories, const uint8_t* descriptors,
                    const uint8_t* points, size_t size);
void DropSentPoints(const VirtualInstrument& vi);

// Values of controls as bytes, for those who show a panel on another machine. On the UI thread.
#pragma once
#include <vector>

#include "tdcore/QXData.h"

struct DSHeader;
struct StripChartRec;
class VirtualInstrument;

// Tells types that the value goes to another machine, and for whom. With errors it says so when it goes.
class RTTransferDataWriter final : public QXDataWriter {
public:
    RTTransferDataWriter(OutputBuf* out, uint32_t flags, void* context, const void* value);
    ~RTTransferDataWriter() override;
    void* GetTransferContext() const override { return m_context; }
    uint32_t GetTransferWord() const override { return m_flags; }
    bool IsTransferWriter() const override { return true; }
    const void* GetValue() const { return m_value; }

private:
    void* const m_context;
    const uint32_t m_flags;
    const void* const m_value;
};

// What shows a control: its value, and the points of a chart. Behind the caller's header lie, all numbers big-endian:
//
//     for each chart history   u32 its bytes | u32 points | u32 plots per point
//     the value
//     for each chart history   u32 points since the last reset | u32 points that follow | u32 plots, of several |
//                              the points, the oldest first
struct DisplayPayload {
    UHandle bytes = nullptr;  // the caller's
    uint32_t valueSize = 0, historySize = 0, histories = 0;
};
// since: for each history the point from which on the receiver needs it, which then is the one after the last; null for
// those that nobody has been sent yet. 1: there is no such control; 2: that is too much.
MgErr BuildDisplayPayload(DSHeader* program, int32_t control, uint32_t headerSize, bool withHistory,
                          std::vector<uint32_t>* since, DisplayPayload* payload);

// A value from another machine, for panel and program. On an error both keep the old one.
MgErr SetControlFromBytes(DSHeader* program, int32_t control, const void* bytes, size_t size, uint32_t version);

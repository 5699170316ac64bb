// Sends values of controls as bytes to other machines that show a panel. For the UI thread.
#pragma once
#include <vector>

#include "tdcore/QXData.h"

struct DSHeader;
struct StripChartRec;
class VirtualInstrument;

// Tells the types that a value is sent to another machine, with the flags and the context of the transfer. The
// destructor reports an error.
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
    UHandle bytes = nullptr;  // owned by the caller
    uint32_t valueSize = 0, historySize = 0, histories = 0;
};
// since: for each history the first point that the receiver needs, and afterwards the one after the last point; null
// when nothing has been sent yet. kErrBadArg: there is no such control; kErrNoMemory: the data are too large.
MgErr BuildDisplayPayload(DSHeader* program, int32_t control, uint32_t headerSize, bool withHistory,
                          std::vector<uint32_t>* since, DisplayPayload* payload);

// Stores a value from another machine in the panel and the program. After an error both keep the old value.
MgErr SetControlFromBytes(DSHeader* program, int32_t control, const void* bytes, size_t size, uint32_t version);

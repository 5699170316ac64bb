// Lists what programs left open when they ended, for people who look for such mistakes in their programs: the file
// referenceLeaks.txt beside the application.
#pragma once
#include <span>

#include "mgcore/MgTypes.h"

class VirtualInstrument;

// The name of what a clean-up procedure closes; there is one static object beside each such procedure.
class LeakKind {
public:
    template <class Result, class... Arguments>
    LeakKind(Result (*procedure)(Arguments...), int32_t number, const char* name)
        : LeakKind(reinterpret_cast<void*>(procedure), number, name) {}
    static const LeakKind* Find(const void* procedure);  // null for a procedure without a name
    const int32_t number;
    const char* const name;

private:
    LeakKind(const void* closes, int32_t itsNumber, const char* itsName);
    const void* const m_procedure;
    const LeakKind* const m_next;
    static const LeakKind* gFirst;
};

struct LeftOpen {
    const void* procedure;
    const void* argument;
    const VirtualInstrument* vi;  // the VI that opened it; may be gone
};
bool ReportsLeaks();
void ReportCleanupLeaks(const VirtualInstrument& top, std::span<const LeftOpen> leaks, size_t registered);

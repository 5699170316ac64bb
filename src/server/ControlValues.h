// The values of a VI's controls, as programs reach them from outside: by the controls' names, on the UI thread, or by
// their numbers, on any.
#pragma once
#include <string>

#include "execsys/PanelTransfer.h"
#include "tdcore/QXDataPtr.h"

class QxVariant;
class VirtualInstrument;

bool PanelHasValues(const VirtualInstrument& vi);  // and not its program: they belong to the UI thread

// A control of a program that is in memory. Its value lies in the program's memory, or with the panel when the VI keeps
// it there.
class NamedControl {
public:
    // 1, with a text that says why: there is no such control, or expected is given and it has another type.
    MgErr Find(DSHeader* program, const std::string& name, std::string* errorText, const TDImpPtr& expected = {});
    MgErr Find(DSHeader* program, int32_t index);  // 1627: there is none

    int32_t Index() const { return m_index; }
    const TDImpPtr& Type() const { return m_type; }
    MgErr Read(void* value, bool isDefault = false) const;  // which is one of its type already
    MgErr ReadVariant(QxVariant** holder, bool isDefault = false) const;
    MgErr ReadFlat(void* value, UHandle* type) const;  // an LStrHandle and a type string; either may be null
    MgErr Write(const void* value) const;              // of its type; the panel shows it
    MgErr WriteVariant(const QxVariant& value) const;  // which is converted

private:
    DSHeader* m_program = nullptr;
    const FPDCOInfo* m_info = nullptr;  // null: the panel has the value
    int32_t m_index = -1;
    TDImpPtr m_type;
};

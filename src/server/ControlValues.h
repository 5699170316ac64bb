// The values of a VI's controls for programs outside of it: by the controls' names on the UI thread, or by their
// numbers on any thread.
#pragma once
#include <string>

#include "execsys/PanelTransfer.h"
#include "tdcore/QXDataPtr.h"

class QxVariant;
class VirtualInstrument;

// True: the panel keeps the values, not the program, and they belong to the UI thread.
bool PanelHasValues(const VirtualInstrument& vi);

// A control of a program that is in memory. Its value lies in the program's memory, or with the panel when the VI keeps
// it there.
class NamedControl {
public:
    // 1, with the reason in *errorText: there is no such control, or its type isn't the expected one.
    MgErr Find(DSHeader* program, const std::string& name, std::string* errorText, const TDImpPtr& expected = {});
    MgErr Find(DSHeader* program, int32_t index);  // kErrNoSuchIndex: there is no such control

    int32_t Index() const { return m_index; }
    const TDImpPtr& Type() const { return m_type; }
    MgErr Read(void* value, bool isDefault = false) const;  // value: an initialised value of the control's type
    MgErr ReadVariant(QxVariant** holder, bool isDefault = false) const;
    MgErr ReadFlat(void* value, UHandle* type) const;  // an LStrHandle and a type string; either may be null
    MgErr Write(const void* value) const;              // takes a value of the control's type, and shows it on the panel
    MgErr WriteVariant(const QxVariant& value) const;  // converts the value to the control's type

private:
    DSHeader* m_program = nullptr;
    const FPDCOInfo* m_info = nullptr;  // null: the panel has the value
    int32_t m_index = -1;
    TDImpPtr m_type;
};

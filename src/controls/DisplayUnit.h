// The unit in which a control shows its number. Without one nothing is converted. For the UI thread.
#pragma once
#include "heapobjs/UnitLabels.h"
#include "tdutils/Units.h"

class DisplayUnit {
public:
    DisplayUnit(const BasicObject* control, const TDImpPtr& type);
    double Convert(double value, bool toBase) const;
    double ConvertStep(double step, bool toBase) const {  // step: the difference of two values
        return toBase ? step * m_unit.scale : step / m_unit.scale;
    }

private:
    const bool m_hasUnit;
    CompiledUnit m_unit;
};

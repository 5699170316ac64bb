/*
 * Looks up the unit for a control once, on construction, and converts values by it when their type
 * has units.
 */
#include "controls/DisplayUnit.h"

#include "qxrt/Numerics.h"
#include "tdcore/TDImpPtr.h"

DisplayUnit::DisplayUnit(const BasicObject* control, const TDImpPtr& type) : m_hasUnit(type.HasUnits()) {
    if (m_hasUnit) FindUnitLabel(control, type, &m_unit);
}
double DisplayUnit::Convert(double value, bool toBase) const {
    if (m_hasUnit) ConvertUnitValue(&value, toBase, &value, kNumDouble, m_unit);
    return value;
}

// The engine's table of fixed types, open as long as this lives, as are the types of events and measurement data.
#pragma once
#include <filesystem>

#include "data/MeasurementData.h"
#include "mgcore/MGAppInterface.h"
#include "tdcore/Values.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/TDTable.h"

inline std::string BuiltFolder() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "standins/";
}

class OpenTable {
public:
    explicit OpenTable(const std::string& folder = BuiltFolder()) {
        MGSetAppPath((folder + "qxrt").c_str());
        m_error = InitTDRTableLoader();
        if (!m_error) m_error = InitEventDataTDs();
        if (!m_error) m_error = InitMDTClasses();
    }
    ~OpenTable() {
        UninitMDTClasses();
        ReleaseEventDataTDs();
        UninitTDRTableLoader();
        MGSetAppPath(nullptr);
    }
    MgErr Error() const { return m_error; }

private:
    StartTypes m_types;
    MgErr m_error;
};

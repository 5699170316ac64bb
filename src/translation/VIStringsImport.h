// Imports texts of VIs from files that translators write: window titles, descriptions, and all texts on panels. For the
// UI thread.
#pragma once
#include <memory>
#include <string>

#include "mgcore/MgTypes.h"
#include "qxrt/Paths.h"
#include "translation/VIStringsReader.h"

class VirtualInstrument;

// The result for one VI. A failure ends the import; earlier changes stay.
struct StringsImport {
    int32_t error = 0;  // StringsError; 0: none
    MgErr loading = 0;  // the error of loading the panel
    int32_t warnings = 0;
    std::string text;  // describes the error or the warnings
};
StringsImport ImportVISection(VirtualInstrument& vi, const VIStringsFile& file);

// Imports texts for VIs. A log gets an entry for each VI. tells: show errors and warnings to the user. 42: some texts
// could not be imported.
class StringsImporter {
public:
    MgErr Open(Path strings, Path log, bool tells);
    StringsImport Import(VirtualInstrument& vi);
    MgErr Finish();  // answers the first error

private:
    std::string m_strings, m_log, m_entries;
    std::unique_ptr<VIStringsFile> m_file;
    bool m_tells = false;
    MgErr m_error = 0;
};

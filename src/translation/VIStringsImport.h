// Texts of VIs out of files that translators write: the titles of windows, descriptions, and all that panels show. For
// the UI thread.
#pragma once
#include <memory>
#include <string>

#include "mgcore/MgTypes.h"
#include "qxrt/Paths.h"
#include "translation/VIStringsReader.h"

class VirtualInstrument;

// What came of it for one VI. A failure ends it; what was changed before stays so.
struct StringsImport {
    int32_t error = 0;  // StringsError; 0: none
    MgErr loading = 0;  // of the panel
    int32_t warnings = 0;
    std::string text;  // of the error or the warnings
};
StringsImport ImportVISection(VirtualInstrument& vi, const VIStringsFile& file);

// A log gets an entry for each VI. tells: the user hears of errors and warnings. 42: some texts could not be imported.
class StringsImporter {
public:
    MgErr Open(Path strings, Path log, bool tells);
    StringsImport Import(VirtualInstrument& vi);
    MgErr Finish();  // the first error

private:
    std::string m_strings, m_log, m_entries;
    std::unique_ptr<VIStringsFile> m_file;
    bool m_tells = false;
    MgErr m_error = 0;
};

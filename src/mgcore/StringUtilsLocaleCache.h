// Upper and lower case of every byte value in the process's locale, as it was when the service started.
#pragma once
#include "mgcore/MgTypes.h"

struct CaseTables {
    uint8_t lower[256];
    uint8_t upper[256];
};
extern CaseTables gCaseTables;  // those of the "C" locale before the service starts

// To be called where the process has taken on its user's locale. Turkish has cases of its own for "I" and "i", which
// would keep "MAIN.VI" from being found as "Main.vi"; then the encoding stays, with everybody else's cases.
void UseUsualCases();

// Around calls of libraries. Many choose the locale "C" for the whole process, to have a point in their numbers:
// without its letters, umlauts would be wrong in all texts and file names from then on.
class KeptLetters {
public:
    KeptLetters();
    ~KeptLetters();
    KeptLetters(const KeptLetters&) = delete;
    KeptLetters& operator=(const KeptLetters&) = delete;

private:
    const bool m_areWide;
};

class IServiceObject;
IServiceObject* GetStringUtilsLocaleCacheService();

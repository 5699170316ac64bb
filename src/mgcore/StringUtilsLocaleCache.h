// Upper and lower case of every byte value in the process's locale, as it was when the service started.
#pragma once
#include "mgcore/MgTypes.h"

struct CaseTables {
    uint8_t lower[256];
    uint8_t upper[256];
};
extern CaseTables gCaseTables;  // has the values of the "C" locale until the service starts

// Call it after the process has switched to its user's locale. Turkish has special cases for "I" and "i", so that
// "MAIN.VI" would not be found as "Main.vi". Then only the encoding is kept, with the usual cases.
void UseUsualCases();

// Put it around calls of foreign libraries. Many switch the whole process to the locale "C" to get a decimal point.
// Without a restored locale, umlauts would be wrong in all texts and file names from then on. Others, such as Python's,
// switch to the user's locale, whose special cases UseUsualCases has avoided.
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

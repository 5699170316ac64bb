// Reports failed loads: always to the log, and once for each load to people.
#pragma once
#include <iosfwd>

#include "saveload/LoadInstrumentSource.h"

// The text for people: the item, and what went wrong. savedVersion: the version of its file; 0 for an unknown one.
std::string LoadFailureText(const LinkIdentity& identity, LoadError error, uint32_t savedVersion);
void TellUserAfterLoad(MgErr err, const std::string& text, const LoadState& load);  // does nothing for a quiet load
void ReportLoadFailure(const LinkIdentity& identity, LoadError error, LoadState& load, uint32_t savedVersion);

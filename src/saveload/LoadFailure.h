// Tells why something could not be loaded: the log always, the user once for each load.
#pragma once
#include <iosfwd>

#include "saveload/LoadInstrumentSource.h"

// As users read it: what it was, and what went wrong. savedVersion: of its file; 0 when it is not known.
std::string LoadFailureText(const LinkIdentity& identity, LoadError error, uint32_t savedVersion);
void TellUserAfterLoad(MgErr err, const std::string& text, const LoadState& load);  // unless it is a quiet one
void ReportLoadFailure(const LinkIdentity& identity, LoadError error, LoadState& load, uint32_t savedVersion);

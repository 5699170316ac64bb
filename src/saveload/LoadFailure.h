// Tells why something could not be loaded: the log always, the user once for each load.
#pragma once
#include "saveload/LoadInstrumentSource.h"

void ReportLoadFailure(const LinkIdentity& identity, LoadError error, const LoadState& load, uint32_t savedVersion);

// Reports failed loads: always to the log, and once for each load to people.
#pragma once
#include <initializer_list>
#include <string>

#include "saveload/LoadInstrumentSource.h"

class PathRef;

std::string FillIn(std::string text, std::initializer_list<std::string> values);  // one for each %s

// The text for people: the item, and what went wrong. savedVersion: the version of its file; 0 for an unknown one.
std::string LoadFailureText(const LinkIdentity& identity, LoadError error, uint32_t savedVersion);
std::string LoadFailureReason(LoadError error, uint32_t savedVersion);  // without the item
// The reason why the VI in this file failed last; empty for none, and when the file has changed since.
std::string LastLoadFailure(const PathRef& file);
void TellUserAfterLoad(MgErr err, const std::string& text, const LoadState& load);  // does nothing for a quiet load
void ReportLoadFailure(const LinkIdentity& identity, LoadError error, LoadState& load, uint32_t savedVersion);

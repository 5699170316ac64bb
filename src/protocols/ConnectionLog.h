// The log of messages between panels and viewers, and the count of their bytes.
#pragma once
#include <string>

class FPConnection;
struct FPMsgInfo;

std::string FPLogLabel(const char* text);  // the text, with the time of day
void FPMessageLog(FPConnection& connection, const char* label, const FPMsgInfo& message, size_t size);
void LogNetTraffic(FPConnection& connection, const FPMsgInfo& message, size_t size, bool received);

// What goes over connections between panels and viewers: the log of messages, and the bytes that are counted.
#pragma once
#include <string>

class FPConnection;
struct FPMsgInfo;

std::string FPLogLabel(const char* text);  // with the time of day
void FPMessageLog(FPConnection& connection, const char* label, const FPMsgInfo& message, size_t size);
void LogNetTraffic(FPConnection& connection, const FPMsgInfo& message, size_t size, bool received);

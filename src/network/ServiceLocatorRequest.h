// One request to a service locator: connects, sends a GET line, and reads the answer until the other side closes.
#pragma once
#include <functional>
#include <string>

#include "qxrt/NetworkRoutines.h"

using LocatorReply = std::function<void(MgErr err, const std::string& body)>;

// Answers 1, or 0 when done was called already. done is called once, mostly on the thread that watches the sockets.
// query must be escaped. connectionOut may be null; closing that connection ends the request.
int32_t SvcLocUtil_SendRequest(uint32_t locator, const std::string& path, const std::string& query, SplitTimer timer,
                               bool ignoreResponse, uint32_t* connectionOut, LocatorReply done);

std::string EscapeForURI(const std::string& text);
MgErr CheckLocatorReply(const std::string& reply, std::string* body);
void SetServiceLocatorPort(uint16_t port);  // for tests; 3580 otherwise

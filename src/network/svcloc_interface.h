// The client of service locators, which know the ports of named services: each machine may have one. Requests don't
// hold up their caller but for the Blocking ones: the others answer 0 when the callback was called already, and 1 when
// it will be, on the thread that watches the sockets. Their connectionOut may be null; closing that connection ends
// them.
//
// Times are in milliseconds, UINT32_MAX for no limit. One slash in front of a name does not count.
#pragma once
#include <iosfwd>

#include "mgcore/MgTypes.h"

constexpr uint32_t kThisMachine = 0x7F000001;                  // for the parameter locator
using ServiceCallback = void (*)(MgErr err, uint64_t refcon);  // may be null

int32_t SvcLocUtil_GetServicePort(uint32_t locator, const std::string& name, uint16_t* port, uint32_t timeoutMs,
                                  ServiceCallback callback, uint64_t refcon, uint32_t* connectionOut);
MgErr SvcLocUtil_GetServicePortBlocking(uint32_t locator, const std::string& name, uint16_t* port, uint32_t timeoutMs);

// The engine's end removes all names that are still registered.
int32_t SvcLocUtil_RegisterService(uint32_t locator, const std::string& name, uint16_t port, uint32_t timeoutMs,
                                   ServiceCallback callback, uint64_t refcon, uint32_t* connectionOut);
MgErr SvcLocUtil_RegisterServiceBlocking(uint32_t locator, const std::string& name, uint16_t port, uint32_t timeoutMs);
// 42 for a service that this process has not registered. ignoreResponse: ends as soon as the locator has been told.
int32_t SvcLocUtil_RemoveService(uint32_t locator, const std::string& name, uint32_t timeoutMs,
                                 ServiceCallback callback, uint64_t refcon, bool ignoreResponse,
                                 uint32_t* connectionOut);
MgErr SvcLocUtil_RemoveServiceBlocking(uint32_t locator, const std::string& name, uint32_t timeoutMs,
                                       bool ignoreResponse);
// Removes all names below this one.
int32_t SvcLocUtil_RemoveServiceTree(uint32_t locator, const std::string& name, uint32_t timeoutMs,
                                     ServiceCallback callback, uint64_t refcon, bool ignoreResponse,
                                     uint32_t* connectionOut);
MgErr SvcLocUtil_RemoveServiceTreeBlocking(uint32_t locator, const std::string& name, uint32_t timeoutMs,
                                           bool ignoreResponse);

uint32_t SvcLocUtil_GetTimeout();  // the time limit for requests in the background
const std::string& SvcLocUtil_GetApplicationPrefix();

class IServiceObject;
IServiceObject* GetServLocInterfaceService();

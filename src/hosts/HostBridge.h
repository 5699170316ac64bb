// From threads of a host to the UI thread, where the application answers.
#pragma once
#include <functional>
#include <string>

#include "server/References.h"

class IServiceObject;
IServiceObject* GetHostService();  // as long as it runs hosts can use programs

struct HostAnswer {
    std::string errorText;
    AsyncRef* pending = nullptr;  // of a request that answers 55: it ends later
};
// Waits until the request has ended. 42: the service doesn't run; or the caller, on the UI thread, would wait for
// itself, because the request can't run inside of other loops.
MgErr AskServer(bool needsRootLoop, std::string* errorText, const std::function<MgErr(HostAnswer& answer)>& request);
template <class Request>  // by reference, which needs no memory
MgErr CallServer(bool needsRootLoop, std::string* errorText, const Request& request) {
    return AskServer(needsRootLoop, errorText, std::cref(request));
}

// A host's function that runs on the UI thread may never come back once the process ends: run times of languages hold
// the threads that call them then, or end them.
bool IsInHostsFunction();

// What a function of the tables answers. A text of 256 bytes, or null, gets what went wrong: the given words, or those
// for the error.
MgErr AnswerHost(MgErr err, const std::string& errorText, char* text);

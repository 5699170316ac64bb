// Passes requests from threads of a host to the UI thread, where the application answers.
#pragma once
#include <functional>
#include <string>

#include "server/References.h"

class IServiceObject;
IServiceObject* GetHostService();  // hosts can use programs while this service runs

struct HostAnswer {
    std::string errorText;
    AsyncRef* pending = nullptr;  // for a request that answers 55: the work that it still waits for
};
// Runs the request on the UI thread, and waits for its end. kErrGeneric when the service doesn't run. Also kErrGeneric
// on the UI thread itself, if the request can't run within other loops: it would wait forever.
MgErr AskServer(bool needsRootLoop, std::string* errorText, const std::function<MgErr(HostAnswer& answer)>& request);
template <class Request>  // passes the request by reference, which needs no memory
MgErr CallServer(bool needsRootLoop, std::string* errorText, const Request& request) {
    return AskServer(needsRootLoop, errorText, std::cref(request));
}

// As ResolveQXAppRef, on any thread and at any time. Null when the service doesn't run.
Held<AppRefCore> ApplicationForHost(uint32_t refnum);

// True while a host's function runs on the UI thread. It may never return if the process ends meanwhile, since the run
// times of some languages then stop or end all threads that call them.
bool IsInHostsFunction();

// Makes the answer of a function in the tables. text: null, or 256 bytes for the message, which is errorText or the
// usual text for the error.
MgErr AnswerHost(MgErr err, const std::string& errorText, char* text);

// Describes the inside of a VI in memory as JSON text: where its code and its values lie, and how large they are. The
// request, JSON too, names the wanted groups, and may name a function to be carried out. On the UI thread.
#pragma once
#include <functional>
#include <string>

class JSONGenerator;
class JSONTree;
class VirtualInstrument;
struct JSONNode;

std::string VIPrintInternalStats(VirtualInstrument& vi, const std::string& request);

struct InternalFunctionResult {
    int32_t error = 0;
    std::string text;  // the reason of the error
};
// A function that a request can name. parameters: an object. It writes the members of its result.
using InternalFunction = std::function<InternalFunctionResult(VirtualInstrument& vi, const JSONTree& tree,
                                                              const JSONNode& parameters, JSONGenerator& result)>;
// Replaces an earlier function with the name.
void RegisterInternalFunction(const std::string& name, InternalFunction function);

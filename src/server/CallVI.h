// Calls of VIs whose terminals are named: by the engine itself, and by hosts.
//
//     VICallParams params;
//     params.Input("size", GetInt32TDR(), &size).Output("name", GetStringTDR(), &name);
//     const MgErr err = CallVIByPath(path, 0, params);
#pragma once
#include "dialogs/Above.h"  // CallVIByPath
#include "server/References.h"
#include "vi/VICallParams.h"

// On the UI thread, whose events go on.
MgErr CallVIRef(uint32_t viRef, uint32_t options, const VICallParams& params);  // reserves it for the call
MgErr CallVIRefWithParams(VIRef& ref, const VICallParams& params);              // which is reserved for calls

// Somebody has the caller of a reference that is reserved for calls: gives it values, calls, and reads the results. On
// any thread.
class VIRefCall {
public:
    explicit VIRefCall(VIRef& ref);
    ~VIRefCall();
    VIRefCall(const VIRefCall&) = delete;
    VIRefCall& operator=(const VIRefCall&) = delete;
    ProxyCaller* Caller() const { return m_caller; }  // null: somebody else has it

private:
    const Held<VIRef> m_ref;
    ProxyCaller* m_caller;
};

// Starts it, and tells when it has ended. The results are in the reference's caller then.
MgErr StartVIRefCallWithCallback(VIRef& ref, const VICallParams& params, AsyncRef::Callback callback, void* userData);

// Runs it by itself, with these values on its panel. They are inputs, given by name. waits: the request, which pending
// takes, ends with the run; closes: and so does the reference. 1: a value is given by its index.
MgErr CallVIAsynchronously(VIRef& ref, const VICallParams& params, bool waits, bool closes, AsyncRef** pending);

// Ends a call that somebody else has begun through the reference; its end tells 1039. On the UI thread.
void AbortVIRefCall(VIRef& ref);

// The terminal of a name; -1 for none. Those of the other direction don't count.
enum class TerminalDirection { kAny, kInput, kOutput };
int32_t FindConnectorParamByName(const TDImpPtr& pane, const std::string& name, TerminalDirection direction);
int32_t FindConnectorParamByLabel(const TDImpPtr& pane, const std::string& label, bool isLoose);  // blanks before it

// Values that are kept for later calls, whose types may change meanwhile: see UDClass/Above.h.
class RegisteredVICallParams {
public:
    RegisteredVICallParams() = default;
    ~RegisteredVICallParams() { Assign(nullptr); }
    RegisteredVICallParams(const RegisteredVICallParams&) = delete;
    RegisteredVICallParams& operator=(const RegisteredVICallParams&) = delete;
    VICallParams* Get() const { return m_params; }
    void Assign(VICallParams* params);  // owned from now on; null for none
private:
    friend MgErr ForEachRegisteredParams(MgErr (*function)(TDImpPtr& type, void* data, void* argument), void* argument);
    VICallParams* m_params = nullptr;
};

// Calls of VIs whose terminals are named: by the engine itself, and by hosts.
//
//     VICallParams params;
//     params.Input("size", GetInt32TDR(), &size).Output("name", GetStringTDR(), &name);
//     const MgErr err = CallVIByPath(path, 0, params);
#pragma once
#include <functional>

#include "dialogs/Above.h"  // CallVIByPath
#include "server/References.h"
#include "vi/VICallParams.h"

// These call a VI on the UI thread, which goes on serving events.
MgErr CallVIRef(uint32_t viRef, uint32_t options, const VICallParams& params);  // reserves the reference for the call
// The reference is reserved for calls already.
MgErr CallVIRefWithParams(VIRef& ref, const VICallParams& params);
// The same without waiting. `ended` is called on the UI thread when the results are in their places, unless this fails.
MgErr StartVIRefCall(VIRef& ref, const VICallParams& params, std::function<void(MgErr err)> ended);

// Takes the caller of a reference that is reserved for calls, to give it values, to call, and to read the results. On
// any thread.
class VIRefCall {
public:
    explicit VIRefCall(VIRef& ref);
    ~VIRefCall();
    VIRefCall(const VIRefCall&) = delete;
    VIRefCall& operator=(const VIRefCall&) = delete;
    ProxyCaller* Caller() const { return m_caller; }  // null: another call has it

private:
    const Held<VIRef> m_ref;
    ProxyCaller* m_caller;
};

// Starts a call, whose end is told to the callback. The results are in the reference's caller then.
MgErr StartVIRefCallWithCallback(VIRef& ref, const VICallParams& params, AsyncRef::Callback callback, void* userData);

// Runs the VI by itself, with these values on its panel. They are inputs, given by name. waits: *pending becomes a
// request that ends with the run. closes: the reference is closed at that time, too. kErrBadArg: a value is given by
// its index.
MgErr CallVIAsynchronously(VIRef& ref, const VICallParams& params, bool waits, bool closes, AsyncRef** pending);

// Aborts a call that was begun elsewhere through the reference; the call ends with 1039. On the UI thread.
void AbortVIRefCall(VIRef& ref);

// Finds the terminal with a name; -1 for none. Terminals of the other direction don't count.
enum class TerminalDirection { kAny, kInput, kOutput };
int32_t FindConnectorParamByName(const TDImpPtr& pane, const std::string& name, TerminalDirection direction);
// isLoose: ignores blanks before the label.
int32_t FindConnectorParamByLabel(const TDImpPtr& pane, const std::string& label, bool isLoose);

// Parameters that are kept for later calls. Their types may change meanwhile: see UDClass/Above.h.
class RegisteredVICallParams {
public:
    RegisteredVICallParams() = default;
    ~RegisteredVICallParams() { Assign(nullptr); }
    RegisteredVICallParams(const RegisteredVICallParams&) = delete;
    RegisteredVICallParams& operator=(const RegisteredVICallParams&) = delete;
    VICallParams* Get() const { return m_params; }
    void Assign(VICallParams* params);  // takes the parameters over; null for none
private:
    friend MgErr ForEachRegisteredParams(MgErr (*function)(TDImpPtr& type, void* data, void* argument), void* argument);
    VICallParams* m_params = nullptr;
};

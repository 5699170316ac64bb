// The questions of application contexts to the layers above them.
#pragma once
#include <cstdint>
#include <iosfwd>  // for std::string
#include <memory>

class QXContext;
class TargetExecBehavior;
struct QXGuidType;

void ReleaseDVRStores(uint64_t context);   // releases all data value references of a context that closes
void ForgetApplication(uint64_t context);  // removes the references to a context that is gone
void CloseServerOf(uint64_t context);      // closes the context's server to other machines
// True while VIs are being loaded. The context is then closed after the loading, unless it is in use.
bool ClosesAfterLoad(uint64_t context);
void StartDebugServerIfEnabled(uint64_t context);  // starts the server for remote debuggers a little later
void StopAnimations();                             // the delayed calls, by which images move, are dropped
void WatchTagsOf(QXContext& context);              // makes the providers of names release the context when it closes
uint32_t CountApplicationRefs(uint64_t context);   // counts the references that programs hold

// Makes the behavior for programs that run on a real-time target. Its Init waits for the connection.
std::unique_ptr<TargetExecBehavior> MakeRTHostExecBehavior(uint32_t port);
// Describes a real-time target. When it is connected, the text also tells its memory.
std::string DescribeRTTarget(uint64_t context, const std::string& name);

// Reads a property of a project item that is a machine. Leaves *value unchanged when the property is missing.
void GetNumberOfTargetItem(const QXGuidType& item, const wchar_t* property, uint32_t* value);
void WaitForVIReset(const std::string& name);          // waits until an aborted VI has ended, for some seconds at most
bool IsResettingVI();                                  // whether such a wait is going on
uint64_t ContextOfCurrentProject();                    // 0 when no project is open
uint32_t QXContextGetThisAppRefnum(uint64_t context);  // 0 for a context that is gone
uint64_t ContextOfAppRefnum(uint32_t application);     // 0 for a refnum that is no application of this engine

// What application contexts ask of the floors above.
#pragma once
#include <cstdint>
#include <iosfwd>  // names std::string
#include <memory>

class QXContext;
class TargetExecBehavior;
struct QXGuidType;

void ReleaseDVRStores(uint64_t context);           // all references to data of a context that closes
void ForgetApplication(uint64_t context);          // its references, when it has gone
void CloseServerOf(uint64_t context);              // nobody elsewhere reaches it any more
bool ClosesAfterLoad(uint64_t context);            // VIs are just being loaded: it is closed, unless used, afterwards
void StartDebugServerIfEnabled(uint64_t context);  // for debuggers on other machines, a little later
void WatchTagsOf(QXContext& context);              // who provides names for it lets go of it when it goes
uint32_t CountApplicationRefs(uint64_t context);   // that programs hold

// For contexts whose programs run on a real-time target: its Init waits for the line.
std::unique_ptr<TargetExecBehavior> MakeRTHostExecBehavior(uint32_t port);
std::string DescribeRTTarget(uint64_t context, const std::string& name);  // on line also its memory

// A property of the item of a project that is a machine. Leaves the value when there is none.
void GetNumberOfTargetItem(const QXGuidType& item, const wchar_t* property, uint32_t* value);
void WaitForVIReset(const std::string& name);          // that is being aborted: until it has ended, or some seconds
bool IsResettingVI();                                  // that wait is going on
uint64_t ContextOfCurrentProject();                    // 0 when no project is open
uint32_t QXContextGetThisAppRefnum(uint64_t context);  // 0 for a context that has gone
uint64_t ContextOfAppRefnum(uint32_t application);     // 0 when it is no reference to an application here

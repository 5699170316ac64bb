// Requests that must not run inside of each other, because they load or open things while programs go on. A request
// that comes while another is under way waits until that has ended; its caller gets 55 and hears of the end. The
// request under way may wait for a program that it has called, or for one that this program has started: such programs
// are answered at once. For the UI thread.
#pragma once
#include <functional>

#include "server/References.h"

struct DSHeader;

// Runs the request now, or queues it when it is serial and comes inside of another one. Then it runs later with the
// same parameters; run has to look up its objects again by their numbers. A request that was cancelled doesn't run any
// more.
MgErr RunInTurn(AppRefCore& application, bool isSerial, MethodRequest& request,
                const std::function<MgErr(MethodRequest& request)>& run);
MgErr RunInTurn(AppRefCore& application, bool isSerial, VectorRequest& request,
                const std::function<MgErr(VectorRequest& request)>& run);
size_t CountWaitingRequests();

constexpr uint32_t kAskedFromInside = 0x2000;  // added to RequestOptions: a request under way waits for the caller
bool IsCalledByRequest(const DSHeader* program);
// Call it when a program is about to start another one, which doesn't count as called by it. Any thread.
MgErr NoteStart(const DSHeader* program, const DSHeader* starter);

void ReportLeftRequests();  // reports requests of any kind that still exist at the end. Any thread

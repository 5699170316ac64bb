// Requests that must not run inside of each other, because they load or open things and programs go on meanwhile. One
// that comes while another is under way waits until that has ended; who asked gets 55 and hears of the end. A program
// that the other one has called, and waits for, is answered at once, and so are those that it starts: it may wait for
// them. For the UI thread.
#pragma once
#include <functional>

#include "server/References.h"

struct DSHeader;

// Runs the request now, or queues it when it is serial and comes inside of another one. Then it runs with what the
// request had; what it is about has to be looked up again by numbers. One that was cancelled doesn't run any more.
MgErr RunInTurn(AppRefCore& application, bool isSerial, MethodRequest& request,
                const std::function<MgErr(MethodRequest& request)>& run);
MgErr RunInTurn(AppRefCore& application, bool isSerial, VectorRequest& request,
                const std::function<MgErr(VectorRequest& request)>& run);
size_t CountWaitingRequests();

constexpr uint32_t kAskedFromInside = 0x2000;  // one more of RequestOptions: a request under way waits for who asks
bool IsCalledByRequest(const DSHeader* program);
// One program is about to start another one, which doesn't count as called by it. Any thread.
MgErr NoteStart(const DSHeader* program, const DSHeader* starter);

void ReportLeftRequests();  // of any kind; at the end, when none should live. Any thread

// For programs that watch the events of others: what waits in the queues, and what has left them since the last look.
// Nothing is recorded while nobody watches.
#pragma once
#include "events/ProgramEventsPriv.h"

// The event structure that reads the queue; null: it has stopped.
void NoteEventNode(uint32_t queue, const DSHeader* program, const void* node);
bool IsEventQueueOf(uint32_t queue, const DSHeader* program, const void* node);
// reader: the queue of an event structure that looks there, too.
void NoteReaderOfQueue(uint32_t queue, uint32_t reader);
void RecordTimeout(uint32_t queue);                       // a time-out of the event structure with this queue

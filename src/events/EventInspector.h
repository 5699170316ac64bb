// For whoever watches the events of running programs: what waits in the queues, and what has left them since it looked
// last. Nothing is recorded while nobody watches.
#pragma once
#include "events/ProgramEventsPriv.h"

void NoteEventNode(uint32_t queue, const DSHeader* program, const void* node);  // which reads it; null: it has stopped
bool IsEventQueueOf(uint32_t queue, const DSHeader* program, const void* node);
void NoteReaderOfQueue(uint32_t queue, uint32_t reader);  // an event structure, by its own queue, looks there, too
void RecordTimeout(uint32_t queue);                       // of its event structure

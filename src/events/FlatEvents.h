// Events as bytes, for panels that are shown on other machines: the record as its types say, in the saved form of
// values. Addresses in it are 0. A change of a value begins with the length of its record, 4 bytes; the old and the new
// value follow the record. Without a new value the receiver takes that of its control, which may have changed since.
#pragma once
#include <string>
#include <string_view>

#include "events/ProgramEvents.h"
#include "tdcore/QXDataPtr.h"

// kErrNotSupported for events that are never sent: those of users, notifiers and libraries, and a few of the
// application.
MgErr FlattenEvent(const Event& event, std::string* bytes);
// Makes an event from bytes. Null for damaged bytes, and for events that are never sent. value: the control's value,
// for a change of it. slot: for edited cells, the slot of the record that their control uses.
EventPtr GenerateEvent(const EventSource& source, uint32_t type, std::string_view bytes, const QXDataPtr& value = {},
                       int32_t slot = -1);

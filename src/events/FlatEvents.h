// Events as bytes, for panels that are shown on other machines: the record as its types say, in the saved form of
// values. Addresses in it are 0. A change of a value has the length of its record in front, 4 bytes, and the old and
// the new value behind it. Without the new one it is what the receiver's control has, which may have changed since.
#pragma once
#include <string>
#include <string_view>

#include "events/ProgramEvents.h"
#include "tdcore/QXDataPtr.h"

// 53 for events that stay where they are: those of users, notifiers and libraries, and a few of the application.
MgErr FlattenEvent(const Event& event, std::string* bytes);
// Null for damaged bytes, and for events that are never sent. value: what the control has, for a change of its value.
// slot: of edited cells, the one of the record that their control uses.
EventPtr GenerateEvent(const EventSource& source, uint32_t type, std::string_view bytes, const QXDataPtr& value = {},
                       int32_t slot = -1);

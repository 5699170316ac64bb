// Properties that all controls have, in groups: each function answers ids of its own. They return what has changed, as
// ObjReply. For the UI thread.
#pragma once
#include "heapobjs/DDO.h"
#include "heapobjs/PropCall.h"

enum class KeyAction : uint32_t;

// Everything that can be said of a control's value: as it is, as a variant, with or without an event.
uint32_t ControlValueProperty(DDO* control, PropCall& call);
bool IsControlValueProperty(uint32_t id);

// A cluster: with Ctrl, with Shift, and the key's name. Of actions in pairs, as up and down, it begins with whether the
// second one of the pair is meant.
uint32_t KeyBindingProperty(BasicObject* object, KeyAction first, PropCall& call);

// The type definition that wraps it, or itself.
BasicObject* TypeDefOrControl(BasicObject* control);
BasicObject* GetEnclosingContainer(BasicObject* object);  // as users see it: no group, pane or wrapper

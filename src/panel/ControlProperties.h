// What programs ask of controls: see heapobjs/ObjectProperties.h. For the UI thread.
#pragma once
#include "heapobjs/DDO.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/PropCall.h"

enum class KeyAction : uint32_t;

// A cluster: with Ctrl, with Shift, and the key's name. Of actions in pairs, as up and down, it begins with whether the
// second one of the pair is meant.
uint32_t KeyBindingProperty(BasicObject* object, KeyAction first, PropCall& call);

// What its author has written about it.
MgErr WriteHelpText(BasicObject* object, const LStr* text, ObjText which);
uint32_t HelpTextProperty(BasicObject* object, ObjText which, PropCall& call);

// The type definition that wraps it, or itself.
BasicObject* TypeDefOrControl(BasicObject* control);
BasicObject* GetEnclosingContainer(BasicObject* object);  // as users see it: no group, pane or wrapper

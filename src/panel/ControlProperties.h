// Properties of controls for programs: see heapobjs/ObjectProperties.h. For the UI thread.
#pragma once
#include "heapobjs/DDO.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/PropCall.h"

enum class KeyAction : uint32_t;

// Gets or sets the key that is bound to an object, as a cluster: with Ctrl, with Shift, and the key's name. For actions
// in pairs, such as up and down, the cluster begins with a flag for the second action of the pair.
uint32_t KeyBindingProperty(BasicObject* object, KeyAction first, PropCall& call);

// Sets one of the texts that an author writes about an object.
MgErr WriteHelpText(BasicObject* object, const LStr* text, ObjText which);
uint32_t HelpTextProperty(BasicObject* object, ObjText which, PropCall& call);

// The type definition around a control, or the control itself.
BasicObject* TypeDefOrControl(BasicObject* control);
BasicObject* GetEnclosingContainer(BasicObject* object);  // as users see it: never a group, pane or wrapper

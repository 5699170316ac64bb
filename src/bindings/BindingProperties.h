// How programs, and the dialogs of editors, see and change the bindings of controls to data on the network. A binding
// belongs to the object around the control that has its value. Each change can be undone. For the UI thread.
#pragma once
#include "bindings/DataBinding.h"
#include "heapobjs/DDO.h"
#include "heapobjs/PropCall.h"

// Binds a control to an item, in place of another one that it has. access: 1 to 3, as the property.
// kErrMissingParameter for an empty URL; kErrControlKind: the object can't be bound, here and below.
MgErr BindControl(BasicObject* object, BindingKind kind, const std::string& url, uint32_t access, bool enabled);
MgErr UnbindControl(BasicObject* object, BindingKind kind);  // kErrNotBound: it isn't bound

std::string BindingTip(const BasicObject* sign);  // what the sign beside a control means; empty for other objects

// Properties. Reading one of a control that isn't bound gives an empty value; writing one is an error.
uint32_t BindingURL(DDO* control, BindingKind kind, PropCall& call);
uint32_t BindingAccess(DDO* control, BindingKind kind, PropCall& call);  // 3: publishes and subscribes; 1 and 2: one
uint32_t BindingFlag(DDO* control, BindingKind kind, uint32_t bit, PropCall& call);
uint32_t BindingStatus(DDO* control, BindingKind kind, PropCall& call);  // a number and a text
uint32_t BindingSignShown(DDO* control, BindingKind kind, PropCall& call);
uint32_t BindingVariable(DDO* control, PropCall& call);
uint32_t BindingItemKind(DDO* control, PropCall& call);  // 0 none, 1 a URL, 2 a shared variable

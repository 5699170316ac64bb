// What strings and paths have in common: a box with one text, which scrolls when there is more of it. For the UI
// thread.
#pragma once
#include "heapobjs/LabelEditing.h"

class DDO;

Label* TextOfBox(const DDO* control);  // null when it has none, as damaged ones do
// What the wheel does over it: kScrollAction with how far, or kSwallowedAction.
uint32_t TextBoxWheelAction(DDO* control, DoitStep at, ActionRecord& record);
uint32_t ScrollTextBox(const DDO* control, const ActionRecord& record);      // by lines, and by pixels to the side
uint32_t RemoveUselessBar(const DDO* control);                               // from a box that is too low for it
void PutTextEventTarget(DDO* control, DoitStep at, ActionRecord& record);    // a click into the text is the control's
uint32_t DragOptionProperty(DDO* control, uint32_t option, PropCall& call);  // one of Annex::Options
uint32_t TextBarProperty(DDO* control, PropCall& call);                      // whether its upright bar shows
const void* ShownValueOf(const DDO* control);  // what its owner has for it; null for nothing
// The button beside it that opens a dialog is a Boolean with a value of its own, which is false again for each click.
bool IsBrowseButton(const BasicObject* part);
void* BrowseButtonValue(const BasicObject* button);  // null where a damaged panel has something else

// Shows a menu of a list of the engine's texts at the control; the number of the one that was chosen, or 0. The control
// may have gone by then. disabled: a bit for each that cannot be chosen, from 0x2 on.
int32_t ChooseText(DDO* control, Point where, int32_t list, int32_t count, int32_t current, uint32_t disabled = 0);

// What strings and paths have in common: a box with one text, which scrolls when there is more of it. For the UI
// thread.
#pragma once
#include <functional>

#include "heapobjs/LabelEditing.h"

class DDO;

Label* TextOfBox(const DDO* control);  // null when there is none, as in damaged panels
// The action when the wheel is turned over the text: kScrollAction with the distance, or kSwallowedAction.
uint32_t TextBoxWheelAction(DDO* control, DoitStep at, ActionRecord& record);
uint32_t ScrollTextBox(const DDO* control, const ActionRecord& record);  // by lines, sideways by pixels
// Texts that don't show from their beginning, also within clusters and type definitions.
void ForEachScrolledText(const BasicObject* control, const std::function<void(Label*)>& function);
// Hides the scroll bar of a box that is too low for it.
uint32_t RemoveUselessBar(const DDO* control);
// Clicks into the text become the control's own.
void PutTextEventTarget(DDO* control, DoitStep at, ActionRecord& record);
uint32_t DragOptionProperty(DDO* control, uint32_t option, PropCall& call);  // option: one of Annex::Options
uint32_t TextBarProperty(DDO* control, PropCall& call);                      // whether the upright scroll bar shows
const void* ShownValueOf(const DDO* control);  // the value as the control's owner has it; null for none
// The button beside a text opens a dialog. It is a Boolean with a value of its own, which is false again before each
// click.
bool IsBrowseButton(const BasicObject* part);
void* BrowseButtonValue(const BasicObject* button);  // null when a damaged panel has something else there
bool FrameHoldsButton(const DDO* control);           // only there can the text take the room of a hidden button

// Shows a menu of the engine's texts at the control, from the list with that number. Answers the number of the chosen
// text, or 0. The control may have gone by then. disabled: a bit for each text that can't be chosen, from 0x2 on.
int32_t ChooseText(DDO* control, Point where, int32_t list, int32_t count, int32_t current, uint32_t disabled = 0);

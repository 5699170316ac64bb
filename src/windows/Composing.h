// Text that an input method of the desktop makes out of several keys, while the user hasn't finished it. It belongs to
// what had the keys when it was typed: whoever takes them away has it handed over first. For the UI thread.
#pragma once
#include <string>
#include <vector>

#include "qxrt/Windows.h"

union _XEvent;
struct _XIC;
struct _XIM;

std::vector<WEvent> TakeComposedKeys(WindHandle window);  // what there is for that window; the method forgets it
void FinishComposing();                                   // the window gets it: the user goes on elsewhere
bool WasHandedOver(const std::string& text);              // methods that are slow commit it then, too: once
bool HandleInputMethodMessage(_XEvent* message);          // one that belongs before the next event, if there is any
void ShowComposing();                                     // at the caret, which may have moved

_XIC* CreateComposingContext(_XIM* method, unsigned long xWindow);
void ChangeComposing(unsigned long xWindow, int32_t first, int32_t length, const std::wstring& more);  // by the method
void NoteKeyOfMethod(unsigned long xWindow);  // it has taken one, and makes a text of it, perhaps
void ForgetComposing(unsigned long xWindow);  // the method has finished it, or the context is gone

// Keys, as Input.cpp understands them.
std::vector<WEvent> KeysOfText(const std::string& text, WindHandle window);
WindHandle WindowWithKeysOf(unsigned long xWindow);  // that may be a modal one, or a floater

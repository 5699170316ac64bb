// Who types while a window comes hasn't read it, but his next blank or Return goes there: it would answer an alarm's
// question. So such keys don't count before he has paused, or clicked, and a click doesn't that was on its way.
#pragma once
#include "qxrt/Windows.h"

union _XEvent;

void WAwaitPause(WindHandle window);  // it has just come, and asks something
// Any window: only while the user types a text, or works with another application.
void NoteNewWindow(WindHandle window);
void NoteRaisedWindow(WindHandle window);
void ForgetUnread(WindHandle window);                            // it ends
bool IsAnswerToUnread(const _XEvent& press, const WEvent& key);  // each key is told, in the order of time
void NoteTakenKey(WindHandle window);  // the one that was told last: if that letter does something, he has read it
bool IsClickOnUnread(const _XEvent& press, WindHandle window);  // each press of a button is told

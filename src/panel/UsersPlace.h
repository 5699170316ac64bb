// Where the user is on a panel: the control with the focus, and what is selected in its text. Whoever takes over what
// was typed, and does something else, brings him back there afterwards. For the UI thread.
#pragma once
#include "heapobjs/KeptObjects.h"

class UsersPlace {
public:
    explicit UsersPlace(ObjectHeap* heap);                    // in the panel, or in one that a subpanel of it shows
    BasicObject* Control() const { return m_control.Get(); }  // null when nothing had the focus, or it is gone
    // A command ends the entry of a number or time: the next digits begin a new one.
    void Return(bool afterCommand = false) const;

private:
    KeptObject m_control;
    KeptPath m_path;  // it also knows the element of an array
    TextRecord* m_text = nullptr;
    int32_t m_start = 0, m_end = INT32_MAX;
    bool m_isTypedNumber = false;  // or time
};

// Puts the way to the object with the focus into the current context. False when nothing has it.
bool FindWayToFocus(const ObjectHeap* heap);

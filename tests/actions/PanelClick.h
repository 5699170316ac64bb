// Panels whose objects are a test's own, and clicks on them that come from the display.
#pragma once
#include <gtest/gtest.h>

#include "heapobjs/Actions.h"
#include "heapobjs/DDO.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SuperCluster.h"
#include "typedesc/InstrTypes.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/WindowsFixture.h"

// A panel of one pane, which begins at (0, 0). The VI has it from now on.
inline Pane* MakePanel(VirtualInstrument& vi, Rect bounds = {0, 0, 100, 200}) {
    // The heap goes to the VI before anything is put into it, so callers get a pane that they must
    // not free. The pane is the heap's root here; MakeFullPanel puts a panel above it later.
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    EXPECT_EQ(0, vi.SetFPHeap(heap));
    auto* const pane = static_cast<Pane*>(NewObject(heap, 0, kPaneClass));
    pane->bounds = bounds;
    pane->zPlaneList = NewObjList(heap, 0);
    HeapExtension(heap)->root = pane;
    HeapExtension(heap)->pBounds = bounds;
    return pane;
}
template <class T>
T* AddPart(Grouper* owner, int32_t classId, int16_t partID, Rect bounds) {
    // The part is known to its owner by the list and knows its owner by the pointer; both are set
    // here. The list is made with the first part, so an owner that never gets one keeps a null
    // partsList.
    auto* const part = static_cast<T*>(NewObject(owner->heap, 0, classId));
    part->owner = owner;
    part->partID = partID;
    part->bounds = bounds;
    if (!owner->partsList) owner->partsList = NewObjList(owner->heap, 0);
    EXPECT_EQ(0, ObjListInsert(&owner->partsList, part, ObjList::kAtEnd));
    return part;
}
template <class T>
T* AddToPane(Pane* pane, int32_t classId, Rect bounds = {}) {
    auto* const object = static_cast<T*>(NewObject(pane->heap, 0, classId));
    object->owner = pane;
    // Some classes have no bounds, and for them the argument is ignored.
    if constexpr (requires { object->bounds; }) object->bounds = bounds;
    EXPECT_EQ(0, ObjListInsert(&pane->zPlaneList, object, ObjList::kAtEnd));
    return object;
}

// The same as saved panels are: a root with a pane. Controls have their values, for which there must be a type manager.
inline SuperCluster* MakeFullPanel(VirtualInstrument& vi, Rect bounds = {0, 0, 100, 200}) {
    // MakePanel has made the pane the root, so the new panel must take that place and become the
    // pane's owner. It also gets the empty ddoList into which AddControl puts its controllers.
    Pane* const pane = MakePanel(vi, bounds);
    auto* const panel = static_cast<SuperCluster*>(NewObject(pane->heap, 0, kFrontPanelClass));
    panel->paneHierarchy = pane;
    panel->ddoList = NewObjList(pane->heap, 0);
    pane->owner = panel;
    HeapExtension(pane->heap)->root = panel;
    return panel;
}
inline uint32_t AddTypeToVI(const ObjectHeap* heap, const TDImpPtr& type) {  // controls name it by the answer
    VISettingsRecord& settings = HeapGetVI(heap)->Settings();
    uint32_t typeIndex = 0;
    // The VI's type record is made for the first type only; later types are added to the same
    // record.
    if (!gTypeManager->HasInstrTypeRec(settings)) gTypeManager->NewInstrTypeRec(settings);
    EXPECT_EQ(0, gTypeManager->AddType(settings, type, &typeIndex));
    return typeIndex;
}
inline void (*gOnNewControl)(BasicObject* control) = nullptr;  // see controls/DefinedControl.h
template <class T>
T* AddControl(SuperCluster* panel, int32_t classId, const TDImpPtr& type, Rect bounds) {
    const uint32_t typeIndex = AddTypeToVI(panel->heap, type);
    auto* const controller = AddToPane<FPDCO>(panel->GetPane(), kFPDCOClass);
    EXPECT_EQ(0, ObjListInsert(&panel->ddoList, controller, ObjList::kAtEnd));
    auto* const control = static_cast<T*>(NewObject(panel->heap, 0, classId));
    control->owner = controller;
    control->bounds = bounds;
    control->typeDesc = controller->typeDesc = typeIndex;
    controller->ddo = control;
    EXPECT_EQ(0, controller->AllocData());
    if (gOnNewControl) gOnNewControl(control);
    return control;
}

// At a place of the window, counted from its first pixel.
inline void SendButton(WindHandle window, int type, int x, int y, unsigned button = 1) {
    XEvent event = {};
    event.type = type;
    event.xbutton.display = gDisplay;
    event.xbutton.window = WGetXWindow(window);
    event.xbutton.x = x;
    event.xbutton.y = y;
    event.xbutton.button = button;
    // X reports the buttons as they were just before the event, so a press has none and a release
    // has its own: 0x80 << 1 is 0x100, which is Button1Mask, and button 3 gives 0x400.
    event.xbutton.state = type == ButtonRelease ? 0x80u << button : 0;
    event.xbutton.time = 1000;
    // With an empty event mask X sends the event to the client that created the window. Xlib may
    // keep the request in its output buffer, so the event need not be in the queue when this
    // returns.
    XSendEvent(gDisplay, WGetXWindow(window), 0, 0, &event);
}
inline void SendKey(WindHandle window, KeySym symbol, unsigned state = 0) {
    XEvent event = {};
    event.xkey.display = gDisplay;
    event.xkey.window = WGetXWindow(window);
    event.xkey.keycode = XKeysymToKeycode(gDisplay, symbol);
    event.xkey.state = state;
    event.xkey.time = MilliSecs();
    // One record serves for both halves of the key stroke, so press and release have the same time
    // and modifiers.
    for (const int type : {KeyPress, KeyRelease}) {
        event.type = type;
        XSendEvent(gDisplay, event.xkey.window, 0, 0, &event);
    }
}
inline void Click(WindHandle window, int x, int y, unsigned button = 1) {
    SendButton(window, ButtonPress, x, y, button);
    SendButton(window, ButtonRelease, x, y, button);
}

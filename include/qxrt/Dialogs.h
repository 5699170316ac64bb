/* Dialogs: panels that the user answers before he does anything else. The application's resource file has them, under
 * numbers; their controls are items, counted from 1 in the order of the panel. For the UI thread.
 *
 *     int32_t OnItem(WEvent* event, ObjectHeap* dialog, void* data) {
 *         if (event->what == 33) DlgQuit(dialog, 1); // the user has operated an item
 *         return 0;
 *     }
 *     ObjectHeap* const dialog = DlgLoad(refnum, 128, NULL, 1, OnItem, NULL); // of the resource file with that number
 *     if (dialog) {
 *         DlgShow(dialog, 1);
 *         if (DlgBoxLoop(dialog) == 1) puts("answered");
 *         DlgUnload(dialog);
 *     }
 *
 * Items and dialogs that there are not: a message to the log, and nothing happens. */
#ifndef QXRT_DIALOGS_H
#define QXRT_DIALOGS_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"
#include "qxrt/Windows.h"

#ifdef __cplusplus
#include <string>
#include <vector>
class BasicObject;
class ObjectHeap;
#else
typedef struct BasicObject BasicObject;
typedef struct ObjectHeap ObjectHeap;
#endif

/* Tells what the user did to an item; part of the event's data. */
typedef struct {
    int32_t item;    /* 0: no item; -1: an unknown one */
    uint32_t reply;  /* bit 0x8: the item's value has changed */
    void* record;    /* of the panel */
    uint32_t action; /* of the panel */
    void* path;
} DialogItemEvent;
/* Gets the events of the dialog's window before the panel does; a result other than 0 means that the event has been
 * handled. Additional event codes: 33 for an item, 34 for the mouse and 35 for a key in an item, 39 when the user
 * closes the dialog, and 40 at the dialog's end. */
typedef int32_t (*DialogProc)(WEvent* event, ObjectHeap* dialog, void* data);
QX_EXPORT int32_t DlgDefaultProc(WEvent* event, ObjectHeap* dialog, void* data); /* always 0 */

/* Loads a dialog; null when there is none with this number. It is hidden at first, and in the middle of the screen. */
QX_EXPORT ObjectHeap* DlgLoad(uint32_t file, uint32_t id, WindHandle parent, uint32_t style, DialogProc procedure,
                              void* data);
/* window: the window to use, or null for a new one. context: the application context of the dialog, or 0. */
QX_EXPORT ObjectHeap* DlgLoadEx(uint32_t file, uint32_t id, WindHandle parent, uint32_t style, DialogProc procedure,
                                void* data, WindHandle window, uint64_t context);
QX_EXPORT void DlgUnload(ObjectHeap* dialog);
QX_EXPORT void* DlgGetData(ObjectHeap* dialog);
QX_EXPORT void DlgSetData(ObjectHeap* dialog, void* data);

/* DlgBoxLoop shows the dialog until DlgQuit is called, and answers the result given there. It may be called by the
 * procedure of another dialog, which then continues. DlgBoxStep only handles the events that have happened; dialog
 * may be null. */
QX_EXPORT uint32_t DlgBoxLoop(ObjectHeap* dialog);
QX_EXPORT uint32_t DlgBoxStep(ObjectHeap* dialog);
QX_EXPORT MgErr DlgQuit(ObjectHeap* dialog, uint32_t result);
QX_EXPORT MgErr DlgPostQuit(ObjectHeap* dialog, uint32_t result, uint32_t unload);

/* Positions refer to the window's content on the screen; 32767 centres it. */
QX_EXPORT MgErr DlgShow(ObjectHeap* dialog, uint32_t drawNow);
QX_EXPORT MgErr DlgHide(ObjectHeap* dialog);
QX_EXPORT MgErr DlgSetTitle(ObjectHeap* dialog, ConstPStr title);
QX_EXPORT void DlgMove(ObjectHeap* dialog, int32_t h, int32_t v);
QX_EXPORT void DlgSize(ObjectHeap* dialog, const Rect* content); /* null: makes room for all items */
/* In coordinates of the window. */
QX_EXPORT void DlgGetItemRect(ObjectHeap* dialog, int32_t item, Rect* out, int32_t selector);
/* Also in coordinates of the window. */
QX_EXPORT void DlgGetItemBounds(ObjectHeap* dialog, int32_t item, Rect* out, int32_t selector);
QX_EXPORT void DlgSetItemRect(ObjectHeap* dialog, int32_t item, const Rect* r);
QX_EXPORT void DlgMoveItemTo(ObjectHeap* dialog, int32_t item, const Rect* r);
QX_EXPORT void DlgOffsetItem(ObjectHeap* dialog, int32_t item, PackedPoint offset);
QX_EXPORT void DlgFitWindowToItems(ObjectHeap* dialog, int32_t first, int32_t last, int32_t margin, Rect* out);
/* Moves all items, so that an item and those from first to last are in the middle of a window as large as the
 * rectangle. */
QX_EXPORT void DlgCenterItemsInRect(ObjectHeap* dialog, int32_t item, int32_t first, int32_t last, const Rect* r);
/* Find the object on the panel that holds an item's value, and the item for such an object. Null and 0 when there is
 * none. */
QX_EXPORT void* DItemToDCOId(ObjectHeap* dialog, uint32_t item);
QX_EXPORT int32_t DCOIdToDItem(ObjectHeap* dialog, const void* controller);
QX_EXPORT int32_t ZPlaneIndexToDItem(ObjectHeap* dialog, uint32_t index); /* index 0 is the frontmost item */
QX_EXPORT uint32_t DlgCreate(void);                                       /* 0: dialogs come from the resource file */
/* The control of an item; null when it doesn't belong to the class or to one derived from it. */
QX_EXPORT BasicObject* DlgGetItemOfClass(ObjectHeap* dialog, int32_t item, int32_t classId);
/* New windows open beside the front window: this gives the place of its content on the screen. 0: no window is
 * shown. */
QX_EXPORT int32_t DlgGetFrontWindowRect(Rect* content);

/* Values of items. code is the type of the value: 33 a byte for true or false, 48 and 56 a string, 50 a path, 52 a
 * text that ends with a zero byte, 53 a text with its length in front, 55 a tag, 64 an array of i32, and the codes
 * of numbers. 16 when the item can't have such a value; 1 when it has no value. An array is read with 52, as an array
 * of strings with its dimensions. */
enum {
    kRowValue = 3,
    kNumberValue = 10,
    kBooleanValue = 33,
    kStringValue = 48,
    kPathValue = 50,
    kCTextValue = 52,
    kPStrValue = 53,
    kTagValue = 55,
    kStringByAddressValue = 56,
    kRowsValue = 64
};
QX_EXPORT MgErr DlgSetCtrlVal(ObjectHeap* dialog, int32_t item, uint32_t code, const void* value);
QX_EXPORT MgErr DlgGetCtrlVal(ObjectHeap* dialog, int32_t item, uint32_t code, void* value);
QX_EXPORT void DlgSetBoolText(ObjectHeap* dialog, int32_t item, ConstPStr text);
QX_EXPORT void DlgSetRadioGroup(ObjectHeap* dialog, int32_t first, int32_t last, int32_t chosen);
QX_EXPORT void DlgShowControl(ObjectHeap* dialog, int32_t item);
QX_EXPORT void DlgHideControl(ObjectHeap* dialog, int32_t item);
QX_EXPORT void DlgGrayControl(ObjectHeap* dialog, int32_t item, int32_t state); /* 1: disabled, 2: disabled and gray */
/* Button counts from 0. */
QX_EXPORT void DlgGrayControlElement(ObjectHeap* dialog, int32_t item, int32_t button, int32_t state);
QX_EXPORT void DlgRefresh(ObjectHeap* dialog, int32_t item);
QX_EXPORT void DlgDisableTextSelection(ObjectHeap* dialog, int32_t item, uint32_t disable);
/* Scroll bars of a string appear only when its text doesn't fit. */
QX_EXPORT void DlgSetTextScrollbars(ObjectHeap* dialog, int32_t item, uint32_t vertical, uint32_t horizontal);
QX_EXPORT void DlgSetTextVScrollbar(ObjectHeap* dialog, int32_t item);
QX_EXPORT void DlgDisableNumericSelection(ObjectHeap* dialog, int32_t item, uint32_t disable);

/* Rings of texts, pictures or both. An index beyond the last item appends. picture is copied; null for none. */
typedef struct {
    Rect bounds;
    uint32_t foreground, background;
    int32_t image;
} DlgRingPicture;
QX_EXPORT MgErr DlgClearRingItems(ObjectHeap* dialog, int32_t item);
QX_EXPORT MgErr DlgInsertRingItem(ObjectHeap* dialog, int32_t item, ConstPStr text, const DlgRingPicture* picture,
                                  int32_t index, uint32_t disabled);
QX_EXPORT MgErr DlgSetRingFromStringList(ObjectHeap* dialog, int32_t item, int32_t list);

/* Keys. A key that is bound to an item operates it: Return, for example, presses a button. */
QX_EXPORT int32_t DlgGetKbdFocus(ObjectHeap* dialog); /* 0: no item has it */
QX_EXPORT MgErr DlgSetKbdFocus(ObjectHeap* dialog, int32_t item, int32_t selectFrom, int32_t selectTo);
typedef struct {
    int32_t code, character;
    uint32_t modifiers;
} DialogKey;
QX_EXPORT void DlgSetHotKey(ObjectHeap* dialog, int32_t item, const DialogKey* key,
                            int32_t action);                                   /* -1: presses the button */
QX_EXPORT int32_t DlgFindHotKeyItem(ObjectHeap* dialog, const DialogKey* key); /* 0: not bound */
QX_EXPORT void DlgClearHotKeys(ObjectHeap* dialog);

/* Dialog procedures call this first. It handles the help button and the key F1; 1: the event has been handled. */
QX_EXPORT int32_t DlgHandleHelpEvent(WEvent* event, ObjectHeap* dialog, int32_t helpItem);

/* Lists. Rows count from 0. */
QX_EXPORT int32_t DlgGetListRowCount(ObjectHeap* dialog, int32_t item);
QX_EXPORT void DlgDeleteList(ObjectHeap* dialog, int32_t item);
QX_EXPORT MgErr DlgInsertListItem(ObjectHeap* dialog, int32_t item, int32_t row, ConstPStr text, int32_t symbol);
QX_EXPORT MgErr DlgReplaceListItem(ObjectHeap* dialog, int32_t item, int32_t row, ConstPStr text, int32_t symbol);
/* A row beyond the end: removes the last one. */
QX_EXPORT void DlgDeleteListItem(ObjectHeap* dialog, int32_t item, int32_t row);
QX_EXPORT int32_t DlgFindListItem(ObjectHeap* dialog, int32_t item, ConstPStr text); /* -1: not found */
QX_EXPORT void DlgEnableListItem(ObjectHeap* dialog, int32_t item, int32_t row, uint32_t enable);
QX_EXPORT int32_t DlgIsListItemEnabled(ObjectHeap* dialog, int32_t item, int32_t row);
QX_EXPORT int32_t DlgGetListItemGlyph(ObjectHeap* dialog, int32_t item, int32_t row);
QX_EXPORT void DlgSetListItemGlyph(ObjectHeap* dialog, int32_t item, int32_t row, int32_t symbol);
QX_EXPORT void DlgSetListTopRow(ObjectHeap* dialog, int32_t item, int32_t row);
/* The next selected row after the given one; -1 when there is none. */
QX_EXPORT int32_t DlgGetSelectedMultiListItem(ObjectHeap* dialog, int32_t item, int32_t after);
QX_EXPORT int32_t DlgGetNumSelectedListItems(ObjectHeap* dialog, int32_t item);
/* Row -1 selects nothing. */
QX_EXPORT void DlgSetSelectedListItem(ObjectHeap* dialog, int32_t item, int32_t row, uint32_t scroll);
/* Reports each double click once; otherwise 0. */
QX_EXPORT int32_t DlgGetDoubleClickListItem(ObjectHeap* dialog, int32_t item, int32_t* row);
QX_EXPORT void DlgClearList(ObjectHeap* dialog, int32_t item, uint32_t reset); /* reset 0 keeps the selection */
/* texts: one after the other, each with its length in front; null empties the list. */
QX_EXPORT MgErr DlgReplaceList(ObjectHeap* dialog, int32_t item, CPStrHandle texts);
QX_EXPORT int32_t DlgSetListItemGlyphFlags(ObjectHeap* dialog, int32_t item, int32_t row, uint32_t flags);
QX_EXPORT MgErr DlgMCListChangeGlyphs(ObjectHeap* dialog, int32_t item, int32_t first, int32_t count,
                                      const int32_t* symbols, int32_t column);
QX_EXPORT void DlgSetListMultiSelect(ObjectHeap* dialog, int32_t item, uint32_t on);
/* The first selected row and its text; 0 when nothing is selected. Outputs may be null. */
QX_EXPORT int32_t DlgGetSelectedListItem(ObjectHeap* dialog, int32_t item, int32_t* row, LStrHandle text);
QX_EXPORT int32_t DlgGetSelectedListItemText(ObjectHeap* dialog, int32_t item, int32_t* row, PStr text);
QX_EXPORT MgErr DlgSelectMultiListItems(ObjectHeap* dialog, int32_t item, int32_t count, const int32_t* rows,
                                        uint32_t select);
QX_EXPORT void DlgClearListSelection(ObjectHeap* dialog, int32_t item);
QX_EXPORT MgErr DlgUpdateListNow(ObjectHeap* dialog, int32_t item); /* 1: the item isn't a list */

/* For code that operates items itself: these tell the dialog what has happened to an item. path is the one from item
 * events. 1: the dialog's procedure has handled the event. */
QX_EXPORT int32_t DlgObjPathToDItem(ObjectHeap* dialog, void* path); /* 0: not an item */
QX_EXPORT void DlgDispatchEvent(ObjectHeap* dialog, void* path, uint32_t reply, void* record, uint32_t action);
QX_EXPORT int32_t DlgDispatchMouseEvent(ObjectHeap* dialog, void* path, uint32_t reply, void* record, uint32_t action);
QX_EXPORT int32_t DlgDispatchKeyEvent(ObjectHeap* dialog, void* path, WEvent* key);
QX_EXPORT int32_t DlgDispatchHelpEvent(BasicObject* object, uint32_t word);
/* For events of the dialog's window; 0: the panel handles the event. */
QX_EXPORT int32_t DlgFilterVIEvents(WEvent* event, ObjectHeap* dialog);

#ifdef __cplusplus
/* The same functions for strings and vectors of C++. */
QX_EXPORT MgErr DlgSetTitleStd(ObjectHeap* dialog, const std::string& title);
QX_EXPORT void DlgSetBoolTextStd(ObjectHeap* dialog, int32_t item, const std::string& text);
QX_EXPORT MgErr DlgSetCtrlValText(ObjectHeap* dialog, int32_t item, const std::string& text);
QX_EXPORT void DlgGetCtrlValText(ObjectHeap* dialog, int32_t item, std::string* text);
/* Gives the selected rows, and their texts unless texts is null. 0 when the item isn't a list, or when a list for a
 * single selection has none. */
QX_EXPORT int32_t DlgGetSelectedListItems(ObjectHeap* dialog, int32_t item, std::vector<int32_t>* rows,
                                          std::vector<std::string>* texts);
QX_EXPORT int32_t DlgSetSelectedListItems(ObjectHeap* dialog, int32_t item, const std::vector<int32_t>& rows,
                                          uint32_t scroll);
#endif

/* Lets the user choose a file or folder. path is where the dialog begins, and becomes the chosen path. options: see
 * FileDialogOptions in the engine's dialogs/FileDialog.h; filters: a list of filters of the application, or -1.
 * Patterns are separated by semicolons. Texts may be null. 43: cancelled; 6: another such dialog is open. update
 * isn't used any more. */
QX_EXPORT MgErr ExtFileDialog(ConstPStr prompt, Path path, ConstPStr name, ConstPStr pattern, uint32_t options,
                              int32_t filters, void* update);

#endif

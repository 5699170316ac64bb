/* Functions of menus for external code. For the user-interface thread, except those for the menus of programs.
 *
 *     LStrHandle title = NULL;
 *     if (!RTMGetMenuItemString(&refnum, text, 0, &title)) printf("%.*s\n", (*title)->cnt, (*title)->str);
 */
#ifndef QXRT_MENUS_H
#define QXRT_MENUS_H

#include "qxrt/Strings.h"

/* The text of an item in the menu of a program, found by its tag. marked: puts "_" in front of the character that
 * chooses the item. 1 for an unknown menu or item, and for a null argument. */
QX_EXPORT MgErr RTMGetMenuItemString(const uint32_t* menu, LStrHandle tag, uint8_t marked, LStrHandle* text);
QX_EXPORT MgErr RTMGetDefaultMenuShortcut(void); /* always 1: there is none */

/* Whether the text fits below a picture in a menu. */
QX_EXPORT int32_t CheckShortNameSize(const char* text, int32_t length);
QX_EXPORT const uint32_t gDisplayFormatMenuItems[4]; /* the ways to display strings */

/* Searches belong to an editor: these find nothing. */
QX_EXPORT int32_t ProgrammaticFind(void);
QX_EXPORT void ProgrammaticFindHiliteResult(void);

#endif

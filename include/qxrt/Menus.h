/* What external code asks of menus. For the user-interface thread, but for the menus of programs.
 *
 *     LStrHandle title = NULL;
 *     if (!RTMGetMenuItemString(&refnum, text, 0, &title)) printf("%.*s\n", (*title)->cnt, (*title)->str);
 */
#ifndef QXRT_MENUS_H
#define QXRT_MENUS_H

#include "qxrt/Strings.h"

/* The text of an item in a menu of a program, by its tag; marked: with "_" before the character that chooses it. 1 when
 * there is no such menu or item, or for a null argument. */
QX_EXPORT MgErr RTMGetMenuItemString(const uint32_t* menu, LStrHandle tag, uint8_t marked, LStrHandle* text);
QX_EXPORT MgErr RTMGetDefaultMenuShortcut(void); /* 1: there is none */

QX_EXPORT int32_t CheckShortNameSize(const char* text, int32_t length); /* whether it fits below a picture in a menu */
QX_EXPORT const uint32_t gDisplayFormatMenuItems[4];                    /* how strings can be shown */

/* Searches are an editor's: nothing is found. */
QX_EXPORT int32_t ProgrammaticFind(void);
QX_EXPORT void ProgrammaticFindHiliteResult(void);

#endif

/* Help for users, which running programs show. From any thread.
 *
 *     const uint8_t show = 1;
 *     ControlHelpWindow(NULL, &show);
 */
#ifndef QXRT_HELP_H
#define QXRT_HELP_H

#include "qxrt/Paths.h"
#include "qxrt/Rectangles.h"
#include "qxrt/Strings.h"

/* The window that explains what the mouse points at. position is the place of its content on the screen. Every
 * argument may be null. */
QX_EXPORT void ControlHelpWindow(const Point* position, const uint8_t* show);
QX_EXPORT void GetHelpWindowStatus(Point* position, uint8_t* isShown);

/* Opens a document at a topic; without one at its beginning. The commands 0, 1 and 2 do the same. A relative path
 * starts from the folder of base; a null path is the engine's own help, if that is installed. 1 for another command, 53
 * for a file that isn't help. */
QX_EXPORT MgErr ControlOnlineHelp(Path path, LStrHandle* topic, int32_t command, Path base);

QX_EXPORT int32_t GetRsrcIDFromName(void); /* always 0: nothing here has such names */

#endif

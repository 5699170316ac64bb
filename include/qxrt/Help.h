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

/* The window that explains what the mouse points at. The position is that of its content on the screen. Each argument
 * may be null. */
QX_EXPORT void ControlHelpWindow(const Point* position, const uint8_t* show);
QX_EXPORT void GetHelpWindowStatus(Point* position, uint8_t* isShown);

/* Opens a document: command 0 as it is, 1 at a topic. A relative path counts from the folder of base; null means
 * the engine's own help, when it is installed. 1 for another command, 53 for a file that is no help. */
QX_EXPORT MgErr ControlOnlineHelp(Path path, LStrHandle* topic, int32_t command, Path base);

QX_EXPORT int32_t GetRsrcIDFromName(void); /* always 0: nothing here has such names */

#endif

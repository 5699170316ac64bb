/* Styled texts, for the user-interface thread only.
 *
 *     int32_t size[2];
 *     if (!GetTextRect(text, 1, NULL, 0, size)) printf("%d pixels wide\n", size[1]);
 */
#ifndef QXRT_TEXTS_H
#define QXRT_TEXTS_H

#include "qxrt/Rectangles.h"

struct TextRecord;

/* Loads a text from a resource file. Its characters are replaced by the given text, unless that is null or this
 * fails. convert: converts them from the encoding of the file's author. */
QX_EXPORT MgErr TLoad(uint32_t file, LStrHandle text, int32_t id, struct TextRecord** record, int32_t convert);

typedef struct {
    LStrHandle name;
    int16_t size;
    uint8_t strikeout, italic, underline, outline;
    uint8_t reserved;
    uint8_t bold;
} FontRecord;
/* Measures a text; size gets the height first. kind: 0 the font of the record, 1 the application's, 2 the system's,
 * 3 that of dialogs. flags: those of text records; they are ignored unless bit 1 or 4 is set. */
QX_EXPORT MgErr GetTextRect(LStrHandle text, int32_t kind, FontRecord** font, uint32_t flags, int32_t size[2]);

#endif

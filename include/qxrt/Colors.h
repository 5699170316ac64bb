/* Colour values: 0x00RRGGBB; 0x01000000 for no colour, in which drawing draws nothing; 0x01000000 + n, n from 1 to 64,
 * for a colour of the desktop's look. Anything else in the top byte is no colour. For the user-interface thread only.
 *
 *     uint32_t light, dark;
 *     DCalcHiliteColor(0x808080, &light, &dark); // for the edges of something gray
 */
#ifndef QXRT_COLORS_H
#define QXRT_COLORS_H

#include "qxrt/MgTypes.h"

/* Makes a plain colour of one of the desktop's. 1 when it was no colour: its low 24 bits are taken. */
QX_EXPORT int32_t DResolveColor(uint32_t* color);
QX_EXPORT uint32_t DColorToPenColor(uint32_t color, uint8_t* valid); /* the colour to keep; valid may be null */

/* The palette that colours are approximated to. It depends on the bits per pixel. */
QX_EXPORT uint32_t DColorToIndex(uint32_t color, int32_t depth, uint32_t* found); /* the nearest; found may be null */
QX_EXPORT uint32_t DIndexToColor(int32_t index, int32_t depth);

/* The order of the colour menu; where there are fewer than 4 bits, 0 is light and 1 is dark. */
QX_EXPORT uint32_t MIndexToDColor(int32_t menuIndex, int32_t depth);
QX_EXPORT uint32_t DColorToMIndex(uint32_t color, int32_t depth);
QX_EXPORT uint32_t DMIndexToIndex(int32_t menuIndex, int32_t depth); /* of the palette */

/* Kept for programs that call them: the palette's colours are always there. */
QX_EXPORT int32_t DAllocAppColor(void);
QX_EXPORT void DStartColorAlloc(void);
QX_EXPORT int32_t DEndColorAlloc(void);

/* Edges of what looks raised. Fractions go from 0, the colour itself, to 1, white or black. */
QX_EXPORT void DCalcHiliteColor(uint32_t color, uint32_t* highlight, uint32_t* shadow);
QX_EXPORT void DGetHilites(uint32_t color, uint32_t* highlight, uint32_t* shadow, double highlightFraction,
                           double shadowFraction);
QX_EXPORT void DBlendColor(uint32_t a, uint32_t b, uint32_t* out, double t);       /* a at 0, b at 1 */
QX_EXPORT uint32_t DMostDistinctColor(uint32_t a, uint32_t b, uint32_t reference); /* of the two */
QX_EXPORT void rgb2hls(uint32_t color, float* h, float* l, float* s);              /* h in degrees, -1 for grays */
QX_EXPORT uint32_t hls2rgb(uint32_t* out, float h, float l, float s);

#endif

/* Colour values: 0x00RRGGBB; 0x01000000 for no colour, in which drawing draws nothing; 0x01000000 + n, n from 1 to 64,
 * for a colour of the desktop's look. Anything else in the top byte is no colour. For the user-interface thread only.
 *
 *     uint32_t light, dark;
 *     DCalcHiliteColor(0x808080, &light, &dark); // for the edges of something gray
 */
#ifndef QXRT_COLORS_H
#define QXRT_COLORS_H

#include "qxrt/MgTypes.h"

/* Replaces a colour of the desktop by its plain colour. 1 when the value was no colour: its low 24 bits are then
 * used. */
QX_EXPORT int32_t DResolveColor(uint32_t* color);
QX_EXPORT uint32_t DColorToPenColor(uint32_t color, uint8_t* valid); /* the colour to store; valid may be null */

/* The palette by which colours are approximated. It depends on the number of bits per pixel. */
/* Gives the nearest colour; found may be null. */
QX_EXPORT uint32_t DColorToIndex(uint32_t color, int32_t depth, uint32_t* found);
QX_EXPORT uint32_t DIndexToColor(int32_t index, int32_t depth);

/* Convert between colours and their places in the colour menu. With fewer than 4 bits, 0 is light and 1 is dark. */
QX_EXPORT uint32_t MIndexToDColor(int32_t menuIndex, int32_t depth);
QX_EXPORT uint32_t DColorToMIndex(uint32_t color, int32_t depth);
QX_EXPORT uint32_t DMIndexToIndex(int32_t menuIndex, int32_t depth); /* gives the index in the palette */

/* Kept for programs that call them: the palette's colours are always there. */
QX_EXPORT int32_t DAllocAppColor(void);
QX_EXPORT void DStartColorAlloc(void);
QX_EXPORT int32_t DEndColorAlloc(void);

/* Colours for the edges of areas that look raised. Fractions go from 0, the colour itself, to 1, white or black. */
QX_EXPORT void DCalcHiliteColor(uint32_t color, uint32_t* highlight, uint32_t* shadow);
QX_EXPORT void DGetHilites(uint32_t color, uint32_t* highlight, uint32_t* shadow, double highlightFraction,
                           double shadowFraction);
QX_EXPORT void DBlendColor(uint32_t a, uint32_t b, uint32_t* out, double t);       /* gives a at t = 0 and b at t = 1 */
QX_EXPORT uint32_t DMostDistinctColor(uint32_t a, uint32_t b, uint32_t reference); /* gives a or b */
QX_EXPORT void rgb2hls(uint32_t color, float* h, float* l, float* s);              /* h in degrees, -1 for grays */
QX_EXPORT uint32_t hls2rgb(uint32_t* out, float h, float l, float s);

#endif

/* Values as the registers of an FPGA hold them: bit by bit without gaps. A Boolean has one bit, a fixed-point number
 * its word length, a cluster its elements one after the other. The first bit is the highest one of the first word; what
 * has less than 32 bits stands at the low end of its word. Strings and arrays of variable size have no bits.
 *
 *     QxVariant* value = NULL;
 *     UHandle words = NULL;
 *     if (!QxVariantAllocateIfNeeded(&value) && !QxVariantSetUI16(value, 7)) BitwiseFlattenTDR(0, &value, &words);
 *     QxVariantDestroy(value);
 *
 * The words are an array: a handle with their number, and them. The context means nothing. Results are error codes: 1
 * for a missing address or words that are too few, 2 without memory. */
#ifndef QXRT_PACKEDBITS_H
#define QXRT_PACKEDBITS_H

#include "qxrt/Variant.h"

/* Packs the variant's value. The handle in the variable is reused if it is large enough, otherwise replaced. */
QX_EXPORT MgErr BitwiseFlattenTDR(uint64_t context, QxVariant** value, UHandle* words);
/* Packs data of the variant's type. A handle in the variable is filled, and keeps its size. */
QX_EXPORT MgErr BitwiseFlattenRTTDR(uint64_t context, QxVariant** type, const void* data, UHandle* words);
/* Unpack a value into the variant, or into data whose arrays have the right sizes already. */
QX_EXPORT MgErr BitwiseUnflattenTDR(uint64_t context, UHandle* words, QxVariant** type, QxVariant** value);
QX_EXPORT MgErr BitwiseUnflattenRTTDR(uint64_t context, UHandle* words, QxVariant** type, void* data);

/* Fixed-point numbers with up to 32 bits. The second function also extends the sign in *word. */
QX_EXPORT void FXPFlattenToU32(const uint64_t* number, uint32_t* word);
QX_EXPORT void U32UnflattenToSignedFXP(uint32_t* word, int32_t bits, int64_t* number);
QX_EXPORT void U32UnflattenToUnsignedFXP(const uint32_t* word, uint64_t* number);

#endif

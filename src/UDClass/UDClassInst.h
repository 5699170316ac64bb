// Values of classes that programs define. A variable holds the address of an instance: one of its own, or its class's
// default, which is never written to and belongs to the class. Null stands for no value. One thread at a time uses a
// variable.
//
// On an error a destination keeps the value that it had.
#pragma once
#include "UDClass/OMUDClass.h"

MgErr NewUDClassInst(OMUDClass& udClass, UDClassInst** made);  // filled with zeros; not counted yet
// Frees the record, counted or not; answers the number of bytes.
int64_t DisposeUDClassInst(UDClassInst* inst);

bool IsDefaultDefault(const UDClassInst* inst);  // also true for null
int64_t ReleaseUDClassInst(UDClassInst** variable);
void SetToClassDefault(UDClassInst** variable, OMUDClass& udClass);
MgErr AssignUDClassInst(const UDClassInst* source, UDClassInst** destination);
MgErr SeparateFromDefaultDefault(UDClassInst** variable);  // call it before writing to the value

// An option: fail for a class that isn't in memory, rather than making a placeholder.
constexpr uint32_t kCopyFindsOnly = 0x20;
// Context 0: that of the destination's class. Between contexts the value is copied in its saved form.
// kErrClassNotInMemory: the class doesn't exist in the other context.
MgErr CopyUDClassInstToContext(const UDClassInst* source, UDClassInst** destination, uint64_t context,
                               uint32_t options);
// kErrNotSupported unless the value's class is the target, or below it.
MgErr CopyUDClassInstToClass(const UDClassInst* source, OMUDClass& target, UDClassInst** destination, uint32_t options);

// Values of placeholders, whose class isn't in memory, keep all their data in saved form.
LStrHandle GetPlaceholderFlatData(const UDClassInst& inst);             // null for none
MgErr SetPlaceholderFlatData(UDClassInst** variable, LStrHandle data);  // takes data over, even when it fails

// Answers below 0, 0 or above 0. Null comes first, and an ancestor before its descendants.
int32_t CompareUDClassInst(const UDClassInst* a, const UDClassInst* b);
bool UDClassInstDiffer(const UDClassInst* a, const UDClassInst* b);

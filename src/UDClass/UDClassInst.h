// Values of classes that programs define. A variable holds the address of an instance: one of its own, or its class's
// default, which is never written to and belongs to the class. Null stands for no value. One thread at a time uses a
// variable.
//
// On an error a destination keeps the value that it had.
#pragma once
#include "UDClass/OMUDClass.h"

MgErr NewUDClassInst(OMUDClass& udClass, UDClassInst** made);  // with zeros; not counted yet
int64_t DisposeUDClassInst(UDClassInst* inst);                 // the record, counted or not; the bytes freed

bool IsDefaultDefault(const UDClassInst* inst);  // true for null
int64_t ReleaseUDClassInst(UDClassInst** variable);
void SetToClassDefault(UDClassInst** variable, OMUDClass& udClass);
MgErr AssignUDClassInst(const UDClassInst* source, UDClassInst** destination);
MgErr SeparateFromDefaultDefault(UDClassInst** variable);  // before somebody writes to it

constexpr uint32_t kCopyFindsOnly = 0x20;  // an option: a class that is not in memory is not made up
// Context 0: that of the destination's class. Between contexts a value goes in its saved form. 1373: its class does not
// exist there.
MgErr CopyUDClassInstToContext(const UDClassInst* source, UDClassInst** destination, uint64_t context,
                               uint32_t options);
// The value's class must be the target or below it: 53.
MgErr CopyUDClassInstToClass(const UDClassInst* source, OMUDClass& target, UDClassInst** destination, uint32_t options);

// What a placeholder's values keep of data whose class is not in memory: all of it, as it was saved.
LStrHandle GetPlaceholderFlatData(const UDClassInst& inst);             // null for none
MgErr SetPlaceholderFlatData(UDClassInst** variable, LStrHandle data);  // which it takes, whatever it answers

// Below 0, 0, above 0. An ancestor comes before its descendants, null first.
int32_t CompareUDClassInst(const UDClassInst* a, const UDClassInst* b);
bool UDClassInstDiffer(const UDClassInst* a, const UDClassInst* b);

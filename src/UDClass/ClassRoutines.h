// Functions for compiled code alone; see also qxrt/ClassValues.h.
#pragma once
#include "qxrt/ClassValues.h"
#include "tdcore/QualifiedName.h"

// The default stays the class's.
MgErr UDClassInstGetParentDefault(UDClassInst* const* value, UDClassInst** parentDefault);
// Does nothing: a call of a method that runs in clones takes a clone when it begins, as other calls do.
MgErr UDClassGetDSFromHTable(DataSpace** program, void** clones);
void UDClassDisposeDSHTable(void** clones);

// Loads the class in a file. Without a name the file's own name is used. On the UI thread.
MgErr LoadDefaultInstance(Path path, const QualifiedName& name, uint64_t context, uint32_t options,
                          UDClassInst** value);

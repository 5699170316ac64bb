// Refnums whose objects hold typed values, such as queues. Their ids are TDContainerOMIdBaseImp.
#pragma once
#include "tdcore/TDRefnumImp.h"

class TDContainerRefnumImp : public TDRefnumImp {
public:
    using TDRefnumImp::TDRefnumImp;
    bool IsValid() const override;  // as the element type is; false without one
    void Accept(ITDVisitor& visitor) override;
    bool IsContainerRefnum() const override { return true; }
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;

    const TDImpPtr& ElementTD() const;            // null when there is none
    MgErr SetElementTD(const TDImpPtr& element);  // shares an interned type, copies a writable one
    static bool IsKind(const TDImp& type) { return type.IsContainerRefnum(); }
};

const TDImpPtr& RefnumEltTD(const TDImpPtr& type);                  // null for any other type
MgErr SetRefnumEltTD(const TDImpPtr& type, const TDImpPtr& element);  // 42 for a type that is not a writable one of these

// Writes the name of the queue or notifier that a value refers to into a string variable. The tag is the caller's.
using ContainerRefnumNameProc = MgErr (*)(const TDImpPtr& type, uint64_t tag, const void* source, void* destination);
void SetContainerRefnumNameHook(ContainerRefnumNameProc hook);  // at start-up
MgErr ContainerRefnumToName(const TDImpPtr& type, uint64_t tag, const void* source, void* destination);

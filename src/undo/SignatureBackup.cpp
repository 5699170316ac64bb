/*
 * Keeps a copy of a method's signature in the open transaction, and swaps it with the live one at
 * each undo or redo.
 */
#include "undo/SignatureBackup.h"

#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "undo/StateBackup.h"
#include "vi/VIKinds.h"

void BkUpSignature(MethodVI& vi) {
    using Kept = std::unique_ptr<MethodSignature>;
    // Null stands for a method without a signature, so undo can take a new one away.
    const auto old = std::make_shared<Kept>(vi.signature ? new MethodSignature(*vi.signature) : nullptr);
    BkUpOther(&vi, [&vi, old] { vi.signature.swap(*old); });
}

void FlipMethodTerminal(const FPDCO& control) {
    VirtualInstrument* const vi = HeapGetVI(control.heap);
    if (!vi || !vi->IsMethodVI() || control.conNum < 0) return;
    auto& method = static_cast<MethodVI&>(*vi);
    if (!method.signature) return;
    BkUpSignature(method);
    method.signature->FlipTerminal(control.conNum, control.objFlags & kObjIndicator);
}

// Notices that a VI or its panel has changed. Editors mark such VIs as unsaved; here the notices are only logged, since
// programs change their own panels. For the UI thread.
#pragma once
#include "heapobjs/ObjectHeap.h"

// The kinds of changes to a heap. Bits of 0x7FFF8000 are changes to its VI.
enum HeapDocMod : uint32_t {
    kHeapChanged = 0x80000001,
    kObjAdopted = 0x80000008,
    kPartRestyled = 0x80000100,  // a part has another look, or was shown or hidden
    kLabelFitted = 0x80000400,
    kTextsRestyled = 0x80000600,  // fonts and colors have changed
    kLooksChanged = 0x80000800,   // a text or a color has changed
    kObjMovedMod = 0x80001000,
    kTextsForHelpChanged = 0x80002000,
    kOutOfRangeActionsChanged = 0x22000000,
    kDefaultValueChanged = 0x24000000,
    kDataRangeChanged = 0x28000000,
    kCommentTargetChanged = 0x40200000,
};
void SetHeapDocMod(ObjectHeap* heap, uint32_t changes);

void SetVICompileNeeded(VirtualInstrument* vi, uint32_t moreFlags);
void SetVIDocMod(VirtualInstrument* vi, uint32_t changes);

// The compiled code of a VI, out of its file.
#pragma once
#include <memory>

#include "execsys/CodeBlock.h"

class VirtualInstrument;

enum class CodeState {
    kLoaded,
    kNone,  // there is none, or it needs shared code that is not to be had: the VI has to be compiled
    kDamaged,
    kOtherProcessor,  // or damaged
    kOtherTarget,
};
// file and id are those of the VI's save record. The routines that it shares are registered and count it as a user.
CodeState LoadCodeBlock(VirtualInstrument* vi, uint32_t file, int32_t id, std::unique_ptr<CodeBlock>* code);

// The compiled code of a VI, out of its file.
#pragma once
#include <memory>

#include "execsys/CodeBlock.h"

class LoadInstrumentSource;
class VirtualInstrument;

enum class CodeState {
    kLoaded,
    kNone,  // there is none, or it needs shared code that is not to be had: the VI has to be compiled
    kDamaged,
    kOtherProcessor,  // or damaged
    kOtherTarget,
};
// What sources have made ready of that type are addresses of code blocks, which the caller takes.
constexpr uint32_t kPreloadedCode = FourCC("PDVC");
constexpr uint32_t kPreloadedPassword = FourCC("PDPW");  // the digest of the VI's password
// id is that of the VI's save record. The routines that it shares are registered and count it as a user.
CodeState LoadCodeBlock(VirtualInstrument* vi, LoadInstrumentSource& source, int32_t id,
                        std::unique_ptr<CodeBlock>* code);

// The compiled code of a VI, out of its file.
#pragma once
#include <memory>

#include "execsys/CodeBlock.h"

class LoadInstrumentSource;
class VirtualInstrument;
struct TypeMapOptions;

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
// id is that of the VI's save record. The routines that it shares are registered and count it as a user. types: how the
// type maps of those are read; null when they have none.
CodeState LoadCodeBlock(VirtualInstrument* vi, LoadInstrumentSource& source, int32_t id,
                        std::unique_ptr<CodeBlock>* code, const TypeMapOptions* types = nullptr);

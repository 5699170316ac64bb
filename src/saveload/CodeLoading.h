// Loads the compiled code of a VI from its file.
#pragma once
#include <memory>

#include "execsys/CodeBlock.h"

class LoadInstrumentSource;
class VirtualInstrument;
struct TypeMapOptions;

enum class CodeState {
    kLoaded,
    kNone,  // the file has no code, or needs shared code that is missing: the VI has to be compiled
    kDamaged,
    kOtherProcessor,  // or damaged
    kOtherTarget,
};
// The type of prepared data in sources that are addresses of code blocks. The caller takes these blocks.
constexpr uint32_t kPreloadedCode = FourCC("PDVC");
constexpr uint32_t kPreloadedPassword = FourCC("PDPW");  // the digest of the VI's password
// Loads a VI's code. id is that of the VI's save record. The VI's shared routines are registered and count it as a
// user. types: how their type maps are read; null when they have none.
CodeState LoadCodeBlock(VirtualInstrument* vi, LoadInstrumentSource& source, int32_t id,
                        std::unique_ptr<CodeBlock>* code, const TypeMapOptions* types = nullptr);

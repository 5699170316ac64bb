/*
 * Maps the id of a module to the module, and a 32-bit reference to a routine by asking the module
 * that its upper half names. Modules are entered first. A lookup that fails still hands out a
 * routine that can be called, which reports the mistake.
 */
#include "execsys/GencodeCallbacksRegistry.h"

#include <map>

#include "mgcore/DebugStream.h"

using gencode::ICallbackModule;

void gencode::CallToNonexistentRoutine() {
    DbgMsg(kDPrintf) << "Call to nonexistent Qarnix routine!";
    DbgMsg(kDAbort) << "Call to nonexistent Qarnix routine";
}

static std::map<int16_t, ICallbackModule*>& Modules() {
    static std::map<int16_t, ICallbackModule*> modules;
    return modules;
}

MgErr RegisterGencodeCallbacks(ICallbackModule* module) {
    ICallbackModule*& entry = Modules()[module->GetModuleID()];
    if (entry)
        DbgMsg(kDPrintf) << "Replaced callbacks for category ID " << module->GetModuleID() << " ("
                         << module->GetModuleName() << ")";
    entry = module;
    return kErrNone;
}

int32_t ResolveGencodeCallback(const uint32_t* reference, gencode::Routine* out) {
    *out = gencode::CallToNonexistentRoutine;
    // 0x00030007 asks module 3 for routine 7; both halves are signed, so 0xFFFF in the upper one
    // is -1.
    const auto id = static_cast<int16_t>(*reference >> 16);
    const auto found = Modules().find(id);
    if (found == Modules().end()) {
        DbgMsg(kDWarn) << "No callbacks found for category " << id;
        return 1;
    }
    const gencode::Routine routine = found->second->GetRoutine(static_cast<int16_t>(*reference));
    if (!routine) {
        DbgMsg(kDWarn) << "Callback routine not found.";
        return 1;
    }
    *out = routine;
    return 0;
}

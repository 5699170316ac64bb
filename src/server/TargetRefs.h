// References by which programs know the machine on which an application runs. They are valid as long as the application
// has its contexts: 1055 afterwards. On the UI thread.
#pragma once
#include <memory>

#include "server/References.h"

class CompNode;

struct TargetRef final : ServerRef {
    TargetRef(AppRefCore* itsOwner, std::weak_ptr<CompNode> itsNode)
        : ServerRef(Kind::kTarget), owner(itsOwner), node(std::move(itsNode)) {}
    const Held<AppRefCore> owner;
    const std::weak_ptr<CompNode> node;
    uint32_t refnum = 0;
};
Held<TargetRef> ResolveTargetRef(uint32_t refnum);
uint32_t NewTargetRef(AppRefCore& application);  // 0 when the application's context has no machine, or memory runs out
MgErr CloseTargetRef(uint32_t refnum);
// kErrNoObject: the machine has gone; kErrNoProperty, kErrNoMethod: there is no such property or method; kErrReadOnly:
// it can't be written; kErrNotSupported: it isn't supported any more.
MgErr AccessTargetProperty(uint32_t refnum, PropEntry& entry);
MgErr DoTargetMethod(uint32_t refnum, const MethodRequest& request, uint64_t context);
MgErr CloseTargetRefs(UHandle refnums);  // closes all, and answers the first error

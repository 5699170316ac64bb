// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"

// Services that start and do nothing.
#define PENDING_SERVICE(name)                                             \
    static IServiceObject* Make##name() {                                 \
        class Pending final : public RefcountedServiceObject_T<Pending> { \
            const char* GetName() const override { return #name; }        \
        };                                                                \
        return Pending::Instance();                                       \
    }                                                                     \
    IServiceObject* Get##name##Service() {                                \
        return Make##name();                                              \
    }

PENDING_SERVICE(ResourceManager)         // open resource files

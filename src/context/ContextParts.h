// The data of a context besides its programs.
#pragma once
#include "context/CompNode.h"
#include "context/ContextErrors.h"
#include "context/MenuRoutes.h"
#include "context/QXContext.h"

enum ContextStateBits : uint32_t {  // the other bits are only stored
    kForRunTimeEngine = 0x10,       // its programs were built for the run-time engine
};

class TagDataTable;

struct ContextParts {
    explicit ContextParts(uint64_t context);
    ~ContextParts();
    CompNode::Ptr node;  // null: the place of the context is unknown
    std::shared_ptr<QXContextBinding> binding;
    SettingsPtr settings;  // the context's own settings, or null
    QXGuidType openId{};   // the project item for which it was opened
    uint32_t stateBits = 0;
    // For tools: 1 in a context that was made for a single VI, until a tool clears it.
    uint32_t toolWord = 0;
    QXContextErrors errors;
    MenuRoutes routes;
    bool isDeploying = false;
    int32_t loadsNoMembers = 0;  // above 0: libraries that are completed later don't load their members
    std::vector<const VirtualInstrument*> entryPoints;  // for a built library: the VIs that its host calls
    std::unique_ptr<TagDataTable> tags;  // values that programs store in the context; null until the first one
};

// What contexts have beside their programs.
#pragma once
#include "context/CompNode.h"
#include "context/ContextErrors.h"
#include "context/MenuRoutes.h"
#include "context/QXContext.h"

enum ContextStateBits : uint32_t {  // others are for who asks
    kForRunTimeEngine = 0x10,       // its programs are made for one
};

class TagDataTable;

struct ContextParts {
    explicit ContextParts(uint64_t context);
    ~ContextParts();
    CompNode::Ptr node;  // null: nobody knows where it is
    std::shared_ptr<QXContextBinding> binding;
    SettingsPtr settings;  // its own; null: it has none
    QXGuidType openId{};   // the item of a project that it was opened for
    uint32_t stateBits = 0;
    uint32_t toolWord = 0;  // for tools: 1 in a context that was made for one VI, until somebody clears it
    QXContextErrors errors;
    MenuRoutes routes;
    bool isDeploying = false;
    int32_t loadsNoMembers = 0;  // above 0: libraries that finish a partial load do not
    std::vector<const VirtualInstrument*> entryPoints;  // of a built library: what its host calls
    std::unique_ptr<TagDataTable> tags;  // values that programs keep with it; null: none has yet
};

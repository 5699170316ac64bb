/*
 * Interprets and checks the settings of I/O variables, and passes browsing and opening of their
 * URLs on to the dynamic I/O engine. The Mode setting steers most of it: it decides which other
 * settings a variable needs, and whether GetRootVariable has to look further. Alias targets are
 * read in one place, so validation and the search for the root agree on what a target is.
 */
#include "variable/IndustrialPack.h"

#include <cstdlib>
#include <set>

#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "variable/FeaturePack.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/Variable.h"
#include "variable/dynamic/IOEngine.h"

namespace zd::variable {

// Text that doesn't start with a number gives 0 and thus kMemory, just like a missing setting. The
// number isn't checked: "7" gives a value outside the enumeration, which callers have to expect.
IndustrialMode GetIndustrialMode(const Variable& variable) {
    const std::string* const text = variable.GetFeaturePackAttribute(kIndustrialPack, "Mode");
    return static_cast<IndustrialMode>(text ? std::strtol(text->c_str(), nullptr, 10) : 0);
}

// Answers the path of a project item, or a URL of the network; empty: the variable has no target.
static std::string GetIndustrialAliasTarget(const Variable& variable) {
    const bool isItem = variable.IsFeaturePackAttributeTrue("Network", "ProjectBinding");
    const std::string* const target = variable.GetFeaturePackAttribute("Network", isItem ? "ProjectPath" : "URL");
    // ProjectBinding must exist, even if it is false: false selects the URL, but without the
    // setting the answer is empty although a URL may be there.
    return variable.GetFeaturePackAttribute("Network", "ProjectBinding") && target ? *target : std::string();
}

VariableItem GetRootVariable(const VariableItem& start, const FindVariableItem& find) {
    if (!start.item)
        DbgMsg(kDWarn) << "GetRootVariable: NULL varItem.  It should never have been called with a NULL varItem.  "
                          "Using the alias instead of the root variable.";
    // If A names B and B names A, the walk goes A, B, A and stops there, as A can't be inserted
    // twice; the answer is then A, still an alias.
    std::set<const void*> visited;  // stops when aliases name each other
    VariableItem current = start;
    // The null test comes first because only an item that isn't null must have a variable; the
    // mode is read through that pointer without another check.
    while (current.item && visited.insert(current.item).second &&
           GetIndustrialMode(*current.variable) == IndustrialMode::kAlias) {
        VariableItem next = find(GetIndustrialAliasTarget(*current.variable));
        if (!next.item || !next.variable) break;
        current = std::move(next);
    }
    return current;
}

namespace {

class IndustrialFeaturePack final : public VarTypeFeaturePackBase {
public:
    IndustrialFeaturePack()
        : VarTypeFeaturePackBase({kIndustrialPack,
                                  2,
                                  "Industrial",
                                  "VFP Industrial.vi",
                                  true,
                                  {"EnableTimestamp", "Mode", "ChannelIndex", "IsNetworkPublished", "IODirection",
                                   "BufferingEnabled", "BufferSize", "RSI", "PhysicalName"}}) {}

    // For a point only the presence of the two settings counts, not their values. Memory variables
    // are refused with kErrGeneric, and so is a variable without a Mode; an unknown mode gets the
    // same error after a warning in the log.
    bool validateAttributes(const Variable& variable, int32_t* error) const override {
        const IndustrialMode mode = GetIndustrialMode(variable);
        *error = kErrNone;
        switch (mode) {
            case IndustrialMode::kPoint:
                if (!Get(variable, "ChannelIndex") || !Get(variable, "IODirection")) *error = kErrBrokenVariable;
                break;
            case IndustrialMode::kAlias:
                if (GetIndustrialAliasTarget(variable).empty()) *error = kErrBadBinding;
                break;
            default:
                DbgMsg(kDWarn) << "Invalid mode in IndustrialFeaturePack::validateAttributes().  Mode is "
                               << static_cast<int32_t>(mode);
                [[fallthrough]];
            case IndustrialMode::kMemory:
                *error = kErrGeneric;
        }
        return !*error;
    }

    void getBrowseAttributes(const URL& url, const std::string& requested, const BrowseCall& call, std::string* path,
                             std::string* browsedClass, bool* isRemote, Status* status) const override {
        // For other schemes nothing is written, status included, so the caller's initial values
        // remain.
        if (url.GetScheme() == WideString(L"zd.var.io"))
            dynamic::ResolveIOBrowseAttributes(url, requested, call, path, browsedClass, isRemote, status);
    }
    dynamic::IObject::Ptr OpenObject(const URL& url, const std::string& leafClass, Status* status) const override {
        return dynamic::OpenIOObject(url, leafClass, status);
    }
    dynamic::IEngine::Ptr OpenEngine(const URL& url, Status* status) const override {
        return dynamic::OpenIOEngine(url, status);
    }
};

}  // namespace

FeaturePackBase* NewIndustrialFeaturePack() {
    return new IndustrialFeaturePack;
}

}  // namespace zd::variable

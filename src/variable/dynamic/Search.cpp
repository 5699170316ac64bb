/*
 * Walks the tree below a container and collects the URLs of the objects that pass the filter. The
 * walk keeps its own stack of levels instead of recursing: each turn takes the next child of the
 * top level, tests it, and pushes a new level if the child has contents. When a type is wanted, an
 * I/O container can be judged only after its contents, so its URL waits in its level and is
 * inserted at a remembered index when that level is popped. An error in the status ends the walk,
 * and the URLs collected so far are still returned.
 */
#include "variable/dynamic/Search.h"

#include <algorithm>

#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "qxrt/TextFunctions.h"
#include "tdcore/TDArray.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/dynamic/ClassNames.h"
#include "variable/dynamic/VBXEngine.h"

namespace zd::variable::dynamic {

namespace {

std::string TextOf(const IObject& object) {
    return object.GetURL().ToString(true).CStr();
}

// Holds a reference to the SearchFilter, which must therefore outlive it. The tests in Passes run
// from cheap to costly and stop at the first that fails, so an object is asked for its access or
// type only if its class and URL already fit. The handles for text and match are reused from one
// object to the next.
class Filter {
public:
    Filter(const SearchFilter& filter, size_t rootLength) : m_filter(filter), m_rootLength(rootLength) {
        if (!filter.pattern.empty()) StdStringToLStrHandleSafe(filter.pattern, m_pattern.Var());
    }

    bool Passes(const IObject& object, const std::string& url, Status* status) {
        return IsOfClass(object) && MatchesPattern(url) && AllowsAccess(object, status) && HasType(object, status);
    }

private:
    bool IsOfClass(const IObject& object) const {
        return m_filter.className == "VariableObject" || IsKindOfClass(object.GetClassName(), m_filter.className);
    }
    bool MatchesPattern(const std::string& url) {
        if (!m_pattern.Get()) return true;
        const std::string below = url.substr(std::min(m_rootLength, url.size()));
        if (StdStringToLStrHandleSafe(below, m_text.Var()) || DSSetHSzOrNewHClr(m_match.Var(), 3 * sizeof(int32_t)))
            return false;
        if (MatchRegExp(m_pattern.Get(), m_text.Get(), 0, 0, 0, 0, m_match.Get())) return false;
        return reinterpret_cast<const int32_t*>(*m_match.Get())[1] >= 0;
    }
    // Each wish is 0, 1 or 2: with read 1 and write 2, only objects pass that can be read but not
    // written. The query runs on a copy of the status, so that the two tolerated errors don't end
    // the whole search; any other result is copied back.
    bool AllowsAccess(const IObject& object, Status* status) const {
        if (!m_filter.read && !m_filter.write) return true;
        Status own = *status;
        uint32_t able = object.GetAccessCapabilities(&own);
        if (own.code == kErrNotByVariable || own.code == kErrNotFound)
            able = 0;  // folders have no value, and a file may have gone since its folder was read
        else
            *status = own;
        const auto passes = [](uint8_t wanted, bool isAble) { return !wanted || wanted == (isAble ? 1 : 2); };
        return passes(m_filter.read, able & kRead) && passes(m_filter.write, able & kWrite);
    }
    bool HasType(const IObject& object, Status* status) const {
        if (!m_filter.type) return true;
        // An I/O container passes for now, as the variables below it decide later. Other objects
        // without a value can't have the type.
        if (!object.IsVariable()) return IsKindOfClass(object.GetClassName(), "IOVariableContainer");
        Status own = *status;
        const TDImpPtr type = object.GetDataType(&own);
        // A variable whose type can't be told yet is left out without an error, and the search
        // goes on.
        if (own.code == kErrNothingOfThisName || own.code == kErrNoValueYet) return false;
        MergeStatusError(status, own.code, own.IsError(), QX_SOURCE_NAME, __LINE__);
        return !type.CmpTD(m_filter.type);
    }

    const SearchFilter& m_filter;
    const size_t m_rootLength;
    AutoDSHandle<LStrHandle> m_pattern, m_text;
    AutoDSHandle<UHandle> m_match;
};

// A container on the way down, with the children that are left to visit.
struct Level {
    std::vector<IObject::Ptr> children;
    size_t next = 0;
    uint64_t identity;
    // For I/O containers when a type is wanted: the container is found if all variables below it have the type.
    bool hasOnlyWanted = true;
    std::string url;   // empty if the container can't be found
    size_t place = 0;  // index at which it would be inserted among the found ones
};

bool IsIOContainer(const IObject& object) {
    return object.IsContainer() && IsKindOfClass(object.GetClassName(), "IOVariableContainer");
}

}  // namespace

std::vector<std::string> SearchDescendants(const IObject& container, const SearchFilter& filter, Status* status) {
    std::vector<std::string> found;
    if (status->IsError()) return found;
    if (!container.IsContainer()) {
        status->SetError(kErrBadArg, kEngineComponent, QX_SOURCE_NAME, __LINE__);
        return found;
    }
    const size_t rootLength = TextOf(container).size();
    Filter passes(filter, rootLength);
    // An array type matches containers of I/O variables whose variables have its element type. Those variables aren't
    // found themselves.
    SearchFilter ofElements = filter;
    const bool wantsArray = filter.type.IsArrayBase();
    if (wantsArray) ofElements.type = GetEltTDRFromContainer(filter.type);
    // The class that was asked for is meant for the container, so it must not exclude the
    // variables inside. Pattern and access still apply to them.
    ofElements.className = "VariableObject";
    Filter elementPasses(ofElements, rootLength);

    std::vector<Level> levels;
    // Pushes a level, unless the same container is already on the stack; this ends loops made by
    // links. Only containers above are compared, so a folder reached through two separate branches
    // is entered twice. An identity of 0 is never compared. The push may move the levels in
    // memory, so a reference to a level must not be used after this call.
    const auto enter = [&](const IObject& entered, std::string url) {
        const uint64_t identity = entered.GetIdentity();
        const auto isAbove = [&](const Level& level) { return identity && level.identity == identity; };
        if (std::any_of(levels.begin(), levels.end(), isAbove)) return;
        levels.push_back({{}, 0, identity, true, std::move(url), found.size()});
        entered.GetChildren(&levels.back().children, status);
    };
    enter(container, "");
    while (!levels.empty() && !status->IsError()) {
        Level& level = levels.back();
        if (level.next == level.children.size()) {
            // The level is moved out first, because the reference dies with pop_back.
            const Level left = std::move(level);
            levels.pop_back();
            const bool isFound = left.hasOnlyWanted && !left.url.empty();
            // With place 2 and two URLs found below it at 2 and 3, the container goes to 2 and
            // they move to 3 and 4. Levels further up have places that are no greater, so theirs
            // stay right. An I/O container without children is found if it passed by itself.
            if (isFound) found.insert(found.begin() + static_cast<ptrdiff_t>(left.place), left.url);
            if (!isFound && !levels.empty()) levels.back().hasOnlyWanted = false;
            continue;
        }
        const IObject::Ptr child = std::move(level.children[level.next++]);
        if (!child) continue;
        std::string url = TextOf(*child);
        if (wantsArray && child->AsIOVariable()) {
            level.hasOnlyWanted &= elementPasses.Passes(*child, url, status);
            continue;
        }
        const bool isWanted = passes.Passes(*child, url, status);
        if (filter.type && IsIOContainer(*child)) {
            // It is entered even if it isn't wanted, since objects below may be; the empty URL
            // then keeps it out of the result.
            enter(*child, isWanted ? std::move(url) : "");
            continue;
        }
        level.hasOnlyWanted &= isWanted;
        if (isWanted) found.push_back(std::move(url));
        if (child->IsContainer()) {
            enter(*child, "");
        } else if (const IVBXVariable* const variable = child->AsVBXVariable()) {
            const IObject::Ptr view = variable->AsContainerView(status);
            if (!view) continue;
            // The view is tried only if the variable itself failed, so one URL isn't listed twice.
            // For the same reason url hasn't been moved away yet.
            if (!isWanted && passes.Passes(*view, url, status)) found.push_back(std::move(url));
            enter(*view, "");
        }
    }
    return found;
}

}  // namespace zd::variable::dynamic

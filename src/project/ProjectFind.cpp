#include "project/ProjectFind.h"

#include "linker/LinkIdentity.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "project/Project.h"
#include "qxrt/TextFunctions.h"
#include "tdcore/QualifiedName.h"

CProjectFindCriteria::CProjectFindCriteria(const std::string& pattern, uint32_t options)
    : m_expression(pattern), m_matchesCase(options & kMatchesCase) {
    if (pattern.empty() || options & kIsExpression) return;
    const AutoDSHandle<LStrHandle> text(StdStringToLStrHandle(pattern));
    if (!text.Get() || EscapeRegExp(text.Get())) {
        DbgMsg(kDWarnInternal) << "Error building regular expression; CProjectFindCriteria object is invalid";
        m_expression.clear();
        return;
    }
    m_expression = LStrHandleToStdString(text.Get());
    if (options & kWholeWords) m_expression = "\\b" + m_expression + "\\b";
}

bool CProjectFindCriteria::Matches(const std::string& text) const {
    struct Offsets {
        int32_t count, begin, end;
    };
    if (m_expression.empty()) return false;
    const AutoDSHandle<LStrHandle> pattern(StdStringToLStrHandle(m_expression)), subject(StdStringToLStrHandle(text));
    const AutoDSHandle<> result(DSNewHClr(sizeof(Offsets)));
    if (!pattern.Get() || !subject.Get() || !result.Get()) return false;
    if (MatchRegExp(pattern.Get(), subject.Get(), !m_matchesCase, true, false, 0, result.Get())) return false;
    const auto& found = *reinterpret_cast<const Offsets*>(*result.Get());
    return found.count > 0 && found.begin != found.end;
}

bool MatchesFindCriteria(CProjectItem& item, const CProjectFindCriteria& criteria) {
    std::string url;
    item.GetURL(&url);
    if (!criteria.Matches(url) && !criteria.Matches(item.GetPresentedName(false)) && !criteria.Matches(item.GetName()))
        return false;
    return !item.IsClassPrivateData() || !item.GetParent() || !MatchesFindCriteria(*item.GetParent(), criteria);
}
void FindItemsByCriteria(CProjectItem& item, const CProjectFindCriteria& criteria, std::vector<QXGuidType>* found) {
    if (MatchesFindCriteria(item, criteria)) found->push_back(item.GetGUID());
    for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();)
        FindItemsByCriteria(*child, criteria, found);
}

// Finds all items below the given one that have the name. asDisplayed: compares the names that users see, but only for
// the item's own children.
void FindItemsByName(CProjectItem& item, const std::string& name, bool asDisplayed, std::vector<CProjectItem*>* found) {
    for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();) {
        if ((asDisplayed ? child->GetPresentedName(false) : child->GetName()) == name) found->push_back(child);
        FindItemsByName(*child, name, false, found);
    }
}
void FindItemsByQualifiedName(CProjectItem& item, const QualifiedName& name, std::vector<CProjectItem*>* found) {
    std::vector<CProjectItem*> candidates;
    FindItemsByName(item, name.Last(), false, &candidates);
    for (CProjectItem* const one : candidates)
        if (!one->GetLinkIdentity().GetQualifiedName().Compare(name)) found->push_back(one);
}

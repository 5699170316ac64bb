// Searches for items by text.
#pragma once
#include <string>
#include <vector>

#include "mgcore/QXGuid.h"

class CProjectItem;
class QualifiedName;

class CProjectFindCriteria {
public:
    enum Options : uint32_t { kMatchesCase = 1, kWholeWords = 2, kIsExpression = 4 };
    CProjectFindCriteria(const std::string& pattern, uint32_t options);
    bool Matches(const std::string& text) const;  // one that isn't empty

private:
    std::string m_expression;  // empty: nothing matches
    bool m_matchesCase;
};

// By the path, the name that the user sees, or the name. The private data of a class counts only without the class.
bool MatchesFindCriteria(CProjectItem& item, const CProjectFindCriteria& criteria);
// Of the item and all that is below it.
void FindItemsByCriteria(CProjectItem& item, const CProjectFindCriteria& criteria, std::vector<QXGuidType>* found);
void FindItemsByName(CProjectItem& item, const std::string& name, bool asDisplayed, std::vector<CProjectItem*>* found);
void FindItemsByQualifiedName(CProjectItem& item, const QualifiedName& name, std::vector<CProjectItem*>* found);

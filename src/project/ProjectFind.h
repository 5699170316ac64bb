// Searches for items by name or text.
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
    bool Matches(const std::string& text) const;  // an empty text never matches

private:
    std::string m_expression;  // empty: no text matches
    bool m_matchesCase;
};

// Compares the path, the name that users see, and the item's name. Private data of a class doesn't match if its class
// does.
bool MatchesFindCriteria(CProjectItem& item, const CProjectFindCriteria& criteria);
// These search the item and everything below it.
void FindItemsByCriteria(CProjectItem& item, const CProjectFindCriteria& criteria, std::vector<QXGuidType>* found);
void FindItemsByName(CProjectItem& item, const std::string& name, bool asDisplayed, std::vector<CProjectItem*>* found);
void FindItemsByQualifiedName(CProjectItem& item, const QualifiedName& name, std::vector<CProjectItem*>* found);

// Variables keep an identifier from one save to the next, whatever becomes of their elements. It is the name of a
// property of the project, which refers to the item:
//
//     varPersistentID:{4C5F...}  Ref  {ID of the element}, or its path in files of old releases
#include "libraries/ProjectXMLFormat.h"
#include "project/Project.h"

static constexpr std::string_view kPrefix = "varPersistentID";

static std::string PropertyFor(const QXGuidType& persistent) {
    std::string name(kPrefix);
    name += ':';
    return name += GuidToBracedText(persistent);
}

void CProject::ReadPersistentIDs() {
    m_persistentIDs.clear();
    m_unclaimedIDs.clear();
    if (!m_element) return;
    for (const auto& [name, value] : m_element->GetProperties()) {
        const size_t colon = name.find(':');
        QXGuidType persistent, element;
        if (value.GetType() != kRefProp || !name.starts_with(kPrefix) || colon == std::string::npos) continue;
        if (!BracedTextToGuid(std::string_view(name).substr(colon + 1), &persistent) || value.GetText().empty())
            continue;
        if (BracedTextToGuid(value.GetText(), &element))
            m_persistentIDs.emplace(element, persistent);
        else
            m_unclaimedIDs.emplace(value.GetText(), persistent);
    }
}

QXGuidType CProject::GetPersistentID(const CProjectItem& item) {
    const auto known = m_persistentIDs.find(item.GetGUID());
    if (known != m_persistentIDs.end()) return known->second;
    if (m_unclaimedIDs.empty() || !item.GetDataItem()) return *QXGuidNull();
    const auto waiting = m_unclaimedIDs.find(item.GetDataItem()->GetItemPath());
    if (waiting == m_unclaimedIDs.end()) return *QXGuidNull();
    const QXGuidType persistent = waiting->second;
    m_unclaimedIDs.erase(waiting);
    m_persistentIDs.emplace(item.GetGUID(), persistent);
    return persistent;
}
void CProject::MakePersistentID(const CProjectItem& item, const QXGuidType* old) {
    if (!m_element || (!old && !QXGuidEqual(GetPersistentID(item), *QXGuidNull()))) return;
    QXGuidType persistent{};
    if (old)
        persistent = *old;
    else
        QXGuidGenerate(&persistent);
    m_element->SetRef(PropertyFor(persistent), GuidToBracedText(item.GetGUID()), true);
    SetPersistentID(item.GetGUID(), persistent);
}
void CProject::SetPersistentID(const QXGuidType& item, const QXGuidType& persistent) {
    m_persistentIDs.insert_or_assign(item, persistent);
}
bool CProject::RemovePersistentID(const QXGuidType& item) {
    return m_persistentIDs.erase(item);
}
void CProject::RemovePersistentIDProperty(const QXGuidType& persistent) {
    if (m_element) m_element->RemoveProperty(PropertyFor(persistent));
}

// Removes the identifiers of variables that no longer exist.
void CProject::PurgeUnclaimedPersistentIDs() {
    const DirtyScope scope(*this);
    for (const auto& [path, persistent] : m_unclaimedIDs) RemovePersistentIDProperty(persistent);
    m_unclaimedIDs.clear();
    std::vector<std::string> lost;  // saved after their variables had gone
    if (m_element)
        for (const auto& [name, value] : m_element->GetProperties())
            if (value.GetType() == kRefProp && name.starts_with(kPrefix) && value.GetText().empty())
                lost.push_back(name);
    for (const std::string& name : lost) m_element->RemoveProperty(name);
}

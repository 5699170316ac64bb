#include "project/ProjectSymbols.h"

#include <algorithm>

#include "context/QXContext.h"
#include "linker/CloseOperation.h"
#include "linker/SymbolRefs.h"
#include "mgcore/ConfigManager.h"
#include "project/Project.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectModel.h"
#include "project/ProjectTexts.h"
#include "wuq_shared/Allocation.h"
#include "wuq_shared/osdep/WideStr.h"

static constexpr const char* kProperty = "CCSymbols";

ProjectSymbols::ProjectSymbols(CProject& project)
    : m_project(project.GetLife()), m_next(HoldSettings(CfgGetConfigManager())) {}

ProjectSymbols::Pairs ProjectSymbols::Load() const {
    Pairs pairs;
    std::string text;
    if (!*m_project || !(*m_project)->GetDataItem() || (*m_project)->GetDataItem()->GetString(kProperty, &text))
        return pairs;
    for (size_t begin = 0; begin < text.size();) {
        const size_t end = std::min(text.find(';', begin), text.size());
        const size_t comma = std::min(text.find(',', begin), end);
        pairs.emplace_back(text.substr(begin, comma - begin),
                           comma < end ? text.substr(comma + 1, end - comma - 1) : "");
        begin = end + 1;
    }
    return pairs;
}

MgErr ProjectSymbols::GetSymbolNames(uint64_t context, std::vector<std::string>* names) {
    for (const auto& [name, value] : Load()) names->push_back(name);
    return m_next.GetSymbolNames(context, names);
}
MgErr ProjectSymbols::GetSymbolValue(uint64_t context, const std::string& name, std::string* value) {
    const Pairs pairs = Load();
    const auto found = std::ranges::find(pairs, name, &Pairs::value_type::first);
    if (found == pairs.end()) return m_next.GetSymbolValue(context, name, value);
    *value = found->second;
    return kErrNone;
}
MgErr ProjectSymbols::SetSymbolValue(const std::string& name, const std::string& value) {
    const bool isReadable = name.find_first_of(",;") == std::string::npos && value.find(';') == std::string::npos;
    if (!*m_project || !(*m_project)->GetDataItem() || name.empty() || !isReadable) return kErrBadArg;
    Pairs pairs = Load();
    const auto found = std::ranges::find(pairs, name, &Pairs::value_type::first);
    if (found == pairs.end())
        pairs.emplace_back(name, value);
    else
        found->second = value;
    std::string text, old;
    for (const auto& [one, its] : pairs) text += (text.empty() ? "" : ";") + one + "," + its;
    CProjectItem& project = **m_project;
    project.GetDataItem()->GetString(kProperty, &old);
    project.GetDataItem()->SetString(kProperty, text, true);
    TellPropertyChange(project, kProperty, old);
    return kErrNone;
}

// The symbols of a target count for programs on it, those of the project for programs on all its targets.
void TellPropertyChange(CProjectItem& item, const std::string& name, const std::string& oldValue) {
    const std::shared_ptr<CProjectItem*> life = item.GetLife();
    item.NotifyChanged(NewPropertyChange(item, name, oldValue).Get());
    if (!*life || name != kProperty) return;
    std::vector<QXContext*> contexts;
    if (item.IsProject())
        item.GetProject()->GetAllContextsForProject(&contexts);
    else if (QXContext* const its = item.GetItemAppContext())
        contexts.push_back(its);
    std::vector<uint64_t> numbers;  // kept by number, since programs that are told may close some
    for (const QXContext* const context : contexts) numbers.push_back(context->GetNumber());
    const AutoCloseOperation closing;
    for (const uint64_t number : numbers) RefreshSymbolLinkObjs(number);
}

// Symbols of modules.

CProjectSymbolsAdapter::CProjectSymbolsAdapter(IqxProjectSymbols* symbols, std::shared_ptr<IppSymbols> next)
    : m_symbols(symbols), m_next(std::move(next)) {
    if (m_symbols) m_symbols->AddRef();
}
CProjectSymbolsAdapter::~CProjectSymbolsAdapter() {
    if (m_symbols) m_symbols->Release();
}

MgErr CProjectSymbolsAdapter::GetSymbolNames(uint64_t context, std::vector<std::string>* names) {
    uint32_t count = 0;
    wchar_t **its = nullptr, **values = nullptr;
    if (m_symbols && m_symbols->GetSymbols(&count, &its, &values) < 0) return kErrBadArg;
    for (uint32_t i = 0; i < count; i++) {
        if (its) names->push_back(TakeWideStr(its[i]));
        if (values) WideStrFree(values[i]);
    }
    ZDFree(its);
    ZDFree(values);
    return m_next ? m_next->GetSymbolNames(context, names) : MgErr{kErrNone};
}
MgErr CProjectSymbolsAdapter::GetSymbolValue(uint64_t context, const std::string& name, std::string* value) {
    WideStrHolder wide;
    wide.Attach(NewWideStr(name), true);
    wchar_t* its = nullptr;
    if (m_symbols && m_symbols->GetSymbolValue(wide.Get(), &its) >= 0) {
        *value = TakeWideStr(its);
        return kErrNone;
    }
    return m_next ? m_next->GetSymbolValue(context, name, value) : MgErr{kErrBadArg};
}
MgErr CProjectSymbolsAdapter::SetSymbolValue(const std::string& name, const std::string& value) {
    if (!m_symbols) return kErrNone;
    WideStrHolder wideName, wideValue;
    wideName.Attach(NewWideStr(name), true);
    wideValue.Attach(NewWideStr(value), true);
    return m_symbols->SetSymbolValue(wideName.Get(), wideValue.Get()) < 0 ? MgErr{kErrBadArg} : kErrNone;
}

// Tells which items of a project need which others. Providers know this for their types; the manager keeps their
// answers, with one object for each item. The project's server site has a manager as long as somebody refers to it. For
// the UI thread.
#pragma once
#include <map>

#include "project/DeploymentModel.h"
#include "project/ItemIdentifiers.h"
#include "wuq_shared/InterfaceRef.h"

class CProjectServerSite;
struct InterfaceMapEntry;

class CProjectDependencyManager : public IqxDependencyManager2 {
public:
    explicit CProjectDependencyManager(CProjectServerSite* site) : m_site(site) {}
    virtual ~CProjectDependencyManager();
    static const InterfaceMapEntry* GetInterfaceMap();

    void DetachSite() { m_site = nullptr; }  // call it when the site goes: calls that need the site fail from then on

    HResult GetDependencyItem(const CZDIM* item, IqxDependencyItem** out) override;
    HResult GetDependents(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) override;
    HResult GetDependencies(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) override;
    HResult SetFilterMode(uint32_t mode) override;
    HResult GetFilterMode(uint32_t* out) override;

private:
    using Items = std::map<ItemIdentifier, InterfaceRef<IqxDependencyItem>, LessItemIdentifier>;
    HResult AskProviders(const CZDIM& item, Items* found);
    HResult AskProvider(const CZDIM& item, IqxDependencyProvider& provider, Items* found);
    HResult Give(const CZDIM& item, const Items& found, uint32_t* count, IqxDependencyItem*** out) const;

    CProjectServerSite* m_site;
    Items m_items;  // the one object that stands for each item
    std::map<ItemIdentifier, Items, LessItemIdentifier> m_dependencies, m_dependents;
    uint32_t m_filterMode = 1;
};

// Makes the object for an item. When the item has been removed, the object's functions answer 0x80004003.
HResult NewDependencyItem(IqxProjectItem* item, uint32_t kind, IqxDependencyItem** out);

bool IsAssemblyDeployable(IpzOrvel4* orvel, const CZDIM& item);  // false: the item's provider deploys it by itself

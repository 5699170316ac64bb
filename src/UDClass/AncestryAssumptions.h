// Assumptions of a VI's code, or of a cast on a panel, about the classes above a class. Code whose assumptions no
// longer hold can't be used. For the UI thread.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"

class UDClassLibrary;

class AncestryAssumptions {
public:
    struct Relation {
        LinkIdentity udClass;
        bool isAncestor;  // always true in a chain
    };
    struct Parents {
        LinkIdentity udClass;
        std::vector<LinkIdentity> parents;  // classes and interfaces
    };

    explicit AncestryAssumptions(const LinkIdentity& udClass) : m_class(udClass) {}
    // A second relation to the same class is ignored.
    void AddRelation(const Relation& relation);
    void AddHierarchyEntry(const Parents& entry);

    // A chain lists the parent classes, nearest first; its entries are the parents of everything above the class.
    bool isChain = false;

    bool HaveChanged();  // since the last call; classes that aren't in memory don't count

private:
    bool RelationsHaveChanged();
    bool ChainHasChanged() const;
    bool HierarchyHasChanged() const;
    UDClassLibrary* Library() const;  // null while the class isn't in memory

    const LinkIdentity m_class;
    std::vector<Relation> m_relations;
    std::vector<Parents> m_hierarchy;
};

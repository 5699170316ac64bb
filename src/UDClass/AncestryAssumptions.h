// What the code of a VI, or a cast on a panel, takes for granted about the classes above a class. When it does not hold
// any more, the code does not fit. For the UI thread.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"

class UDClassLibrary;

class AncestryAssumptions {
public:
    struct Relation {
        LinkIdentity udClass;
        bool isAncestor;  // of the class; in a chain they all are
    };
    struct Parents {
        LinkIdentity udClass;
        std::vector<LinkIdentity> parents;  // classes and interfaces
    };

    explicit AncestryAssumptions(const LinkIdentity& udClass) : m_class(udClass) {}
    // The first one about a class counts.
    void AddRelation(const Relation& relation);
    void AddHierarchyEntry(const Parents& entry);

    // The relations are the parent classes, nearest first, and the entries the parents of all that are above the class.
    bool isChain = false;

    bool HaveChanged();  // since the last time; about what is not in memory nothing is known

private:
    bool RelationsHaveChanged();
    bool ChainHasChanged() const;
    bool HierarchyHasChanged() const;
    UDClassLibrary* Library() const;  // null while it is not in memory

    const LinkIdentity m_class;
    std::vector<Relation> m_relations;
    std::vector<Parents> m_hierarchy;
};

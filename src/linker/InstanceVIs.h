// Items that are saved in the file of another one, and named after it. VIs that are made from another VI, their owner:
// "Owner.vi:Instance:Name", in Owner.vi/Name. And the pieces of a statechart: "Chart.qxsc:Piece.vi", in
// Chart.qxsc/Piece.vi.
#pragma once
#include <map>
#include <set>
#include <string>
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/MgTypes.h"

class VirtualInstrument;

bool IsInstanceVIName(const QualifiedName& name);
bool IsInstanceVIIdentity(const LinkIdentity& identity);
bool IsInstanceVI(const VirtualInstrument* vi);
// One was made from the other, or both from the same VI. Never true for items within a library's file.
bool AreRelatedInstanceIdentities(const LinkIdentity& a, const LinkIdentity& b);

// Null, and a report, for a name that no instance can have; null when memory runs out.
LinkIdentity GetInstanceVIIdentity(const LinkIdentity& owner, const std::string& name);
LinkIdentity GetOwnerIdentity(const LinkIdentity& instance);
// Corrects the name of the outermost owner to that of its file. Error kErrGeneric when the identity names no owner; on
// an error nothing changes.
MgErr FixInstanceVIIdentity(LinkIdentity* identity);

bool IsAmalgamationPieceName(const QualifiedName& name);
LinkIdentity GetAmalgamatorIdentity(const LinkIdentity& piece);
LinkIdentity GetAmalgamationPieceIdentity(Path amalgamator, const LinkIdentity& piece);  // the piece in that file
MgErr FixAmalgamationPieceIdentity(LinkIdentity* identity);

// The name of an instance that nobody has named: from its number in the owner's file, and the owner's name. Error
// kErrGeneric when the owner's name is too long.
MgErr MakeDefaultInstanceName(const std::string& owner, int32_t resourceId, std::string* name);
bool ParseDefaultInstanceName(const std::string& name, std::string* owner, int32_t* resourceId);

// The instances in an owner's file, by their names. Each name and each number is there only once.
class InstanceVITable {
public:
    MgErr Build(uint32_t file);  // file: an open resource file; it may have no list
    // False, and a report, when the name or the number is taken.
    bool Insert(const std::string& name, int32_t resourceId);
    int32_t Lookup(const std::string& name) const;  // the resource's number; -1 for none
    std::vector<std::string> Names() const;         // in alphabetical order
    size_t Count() const { return m_byName.size(); }

private:
    std::map<std::string, int32_t> m_byName;
    std::set<int32_t> m_ids;
};

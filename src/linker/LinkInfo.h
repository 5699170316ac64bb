// The references of an item as its file holds them: its link information.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/PathRef.h"

class LinkObj;
class LoadState;
class QXDataReader;

// Reads one reference and makes it, for the refer. offset: where the refer's data have it, or 0. With a load what it
// refers to is loaded, too.
using LinkRefCreator = MgErr (*)(QXDataReader& reader, uint32_t offset, LinkObj& refer, LoadState* load);

// A static one for each class of references makes its type known.
class LinkRefTypeRegistration {
public:
    LinkRefTypeRegistration(uint32_t type, LinkRefCreator creator);
    ~LinkRefTypeRegistration();
    LinkRefTypeRegistration(const LinkRefTypeRegistration&) = delete;
    LinkRefTypeRegistration& operator=(const LinkRefTypeRegistration&) = delete;

private:
    friend LinkRefCreator LookupLinkRefCreator(uint32_t type);
    const uint32_t m_type;
    const LinkRefCreator m_creator;
    LinkRefTypeRegistration* m_next;
};
LinkRefCreator LookupLinkRefCreator(uint32_t type);                 // null for an unknown type
uint32_t TranslateLinkRefType(uint32_t holderKind, uint32_t type);  // of old files; others stay

// Offsets: one for each reference, or none at all. After an error the object keeps the references read before it.
MgErr UnflattenLinkRefs(LinkObj& object, QXDataReader& reader, const std::vector<uint32_t>& offsets, LoadState* load);

// A file that the references name, without loading anything.
struct LinkTarget {
    PathRef path;         // absolute, but for the bare names of external libraries
    uint32_t targetKind;  // what it is referred to as
    uint32_t fileKind;    // what its extension says
    LinkIdentity identity;
};
MgErr ReadVILinkInfo(QXDataReader& reader, const LinkIdentity& holder, std::vector<LinkTarget>* targets);

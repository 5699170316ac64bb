// The references of an item as its file holds them: its link information.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/PathRef.h"

class LinkObj;
class LoadState;
class QXDataReader;

// Reads one reference and makes it for the refer. offset: its place in the refer's data, or 0. With a load, the refee
// is loaded, too.
using LinkRefCreator = MgErr (*)(QXDataReader& reader, uint32_t offset, LinkObj& refer, LoadState* load);

// Each class of references has a static one, which makes its type known.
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
LinkRefCreator LookupLinkRefCreator(uint32_t type);  // null for an unknown type
// The present type for one from an old file; other types stay the same.
uint32_t TranslateLinkRefType(uint32_t holderKind, uint32_t type);

// Reads all references of an object. offsets: one for each reference, or none at all. After an error the object keeps
// the references that were read before it. kErrNotSupported: there are nodes of shared variables or references to
// script files.
MgErr UnflattenLinkRefs(LinkObj& object, QXDataReader& reader, const std::vector<uint32_t>& offsets, LoadState* load);

// A file that a VI's references name. Nothing is loaded for it.
struct LinkTarget {
    PathRef path;         // absolute, except for names of external libraries
    uint32_t targetKind;  // the kind that the reference expects
    uint32_t fileKind;    // the kind that its extension tells
    LinkIdentity identity;
};
MgErr ReadVILinkInfo(QXDataReader& reader, const LinkIdentity& holder, std::vector<LinkTarget>* targets);

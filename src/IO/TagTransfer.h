// Sends lists of names between machines: a viewer of a panel whose programs run elsewhere asks that machine for its
// resources. TagTransfer.cpp draws the messages; protocols frame them.
#pragma once
#include "IO/TagList.h"

std::string RemoteTargetName(uint64_t context);  // empty when the programs run on this machine

// The readers get the end of the message, and answer the position behind what they have read. For impossible bytes they
// answer null, and leave the list as it was.
std::string WriteTagListFilter(const TagListFilter& filter);
const uint8_t* ReadTagListFilter(const uint8_t* bytes, const uint8_t* end, TagListFilter* filter);
std::string FlattenTagList(const TagList& list);
const uint8_t* StoreRemoteTagList(const uint8_t* bytes, const uint8_t* end, const std::string& target, bool changed);

// The list for another machine that asks this one. Null for a kind without lists; the caller has the lock. changed:
// since the last answer to this client.
TagList* TagListForClient(const std::string& client, uint32_t id, const TagListFilter& filter, bool* changed);

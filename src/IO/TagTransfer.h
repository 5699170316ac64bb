// Lists of names between machines: who shows a panel whose programs run elsewhere asks that machine for its resources.
// TagTransfer.cpp draws the messages; protocols frame them.
#pragma once
#include "IO/TagList.h"

std::string RemoteTargetName(uint64_t context);  // empty: its programs run on this machine

// Every reader gets the end of the message, and leaves the list as it was when the bytes cannot be right. The answers
// are where it has got to, or null.
std::string WriteTagListFilter(const TagListFilter& filter);
const uint8_t* ReadTagListFilter(const uint8_t* bytes, const uint8_t* end, TagListFilter* filter);
std::string FlattenTagList(const TagList& list);
const uint8_t* StoreRemoteTagList(const uint8_t* bytes, const uint8_t* end, const std::string& target, bool changed);

// For those who ask this machine. Null for a kind without a list; the caller has the lock. changed: since the client
// was last told.
TagList* TagListForClient(const std::string& client, uint32_t id, const TagListFilter& filter, bool* changed);

// Names in measurement files. The library has a text for each object, made of a group and a channel. Without a channel
// it names the group; without both, the file itself.
#pragma once
#include <string>
#include <string_view>

#include "execsupp/TextResults.h"
#include "kvrf/KvsLibrary.h"
#include "qxrt/Paths.h"
#include "tdcore/TDImpPtr.h"

inline std::string_view TextIn(const LStrHandle* text) {
    return text ? TextOf(*text) : std::string_view();
}  // an input that may be missing

enum KvsLevel : uint32_t { kKvsFileLevel = 0, kKvsGroupLevel = 1, kKvsChannelLevel = 2 };

void SetDefaultKVRFName(
    const std::string& name);  // the default name of groups and channels, set at start-up; "Untitled" before that
std::string DefaultChannelName(uint64_t index);
// The names for the channels of one write: an array of strings, or one string for the first channel. Null for none.
std::string ChnNameFromArray(const void* names, const TDImpPtr& type, uint64_t index);

// Never empty; throws kErrIO for not-a-path, kErrNoLanguage for other paths without a text.
std::string KVRFPathToString(Path path);
std::string MakeKVRFObjectPath(std::string_view group, std::string_view channel);
std::string MakeKVRFChannelPath(std::string_view group,
                                std::string_view channel);  // empty names are replaced by the default name
inline std::string MakeKVRFChannelPathFromArray(std::string_view group, const void* names, const TDImpPtr& type,
                                                uint64_t index) {
    return MakeKVRFChannelPath(group, ChnNameFromArray(names, type, index));
}

uint64_t GetOrCreateKVRFGroup(std::string_view group, uint64_t file);
// Makes the object if it is missing, and reads its description into the file's buffer.
uint64_t LoadKVRFObjectMetadata(std::string_view group, std::string_view channel, uint64_t file);

// The objects in the file's buffer: for (uint64_t o = FirstKvsObject(file); o != kKvsNone; o = NextKvsObject(file, o))
uint64_t FirstKvsObject(uint64_t file);
uint64_t NextKvsObject(uint64_t file, uint64_t object);
uint32_t KvsLevelOf(uint64_t file, uint64_t object);
uint64_t FirstKvsChannel(uint64_t file);  // kKvsNone when there is none
uint64_t NextKvsChannel(uint64_t file, uint64_t object);

void KvsPathToLStr(LStrHandle* text, bool group, bool channel, uint64_t file,
                   uint64_t object);  // both answer the library's text
// Lists the group and its channels from the file's buffer. Without channels the outputs, which may be null, stay as
// they are.
void ListBufferedChannelNames(LStrHandle* group, void* channels, const TDImpPtr& channelsType, uint64_t file);

/*
 * Makes and splits the texts that name groups and channels, and walks the objects in a file's
 * buffer. The library itself composes and splits object paths; this code supplies default names
 * and sizes the buffers. Walks start at a First function, go on with the matching Next function
 * and end at kKvsNone. Failed library calls leave as kvsException, so the functions that use the
 * library need it bound and a caller that catches.
 */
#include "kvrf/KvsNames.h"

#include "kvrf/KvsTypes.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "tdcore/TDContainer.h"
#include "typedesc/TDTable.h"

static std::string& DefaultName() {
    // Never deleted, so the name stays usable while other static objects are destroyed at exit.
    static auto* const name = new std::string("Untitled");
    return *name;
}
void SetDefaultKVRFName(const std::string& name) {
    DefaultName() = name;
}

std::string DefaultChannelName(uint64_t index) {
    // Index 0 gives "Untitled" and index 2 gives "Untitled 2", as long as no other default is set.
    return index ? DefaultName() + ' ' + std::to_string(index) : DefaultName();
}

std::string ChnNameFromArray(const void* names, const TDImpPtr& type, uint64_t index) {
    if (!names) return DefaultChannelName(index);
    std::string_view name;
    if (type.IsString()) {
        // A single string names the first channel only; later ones get numbered defaults.
        if (index) return DefaultChannelName(index);
        name = TextOf(*static_cast<const LStrHandle*>(names));
    } else if (type.IsArrayOrSubArray() && GetEltTDRFromContainer(type).IsString()) {
        const KvsArray array = DescribeArrayData(type, names);
        // An index past the end leaves the name empty. With two names, index 2 therefore ends as
        // "Untitled 2".
        if (index < array.Count()) name = TextOf(*reinterpret_cast<const LStrHandle*>(array.At(index)));
    } else {
        DbgMsg(kDWarn) << "Invalid data type in ChnNameFromArray (kvsFileIO)";
        ThrowKvsError(kErrBadArg);
    }
    return name.empty() ? DefaultChannelName(index) : std::string(name);
}

std::string KVRFPathToString(Path path) {
    const PathRef file(path);
    std::string text;
    if (path && file.GetRootKind() == PathRef::kNotAPath) ThrowKvsError(kErrIO);
    // A null path, one without depth, a failed conversion and an empty text share one error, so
    // the caller never gets an empty string.
    if (!path || !file.Depth() || file.ToStringInFormat(&text, PathRefFormatCommandLine()) || text.empty())
        ThrowKvsError(118);
    return text;
}

std::string MakeKVRFObjectPath(std::string_view group, std::string_view channel) {
    // Names of 3 and 4 characters get 14 + 7 = 21 zero bytes; the text is cut at the first zero
    // left after the call.
    std::string path((group.size() + channel.size()) * 2 + 7, '\0');
    // The lengths are passed because a view need not end in a zero. An empty view may hold a null
    // pointer, hence the "".
    KvsCreateObjPathEx(path.data(), group.empty() ? "" : group.data(), static_cast<int64_t>(group.size()),
                       channel.empty() ? "" : channel.data(), static_cast<int64_t>(channel.size()));
    path.resize(path.find('\0') == std::string::npos ? path.size() : path.find('\0'));
    return path;
}
std::string MakeKVRFChannelPath(std::string_view group, std::string_view channel) {
    // An empty channel would make MakeKVRFObjectPath name the group, so both defaults are filled
    // in before the call.
    return MakeKVRFObjectPath(group.empty() ? DefaultName() : group, channel.empty() ? DefaultName() : channel);
}

uint64_t GetOrCreateKVRFGroup(std::string_view group, uint64_t file) {
    uint64_t object = kKvsNone;
    const std::string path = MakeKVRFObjectPath(group.empty() ? DefaultName() : group, {});
    KvsObjCreateOrGetExA(path.c_str(), kKvsGroupLevel, file, &object);
    return object;
}

uint64_t LoadKVRFObjectMetadata(std::string_view group, std::string_view channel, uint64_t file) {
    uint64_t object = kKvsNone;
    // A channel's group is created or fetched before the channel itself. An empty group is not
    // replaced by the default name here, unlike in GetOrCreateKVRFGroup.
    if (!channel.empty()) KvsObjCreateOrGetExA(MakeKVRFObjectPath(group, {}).c_str(), kKvsGroupLevel, file, &object);
    const std::string path = MakeKVRFObjectPath(group, channel);
    // Drops the group's id, so that it cannot pass for the id of the object asked for.
    object = kKvsNone;
    KvsObjCreateOrGetA(path.c_str(), file, &object);
    KvsFileBufIteratorGroupSetActiveStatus(false, file);
    // Earlier filters go first, which leaves this path as the only one when the read runs. It
    // stays set on return.
    KvsFileBufFilterClear(file);
    KvsFileBufFilterAddA(path.c_str(), 0, file);
    uint32_t status = 0;
    KvsFileBufReadEx(1, &status, file);
    KvsFileBufIteratorGroupSetActiveStatus(true, file);
    return object;
}

uint64_t FirstKvsObject(uint64_t file) {
    uint64_t object = kKvsNone;
    KvsFileBufGetFirstObjId(&object, file);
    return object;
}
uint64_t NextKvsObject(uint64_t file, uint64_t object) {
    uint64_t next = kKvsNone;
    KvsFileBufGetNextObjId(&next, file, object);
    return next;
}
uint32_t KvsLevelOf(uint64_t file, uint64_t object) {
    // The preset matches no KvsLevel, so an output left unwritten is not taken for a channel.
    uint32_t level = 0xFFFFFFFF;
    KvsObjGetType(&level, file, object);
    return level;
}
// Returns the given object itself if it is a channel. NextKvsChannel must therefore step on before
// it calls this, or it would return the same channel again.
static uint64_t ChannelFrom(uint64_t file, uint64_t object) {
    while (object != kKvsNone && KvsLevelOf(file, object) != kKvsChannelLevel) object = NextKvsObject(file, object);
    return object;
}
uint64_t FirstKvsChannel(uint64_t file) {
    return ChannelFrom(file, FirstKvsObject(file));
}
uint64_t NextKvsChannel(uint64_t file, uint64_t object) {
    return ChannelFrom(file, NextKvsObject(file, object));
}

void KvsPathToLStr(LStrHandle* text, bool group, bool channel, uint64_t file, uint64_t object) {
    if (!group && !channel) {
        DbgMsg(kDWarn) << "Invalid parameters for KvsPathToLStr";
        ThrowKvsError(kErrBadArg);
    }
    // The holders free the library's texts on every way out, exceptions included.
    KvsText path, name;
    KvsFileBufGetObjPathA(&path, file, object);
    if (!group)
        KvsChannelNameFromObjPathA(&name, path.Get());
    else if (!channel)
        KvsGroupNameFromObjPathA(&name, path.Get());
    CheckKvs(SetText(text, TextOrEmpty(group && channel ? path : name)));
}

void ListBufferedChannelNames(LStrHandle* group, void* channels, const TDImpPtr& channelsType, uint64_t file) {
    const uint64_t first = FirstKvsChannel(file);
    if (first == kKvsNone) return;
    // The group's name is taken from the first channel alone.
    if (group) KvsPathToLStr(group, true, false, file, first);
    if (!channels) return;
    // A plain string output receives only the first channel's name.
    if (!channelsType.IsArrayOrSubArray())
        return KvsPathToLStr(static_cast<LStrHandle*>(channels), false, true, file, first);

    // The channels are walked twice: once to size the array, once to fill it. The buffer must not
    // change in between, since the second walk writes one element for each channel it meets.
    uint64_t count = 0;
    for (uint64_t channel = first; channel != kKvsNone; channel = NextKvsChannel(file, channel)) count++;
    auto* name = reinterpret_cast<LStrHandle*>(
        SizeArrayHandle1D(static_cast<UHandle*>(channels), LazyInitTDRTableEntry(908), count));
    for (uint64_t channel = first; channel != kKvsNone; channel = NextKvsChannel(file, channel))
        KvsPathToLStr(name++, false, true, file, channel);
}

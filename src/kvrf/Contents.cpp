// Lists the contents of a measurement file, and removes some of them.
#include <set>
#include <vector>

#include "kvrf/Files.h"
#include "kvrf/KvsNames.h"
#include "kvrf/KvsTypes.h"
#include "kvrf/Nodes.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "typedesc/TDTable.h"

namespace {

// Resizes the array to count strings and returns its first element, so a caller can index the
// strings directly. The pointer goes into the array's own storage and holds until the array is
// sized again. A count of 0 empties the array.
LStrHandle* SizeStrings(UHandle* array, uint64_t count) {
    return reinterpret_cast<LStrHandle*>(SizeArrayHandle1D(array, LazyInitTDRTableEntry(908), count));
}

// Fills names with the paths of the objects that the library's buffer holds after a read filtered
// by the group. Whether the group exists is found out separately, by looking up its path in the
// file and in the buffer. The list is written before the result is decided, so names is filled
// even when an error comes back.
MgErr ListChannels(uint64_t file, LStrHandle group, UHandle* names) {
    if (!names) return kErrNone;
    // Emptied before the group is looked at: without a group the caller gets an empty list and no
    // error, not what the array held before.
    SizeStrings(names, 0);
    if (!group) return kErrNone;
    const std::string path = MakeKVRFObjectPath(TextOf(group), {});
    // Both start as none because a look-up that finds nothing leaves its id alone. The buffer is
    // asked before the read below, so inBuffer tells what it held until then.
    uint64_t inFile = kKvsNone, inBuffer = kKvsNone;
    KvsFileGetObjIdFromPathA(path.c_str(), file, &inFile);
    KvsFileBufGetObjIdFromPathA(path.c_str(), file, &inBuffer);
    KvsFileBufIteratorSetA(0, nullptr, file);
    // The clear has to come before the add, so that the group's filter is the one that decides
    // what the read brings in.
    KvsFileBufFilterClear(file);
    KvsFileBufFilterAddA(std::string(TextOf(group)).c_str(), 4, file);
    uint32_t status = 0;
    uint64_t count = 0;
    KvsFileBufReadEx(1, &status, file);
    KvsFileBufGetObjCnt(&count, file);
    LStrHandle* const elements = SizeStrings(names, count);
    uint64_t object = FirstKvsObject(file);
    // Two limits end the walk. The count keeps it inside the array sized above, and kKvsNone ends
    // it when the chain of objects is shorter than the count.
    for (uint64_t i = 0; i < count && object != kKvsNone; i++, object = NextKvsObject(file, object))
        KvsPathToLStr(elements + i, false, true, file, object);
    uint8_t skipped = false;
    KvsFileIsSubObjSkippedA(path.c_str(), &skipped, file);
    // Tested before the ids, so a skipped group is reported as skipped even when neither look-up
    // found it.
    if (skipped) return kErrKvsSkipped;
    // One hit is enough: a group that is in the buffer but not yet in the file, or the reverse,
    // counts as found.
    return inFile == kKvsNone && inBuffer == kKvsNone ? kErrKvsNotFound : MgErr{kErrNone};
}

// Works in two passes. First the names of the file's objects are copied out of the library, then
// the outputs the caller asked for are sized and filled. Either output may be null. The sizes must
// be known before an array is made, which is why nothing is written during the first pass.
MgErr ListGroups(uint64_t file, UHandle* groups, UHandle* names) {
    struct Object {
        std::string group, channel;
    };
    std::vector<Object> objects;
    // Points at the group strings inside objects, so it may be filled only once objects has
    // stopped growing; a reallocation would leave the pointers dangling.
    std::vector<const std::string*> distinct;
    uint64_t count = 0;
    KvsFileGetObjCnt(&count, file);
    for (uint64_t i = 0; i < count; i++) {
        KvsText path, group, channel;
        KvsFileGetObjPathA(&path, file, i);
        KvsGroupNameFromObjPathA(&group, path.Get());
        if (!*TextOrEmpty(group)) continue;  // an empty name stands for the file itself
        KvsChannelNameFromObjPathA(&channel, path.Get());
        // An object without a channel name is kept too, with an empty channel, and so gets its own
        // column in names.
        objects.push_back({TextOrEmpty(group), TextOrEmpty(channel)});
    }
    // The views look into the strings of objects, which stay where they are from here on. Groups
    // keep the order of their first appearance: objects in groups B, A, B give B, A.
    std::set<std::string_view> seen;
    for (const Object& object : objects)
        if (seen.insert(object.group).second) distinct.push_back(&object.group);
    if (names) {
        auto* const table =
            reinterpret_cast<LStrHandle*>(SizeArrayHandle2D(names, LazyInitTDRTableEntry(909), 2, objects.size()));
        // The table has two rows stored one after the other, groups first and channels second.
        // With 3 objects, object 1 has its group at index 1 and its channel at index 3 + 1 = 4.
        for (size_t i = 0; i < objects.size(); i++) {
            CheckKvs(SetText(table + i, objects[i].group));
            CheckKvs(SetText(table + objects.size() + i, objects[i].channel));
        }
    }
    if (groups) {
        LStrHandle* const elements = SizeStrings(groups, distinct.size());
        for (size_t i = 0; i < distinct.size(); i++) CheckKvs(SetText(elements + i, *distinct[i]));
    }
    uint8_t skipped = false;
    // The null path asks about the file as a whole instead of one group. As this comes last, both
    // lists are complete even when the answer is kErrKvsSkipped.
    KvsFileIsSubObjSkippedA(nullptr, &skipped, file);
    return skipped ? kErrKvsSkipped : MgErr{kErrNone};
}

}  // namespace

// Chooses between two listings by the value of group. The marker for everything leads to
// ListGroups; a handle or null leads to ListChannels, and then groups is left untouched.
MgErr KVSFileListContents(uint32_t refnum, LStrHandle group, UHandle* groups, UHandle* names) {
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(refnum);
        // Here group may be a marker instead of a handle, so it must be compared before anything
        // reads through it. Just the low 32 bits count, so a 32-bit -1 matches whether it was
        // widened to a pointer with zeros or with ones.
        const bool all = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(group)) == 0xFFFFFFFF;
        return all ? ListGroups(file, groups, names) : ListChannels(file, group, names);
    });
}

// Deletes data from a file given by path, not by refnum. The channels come as one string or as an
// array of strings, told apart by the type descriptor. With null names, or a type that is neither,
// the library gets an empty channel list.
MgErr KVSFileDeleteData(Path path, const DSTM* types, LStrHandle* group, const void* names, int32_t namesType,
                        int16_t mode, const int64_t* value, uint8_t option) {
    // Shared by calls that may run at the same time, hence atomic; the work files of this node are
    // numbered through it.
    static std::atomic<uint32_t> made;
    return RunKvsNode(kLeaveKvsBuffer, [&](qxKvsFileLock& lock) {
        // There is no refnum here to show that the library is already loaded, so it is bound
        // before the first of its functions is called.
        BindKVRFLibrary();
        const std::string text = KVRFPathToString(path);
        lock.LockByPath(text);
        const std::string_view groupName = TextIn(group);
        // Without this check an empty group would go on to the library as the path of the file
        // itself.
        if (groupName.empty()) ThrowKvsError(kErrKvsNotFound);
        KvsText normalised;
        // The name goes into an object path and is read back out of it, so that the delete call
        // gets the group in the form the library itself extracts from paths. The channel names
        // below take the same way.
        KvsGroupNameFromObjPathA(&normalised, MakeKVRFObjectPath(groupName, {}).c_str());

        std::vector<std::string> channels;
        // The pointer must lead to a string handle. Both callers below check the type before they
        // pass one.
        const auto add = [&](const void* name) {
            KvsText channel;
            KvsChannelNameFromObjPathA(
                &channel, MakeKVRFObjectPath(groupName, TextOf(*static_cast<const LStrHandle*>(name))).c_str());
            channels.push_back(TextOrEmpty(channel));
        };
        const TDImpPtr& type = DSTMGetTD(*types, static_cast<uint32_t>(namesType))->type;
        if (type.IsString() && names) add(names);
        if (type.IsArrayOrSubArray() && names) {
            // Tested before the loop, since add would otherwise read elements of another type as
            // string handles.
            if (!GetEltTDRFromContainer(type).IsString()) ThrowKvsError(kErrBadArg);
            const KvsArray array = DescribeArrayData(type, names);
            for (uint64_t i = 0; i < array.Count(); i++) add(array.At(i));
        }
        // Borrows the characters of channels. It is built after the last add, because a growing
        // vector may move its strings, and short ones carry their characters with them.
        std::vector<const char*> texts;
        for (const std::string& channel : channels) texts.push_back(channel.c_str());
        // Made after the checks above, so that a refused call leaves no folder behind.
        KvsWorkFile work(&made);
        // A null value is passed as -1. Of the modes, 1 is passed as true and every other number
        // as false.
        KvsFileDataDeleteA(text.c_str(), work.Text(), TextOrEmpty(normalised), texts.data(),
                           static_cast<uint32_t>(texts.size()), mode == 1, value ? *value : -1, option != 0, 100000,
                           100000, 104857600, 1073741824);
        work.Remove();
    });
}

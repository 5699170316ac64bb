// The folders for machines other than this one. Each class of machines has a folder below "Targets", with a
// TargetInfo.ini:
//
//     [Qarnix]
//     libdir=libraries        the folder of its libraries, when that isn't beside the file
//     ParentDir=../common     the folder to search next; without this entry, the folder is a root
#pragma once
#include "context/TargetClass.h"

MgErr InitTargetDir();  // finds "Targets"; the setting "QXTargets" may name another place
PathRef FQXTargetsDir();

// The folder of a class: the given one, or else the setting with the class's name, or else a folder below "Targets".
// Empty when there is none.
PathRef LeafQXTargetDir(const std::string& className, const PathRef& given = PathRef());
// Reads a folder's TargetInfo.ini. *parent is not-a-path for a root.
TargetFolder ReadTargetDir(const PathRef& folder, PathRef* parent, PathRef* library);

// Finds a file by its path in the folders of a class, or in a folder and its parents. The name may contain asterisks.
// The search folders are searched for the name alone; those that end in "*", with all folders below. 7: not found.
struct TargetFileSearch {
    std::vector<PathRef> folders;
    bool searchesElsewhere = false;  // also searches the folders for programs
    uint64_t context = 0;
};
MgErr LocateFileInTarget(const TargetClassConfiguration& target, PathRef* path, const TargetFileSearch& search = {});
MgErr LocateFileInTargetFolder(const PathRef& folder, PathRef* path, const TargetFileSearch& search = {});

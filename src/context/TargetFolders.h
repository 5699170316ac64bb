// The folders of machines other than this one. Each class of machines has one below "Targets", with a TargetInfo.ini:
//
//     [Qarnix]
//     libdir=libraries        where its libraries are, when not beside the file
//     ParentDir=../common     another such folder, for what is not found here; without one this is the root
#pragma once
#include "context/TargetClass.h"

MgErr InitTargetDir();  // finds "Targets"; the setting "QXTargets" may name another place
PathRef FQXTargetsDir();

// The folder of a class: the given one, or that of a setting with the name of the class, or one below "Targets". Empty
// when there is none.
PathRef LeafQXTargetDir(const std::string& className, const PathRef& given = PathRef());
// What a folder's TargetInfo.ini says. parent is none for a root.
TargetFolder ReadTargetDir(const PathRef& folder, PathRef* parent, PathRef* library);

// A file by its path in the folders of a class, or of a folder and its parents. The name may have asterisks. Search
// folders are asked for the name alone, those that end in "*" with all below them. 7: there is none.
struct TargetFileSearch {
    std::vector<PathRef> folders;
    bool searchesElsewhere = false;  // also where programs are searched
    uint64_t context = 0;
};
MgErr LocateFileInTarget(const TargetClassConfiguration& target, PathRef* path, const TargetFileSearch& search = {});
MgErr LocateFileInTargetFolder(const PathRef& folder, PathRef* path, const TargetFileSearch& search = {});

// The files that libraries refer to, read without loading anything, so that somebody can fetch them first, or tell what
// is missing. For the thread that loads.
#pragma once
#include <string_view>
#include <vector>

#include "linker/LinkIdentity.h"

class LoadState;

struct LibraryTarget {
    LinkIdentity identity;             // with the file's real path
    uint32_t kind = 0;                 // see linker/FileKind.h
    std::vector<uint32_t> references;  // places in the list of the files that this one refers to, each once

    bool IsInPackedLibrary() const;
};

struct ReadLinkInfoOptions {
    bool isDeep = false;            // also reads the libraries that it finds
    bool readsForClasses = false;   // also reads libraries that classes refer to
    bool onlyOfBundles = false;     // plain libraries give only their owners
    bool skipsFriends = false;      // friends may use a library, but aren't in it
    bool skipsSpecial = false;      // friends, menus, malleable VIs and files that only some modules know
    bool skipsPolymorphic = false;  // also malleable VIs
    bool skipsDrivers = false;      // the shared libraries of instruments, which each machine has itself
    bool onlyGiven = false;         // without the files that they refer to
    bool comparesNames = false;     // a file is listed once for each of its names
    std::string_view firstFile;     // the first file's content, if the caller has it
};
// Lists the given files, and then what they refer to, each once. Error kErrGeneric for VIs, whose references
// ReadVILinkInfo reads; kErrOtherKindOfFile for a file that can't belong to a program; kErrNotFound for a library that
// isn't there, or has another name. whyNot: gets the file that an error is about, and its names when they differ.
MgErr ReadLinkInfo(const std::vector<LinkIdentity>& files, const ReadLinkInfoOptions& options, LoadState& load,
                   std::vector<LibraryTarget>* targets, std::string* whyNot = nullptr);

// Whether a library, or a library inside it, has shared variables or their servers. Error kErrBadArg: it is no library.
// After other errors the rest has been read all the same.
struct SpecialItems {
    bool hasVariables = false, hasServers = false;
};
MgErr LibraryHasSpecialItems(const LinkIdentity& library, LoadState& load, SpecialItems* found);

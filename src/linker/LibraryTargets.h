// The files that libraries refer to, read without loading anything: so that somebody can fetch them before, or say what
// is missing. For the thread that loads.
#pragma once
#include <string_view>
#include <vector>

#include "linker/LinkIdentity.h"

class LoadState;

struct LibraryTarget {
    LinkIdentity identity;             // with its real path
    uint32_t kind = 0;                 // see linker/FileKind.h
    std::vector<uint32_t> references;  // what it refers to, each once: places in the list

    bool IsInPackedLibrary() const;
};

struct ReadLinkInfoOptions {
    bool isDeep = false;            // reads the libraries that it finds, too,
    bool readsForClasses = false;   // or those that classes refer to
    bool onlyOfBundles = false;     // from plain libraries only their owners
    bool skipsFriends = false;      // who may use a library, but isn't in it
    bool skipsSpecial = false;      // friends, menus, malleable VIs and files that only some modules know
    bool skipsPolymorphic = false;  // malleable VIs as well
    bool skipsDrivers = false;      // the shared libraries of instruments, which every machine has of its own
    bool onlyGiven = false;         // nothing that they refer to
    bool comparesNames = false;     // a file is a target for each name that it is called by
    std::string_view firstFile;     // the bytes of the first file, if the caller has them
};
// The given files, then what they refer to, each once. 42 for VIs, whose references ReadVILinkInfo reads; 1059 for a
// file that is nothing of a program; 7 for a library that is not there, or is called otherwise. whyNot: gets
// the file that an error is about, and its names when they differ.
MgErr ReadLinkInfo(const std::vector<LinkIdentity>& files, const ReadLinkInfoOptions& options, LoadState& load,
                   std::vector<LibraryTarget>* targets, std::string* whyNot = nullptr);

// Whether a library has shared variables or their servers, or one that lies in it does. 1: it is none. With another
// error the rest has been looked at all the same.
struct SpecialItems {
    bool hasVariables = false, hasServers = false;
};
MgErr LibraryHasSpecialItems(const LinkIdentity& library, LoadState& load, SpecialItems* found);

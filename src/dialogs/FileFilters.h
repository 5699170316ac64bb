// Which files the file dialog shows, and the ending that a typed name gets so that its file would show, too.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

struct FolderItem;

struct FileFilter {
    std::string label = {}, patterns = {};  // between semicolons
    std::vector<uint32_t> types = {};       // without these and patterns all files show,
    uint32_t usualType = 0;                 // and this one gives names their ending
    bool Shows(const FolderItem& file) const;
    std::string Complete(const std::string& name) const;
};
bool FitsPatterns(const std::string& name, const std::string& patterns);  // one of them

// The application has lists of them.
enum FileFilterList : int32_t {
    kNoFileFilters = -1,
    kDocumentFilters = 137,
    kNewVIFilters = 138,
    kXControlFilters = 143
};
MgErr GetFileFilters(int32_t list, std::vector<FileFilter>* filters);

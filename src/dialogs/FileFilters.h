// Filters of the file dialog: which files it shows, and which extension is added to a typed name, so that the filter
// shows that file, too.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

struct FolderItem;

struct FileFilter {
    std::string label = {}, patterns = {};  // patterns: separated by semicolons
    std::vector<uint32_t> types = {};       // file types; without types and patterns all files are shown,
    uint32_t usualType = 0;                 // and this type gives typed names their extension
    bool Shows(const FolderItem& file) const;
    std::string Complete(const std::string& name) const;
};
bool FitsPatterns(const std::string& name, const std::string& patterns);  // true when the name fits one of the patterns

// Lists of filters in the application's texts.
enum FileFilterList : int32_t {
    kNoFileFilters = -1,
    kDocumentFilters = 137,
    kNewVIFilters = 138,
    kXControlFilters = 143
};
MgErr GetFileFilters(int32_t list, std::vector<FileFilter>* filters);

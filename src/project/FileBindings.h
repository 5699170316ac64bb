// Finds the modules that can make project items of files, by the endings of the names, and adds files to projects.
//
//     const AddFilesBindingMap bindings(*folder);
//     const std::string filter = bindings.GetFilter();  // for a dialog in which the user chooses files
//     CProjectItem* item;
//     MgErr err = AddFile(*folder, file, bindings, &item);
//
// For the UI thread.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "mgcore/PathRef.h"
#include "project/PluginModel.h"
#include "wuq_shared/InterfaceRef.h"
#include "wuq_shared/String.h"

class CProjectItem;

class AddFilesBindingMap {
public:
    struct Binding {
        InterfaceRef<IqxProjectBind> module;
        QXGuidType type;  // the type of the items that the module makes
    };
    // Asks the modules that offer something for items below the given one.
    explicit AddFilesBindingMap(CProjectItem& item);
    std::string GetFilter() const;  // "*.ctl;*.vi;*.*"; empty when nobody binds files
    // The modules for a file; null when there are none. usualEnding: counts for names without an ending. *takesAny: the
    // modules found are those that take every file.
    const std::vector<Binding>* FindBindingsForFile(const std::string& name, const std::string& usualEnding = {},
                                                    bool* takesAny = nullptr) const;

private:
    // The key is the ending, whose case doesn't matter; empty for any file.
    std::map<zd::pemso::WideString, std::vector<Binding>> m_byEnding;
};

// Adds a file to the project. A type of file that the engine doesn't know becomes whatever a module makes of it. The
// user may be asked; see ResolveItemLinkObj.
MgErr AddFile(CProjectItem& parent, const PathRef& path, const AddFilesBindingMap& bindings, CProjectItem** out);

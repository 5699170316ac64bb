// Files come into a project: which modules make items of them, by the endings of their names.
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
        QXGuidType type;  // of the item
    };
    // Of modules that offer something for what stands below the item.
    explicit AddFilesBindingMap(CProjectItem& item);
    std::string GetFilter() const;  // "*.ctl;*.vi;*.*"; empty when nobody binds files
    // For names without an ending the usual one counts. *takesAny: there are none but those that take every file. Null
    // for none.
    const std::vector<Binding>* FindBindingsForFile(const std::string& name, const std::string& usualEnding = {},
                                                    bool* takesAny = nullptr) const;

private:
    std::map<zd::pemso::WideString, std::vector<Binding>> m_byEnding;  // in any case; empty: any file
};

// What the engine doesn't know becomes what a module makes of it; the user may be asked, see ResolveItemLinkObj.
MgErr AddFile(CProjectItem& parent, const PathRef& path, const AddFilesBindingMap& bindings, CProjectItem** out);

// Shared by the sources that implement properties and methods of projects. Each source handles a range of their
// numbers; the table in ProjectDispatch.cpp leads to them.
#pragma once
#include "mgcore/QXExcept.h"
#include "project/Project.h"
#include "project/ProjectRefs.h"
#include "server/MethodParameters.h"
#include "server/ProjectRefs.h"
#include "server/PropertyAccess.h"

class QXLibrary;

// Makes a reference and answers its number; 0 when memory runs out.
template <class Ref, class... Arguments>
uint32_t MakeProjRef(AppRefCore& application, Arguments&&... arguments) {
    uint32_t refnum = 0;
    TryMgErr([&] {
        const auto ref = Held<Ref>::Adopt(new Ref(application, std::forward<Arguments>(arguments)...));
        refnum = RegisterProjRef(*ref);
    });
    return refnum;
}

struct ItemPropertyCall : PropertyAccess {
    AppRefCore& application;
    CProjectItem& item;
    const VectorRequest& request;

    MgErr GiveItem(CProjectItem* other, int32_t classId = kItemRefClass) const {
        return Give(NewItemRefnum(application, other, classId));
    }
    MgErr GiveItems(const std::vector<CProjectItem*>& items, int32_t classId = kItemRefClass) const;
    MgErr GivePathOf(const PathRef& path) const;  // an empty path gives not-a-path
};
struct ItemMethodCall {
    AppRefCore& application;
    CProjectItem& item;
    MethodRequest& request;
    MethodParameters given;

    MgErr GiveItems(int32_t index, const std::vector<CProjectItem*>& items) const;
    // Makes the reference only if the program takes it: otherwise nobody would close it.
    MgErr GiveItem(int32_t index, CProjectItem* other) const {
        if (given.Has(index)) given.Give(index, static_cast<int32_t>(NewItemRefnum(application, other)));
        return kErrNone;
    }
    CProjectItem* Item(int32_t index) const;  // null for other references, and when the item has been removed
    std::vector<CProjectItem*> Items(int32_t index) const;
    std::vector<std::string> Texts(int32_t index) const;
    std::vector<QXGuidType> Guids(int32_t index) const;  // from texts; all zero for a text that isn't a GUID
};

// kErrNotServed: only editors support it; kErrNotSupported: it doesn't exist.
MgErr AccessPropertyOfItem(const ItemPropertyCall& call);
MgErr DoMethodOfItem(const ItemMethodCall& call);
MgErr UnknownSelector(const char* what, uint32_t id);  // reports the unknown number

// ProjectCalls.cpp
MgErr AccessProjectProperty(const ItemPropertyCall& call);
MgErr DoProjectMethod(const ItemMethodCall& call);
// ItemCalls.cpp
MgErr AccessItemProperty(const ItemPropertyCall& call);
MgErr DoItemMethod(const ItemMethodCall& call);
MgErr AccessTargetProperty(const ItemPropertyCall& call);
MgErr DoTargetMethod(const ItemMethodCall& call);
// ProviderCalls.cpp: properties and methods that need the providers
MgErr AccessProviderProperty(const ItemPropertyCall& call);
MgErr DoProviderMethod(const ItemMethodCall& call);
// LibraryCalls.cpp
MgErr AccessLibraryProperty(const ItemPropertyCall& call);
MgErr DoLibraryMethod(const ItemMethodCall& call);
MgErr AccessXLibraryProperty(const ItemPropertyCall& call);
MgErr AccessPropertyDefinition(const ItemPropertyCall& call);
// ClassCalls.cpp
MgErr AccessClassProperty(const ItemPropertyCall& call);
MgErr DoClassMethod(const ItemMethodCall& call);
// VariableCalls.cpp
MgErr AccessVariableProperty(const ItemPropertyCall& call);
MgErr DoVariableMethod(const ItemMethodCall& call);

// Makes a copy operation for the items that the program passes, and gives it a reference to that.
MgErr MakeCopyOperation(const ItemMethodCall& call);

// Which items below another one are listed. They come in the order of the tree.
struct ItemFilter {
    bool isRecursive = false;
    bool skipsDependencies = false, skipsBuild = false, skipsTargets = false;
    bool onlyTargets = false;
    bool isWhole = false;  // ignores the four settings above
    bool stopsAtLibraries = false;
    const QXGuidType* type = nullptr;
};
std::vector<CProjectItem*> ListItemsBelow(CProjectItem& item, const ItemFilter& filter);

// Gives the value of the property whose name is parameter 1. Parameter 2 gets the value, or an empty one; parameters 0
// and 3 tell whether the property exists. If it names an item, the program gets a reference to that, which it must
// close. member: the item, when the property belongs to a library's member.
MgErr GivePropertyValue(AppRefCore& application, CProjectDataItem& element, const MethodParameters& given,
                        CProjectItem* member = nullptr);

// A reference to the application of the context, which keeps it open. 0 for null, and when the context is closing.
uint32_t NewContextRefnum(const QXContext* context);

// Items and their libraries.
bool IsPackedLibrary(const QXLibrary& library);                       // also true for libraries within packed ones
QXLibrary* GetLibraryOfItem(CProjectItem& item, bool loads = false);  // the library that the item shows; may be null
// A reference to the item that shows the library: in the project, or in one that is opened for it. project: null
// searches all.
MgErr OpenLibraryItemRefnum(AppRefCore& application, CProject* project, const LinkObj& library, int32_t classId,
                            uint32_t* refnum);
// Checks first whether the caller may have it.
MgErr GiveVIRefnum(const ItemPropertyCall& call, VirtualInstrument& vi, uint32_t* refnum);
// Gives "/<vilib>/..."; null gives not-a-path.
MgErr GiveSymbolicPath(const MethodParameters& given, int32_t index, Path path);

bool TakeGuid(const std::string& text, QXGuidType* out);  // false for other texts, and for a GUID that is all zero
// Fills the cluster that identifies an item: name, GUID as text, number, type as text.
MgErr GiveIdentity(const QXDataPtr& cluster, const CZDIM& identity, const std::string& name);
// Fills a cluster with the icon's image. kErrBadArg when the caller expects another type.
MgErr GiveIcon(const QXDataPtr& value, int32_t icon);

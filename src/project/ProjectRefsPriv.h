// What the sources that answer programs about projects share. Each answers a range of numbers of properties and
// methods; ProjectDispatch.cpp has the table that leads to them.
#pragma once
#include "mgcore/QXExcept.h"
#include "project/Project.h"
#include "project/ProjectRefs.h"
#include "server/MethodParameters.h"
#include "server/ProjectRefs.h"
#include "server/PropertyAccess.h"

class QXLibrary;

// The number of a new reference; 0 without memory.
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
    MgErr GivePathOf(const PathRef& path) const;  // not-a-path for an empty one
};
struct ItemMethodCall {
    AppRefCore& application;
    CProjectItem& item;
    MethodRequest& request;
    MethodParameters given;

    MgErr GiveItems(int32_t index, const std::vector<CProjectItem*>& items) const;
    MgErr GiveItem(int32_t index, CProjectItem* other) const {  // a reference that nobody gets would stay for ever
        if (given.Has(index)) given.Give(index, static_cast<int32_t>(NewItemRefnum(application, other)));
        return kErrNone;
    }
    CProjectItem* Item(int32_t index) const;  // null for what is no item, or has none any more
    std::vector<CProjectItem*> Items(int32_t index) const;
    std::vector<std::string> Texts(int32_t index) const;
    std::vector<QXGuidType> Guids(int32_t index) const;  // of texts; all zero for what is none
};

// 1043: only editors have it; 53: there is none.
MgErr AccessPropertyOfItem(const ItemPropertyCall& call);
MgErr DoMethodOfItem(const ItemMethodCall& call);
MgErr UnknownSelector(const char* what, uint32_t id);  // reports it

// ProjectCalls.cpp
MgErr AccessProjectProperty(const ItemPropertyCall& call);
MgErr DoProjectMethod(const ItemMethodCall& call);
// ItemCalls.cpp
MgErr AccessItemProperty(const ItemPropertyCall& call);
MgErr DoItemMethod(const ItemMethodCall& call);
MgErr AccessTargetProperty(const ItemPropertyCall& call);
MgErr DoTargetMethod(const ItemMethodCall& call);
// ProviderCalls.cpp: what asks the modules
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

// A copy operation for the items that the program gives; its reference is the answer.
MgErr MakeCopyOperation(const ItemMethodCall& call);

// The items below one, in the order of the tree.
struct ItemFilter {
    bool isRecursive = false;
    bool skipsDependencies = false, skipsBuild = false, skipsTargets = false;
    bool onlyTargets = false;
    bool isWhole = false;  // the four above don't count
    bool stopsAtLibraries = false;
    const QXGuidType* type = nullptr;
};
std::vector<CProjectItem*> ListItemsBelow(CProjectItem& item, const ItemFilter& filter);

// The property whose name is parameter 1: parameter 2 receives its value, empty for none, and 0 and 3 whether there is
// one and whether it is saved. One that names an item gives a reference to it, which the program closes. member: whose
// property it is, when a library has it.
MgErr GivePropertyValue(AppRefCore& application, CProjectDataItem& element, const MethodParameters& given,
                        CProjectItem* member = nullptr);

// To the application that the context is, which stays as long as the program has it. 0 for null, and for one that
// closes.
uint32_t NewContextRefnum(const QXContext* context);

// Libraries of items.
bool IsPackedLibrary(const QXLibrary& library);                       // or within one
QXLibrary* GetLibraryOfItem(CProjectItem& item, bool loads = false);  // which it shows; null for none
// To the item that shows a library: in the project, or in one that opens for it. Null: in any project.
MgErr OpenLibraryItemRefnum(AppRefCore& application, CProject* project, const LinkObj& library, int32_t classId,
                            uint32_t* refnum);
MgErr GiveVIRefnum(const ItemPropertyCall& call, VirtualInstrument& vi, uint32_t* refnum);  // as who asks may have it
MgErr GiveSymbolicPath(const MethodParameters& given, int32_t index, Path path);  // "/<vilib>/..."; null: not-a-path

bool TakeGuid(const std::string& text, QXGuidType* out);  // false for none, and for one that is all zero
// The cluster that says who an item is: its name, its GUID as text, a number, its type as text.
MgErr GiveIdentity(const QXDataPtr& cluster, const CZDIM& identity, const std::string& name);
// The value of a cluster with an image, from one that somebody else has. 1: the caller wants something else.
MgErr GiveIcon(const QXDataPtr& value, int32_t icon);

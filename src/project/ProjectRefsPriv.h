// What the sources that answer programs about projects share.
#pragma once
#include "project/Project.h"
#include "project/ProjectRefs.h"
#include "server/MethodParameters.h"
#include "server/PropertyAccess.h"

constexpr MgErr kErrNoSelector = kErrNotSupported;

struct ItemPropertyCall : PropertyAccess {
    AppRefCore& application;
    CProjectItem& item;
    const VectorRequest& request;

    MgErr GiveItem(CProjectItem* other, int32_t classId = kItemRefClass) const {
        return Give(NewItemRefnum(application, other, classId));
    }
    MgErr GiveItems(const std::vector<CProjectItem*>& items, int32_t classId = kItemRefClass) const;
};
struct ItemMethodCall {
    AppRefCore& application;
    CProjectItem& item;
    MethodRequest& request;
    MethodParameters given;

    MgErr GiveItems(int32_t index, const std::vector<CProjectItem*>& items) const;
    MgErr GiveItem(int32_t index, CProjectItem* other) const {
        given.Give(index, static_cast<int32_t>(NewItemRefnum(application, other)));
        return kErrNone;
    }
    std::vector<std::string> Texts(int32_t index) const;
};

// A copy operation for the items that the program gives; its reference is the answer.
MgErr MakeCopyOperation(const ItemMethodCall& call);

// By the numbers of properties and methods. 1043: only editors have it; 53: there is none.
MgErr AccessProjectProperty(const ItemPropertyCall& call);
MgErr DoProjectMethod(const ItemMethodCall& call);
MgErr AccessItemProperty(const ItemPropertyCall& call);
MgErr DoItemMethod(const ItemMethodCall& call);
void ListItemsBelow(CProjectItem& item, bool recursive, const QXGuidType* type, std::vector<CProjectItem*>* found);

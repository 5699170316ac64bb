// References to providers, and to types of items that they offer to make; see ProjectRefs.h. 0 for null, and when
// memory runs out.
#pragma once
#include "project/ItemTypeRecord.h"
#include "project/Providers.h"

class AppRefCore;
struct ItemPropertyCall;

uint32_t NewProviderRefnum(AppRefCore& application, IUnknown* provider);
uint32_t NewItemTypeRefnum(AppRefCore& application, const ProjectItemType::Ref& type);
MgErr GiveCreatableTypes(const ItemPropertyCall& call, NewItemLists lists);

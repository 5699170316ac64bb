// References to projects, their items and their properties, as programs have them.
#pragma once
#include <cstdint>

class AppRefCore;
class CProjectItem;

enum ProjectRefClass : int32_t {  // of typedesc/ObjectClasses.h
    kProjectRefClass = 73,
    kItemRefClass = 74,
    kTagSetRefClass = 82,
};
// Null gives 0, and so does a lack of memory.
uint32_t NewItemRefnum(AppRefCore& application, CProjectItem* item, int32_t classId = kItemRefClass);
uint32_t NewTagSetRefnum(AppRefCore& application, CProjectItem* item);
CProjectItem* GetItemOfRefnum(uint32_t refnum);  // null for what is no item, or has none any more

// What texts about types, and images in variants, ask of the floors above.
#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

struct FlatImage;

// What the object manager calls the class of an id, and its kind of sessions. Empty when it knows none.
std::string OMClassText(const TDOMIdImpPtr& id);
std::string OMKindText(const TDOMIdImpPtr& id);

// How a program uses the variable of such a refnum: each access is 0 if allowed, 1 required, 2 not wanted.
struct VariableUse {
    uint8_t read, write;
    bool readsTime;
};
VariableUse GetVariableUse(const TDImpPtr& refnum);

std::string ContextNameText(uint64_t context);  // empty when there is no such application context

// The object that the value of an image refnum refers to, and what is kept with it; null for none.
void* FindImageObject(const void* refnum, std::shared_ptr<FlatImage>* flat);
void SetImageObject(void* refnum, void* object);  // null: the value refers to none

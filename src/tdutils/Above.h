// What texts about types, and images in variants, need from other parts of the engine.
#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

struct FlatImage;

// The object manager's name for the class of an id, and for its kind of sessions. Empty when it knows none.
std::string OMClassText(const TDOMIdImpPtr& id);
std::string OMKindText(const TDOMIdImpPtr& id);

// How a program uses the variable of a refnum. read and write: 0 for allowed, 1 for required, 2 for not wanted.
struct VariableUse {
    uint8_t read, write;
    bool readsTime;
};
VariableUse GetVariableUse(const TDImpPtr& refnum);

std::string ContextNameText(uint64_t context);  // empty when there is no such context

// Finds the object that the value of an image refnum refers to, and the data that is kept with it; null for none.
void* FindImageObject(const void* refnum, std::shared_ptr<FlatImage>* flat);
void SetImageObject(void* refnum, void* object);  // object null: the value refers to no object

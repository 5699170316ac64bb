// The way from a control's value to the value of an object inside the control: an index for each cluster on the way,
// and one for each dimension of an array, from the outside in. It leads to the same element when others have come or
// gone meanwhile.
//
//     an array of clusters, the text in     {2, 1}     the third element's second one
//     a cluster of two arrays               {1, 5}     the second array's sixth element
//
// Made by BasicObject::BuildRecipe. A recipe that is kept may lead nowhere later.
#pragma once
#include <cstdint>
#include <vector>

#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"

class BasicObject;
class FPDCO;

struct ObjRecipe {
    std::vector<int64_t> indices;
    bool BeginsWith(const ObjRecipe& outer) const;
};

// Follow a recipe. The result has no data when an array lacks the element, and no type when the recipe doesn't fit.
QXDataPtr RecipeDataPtr(const ObjRecipe& recipe, QXDataPtr whole);
TDImpPtr RecipeType(const ObjRecipe& recipe, const TDImpPtr& whole);
BasicObject* RecipeDDO(const ObjRecipe& recipe, const FPDCO* controller);  // null when the recipe leads nowhere

// Finds an element of an array; indexOf(dimension) answers its indices. Null when there is no such element.
template <class IndexOf>
void* FindArrayElement(const TDImpPtr& type, const void* array, IndexOf indexOf) {
    const UHandle value = array && type.IsArray() ? *static_cast<const UHandle*>(array) : nullptr;
    if (!value) return nullptr;
    const auto* const sizes = reinterpret_cast<const int32_t*>(*value);
    int64_t place = 0;
    for (int32_t i = 0; i < ArrayNumDims(type); i++) {
        const int64_t index = indexOf(i);
        if (index < 0 || index >= sizes[i]) return nullptr;
        place = place * sizes[i] + index;
    }
    return ArrayElts(type, value) + place * int64_t(GetEltTDRFromContainer(type).DataSize());
}

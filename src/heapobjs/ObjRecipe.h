// Where an object has its value within that of its control: an index for each cluster on the way, and one for each
// dimension of an array, from the outside in. It leads to the same element when others have come or gone meanwhile.
//
//     an array of clusters, the text in     {2, 1}     the third element's second one
//     a cluster of two arrays               {1, 5}     the second array's sixth element
//
// BasicObject::BuildRecipe makes it, see there. Whoever keeps one must expect that nothing is there any more.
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

// Without data where an array has no such element, and without a type where there can be none.
QXDataPtr RecipeDataPtr(const ObjRecipe& recipe, QXDataPtr whole);
TDImpPtr RecipeType(const ObjRecipe& recipe, const TDImpPtr& whole);
BasicObject* RecipeDDO(const ObjRecipe& recipe, const FPDCO* controller);  // null where there is none

// The element of an array with indexOf(dimension) as its indices; null when it has none.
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

/*
 * Follows the indices of a recipe from the outside in, along a type with its data or along the
 * objects of a control. A cluster uses up one index, an array one for each of its dimensions at
 * once. RecipeType is the walk of RecipeDataPtr without data, so the two agree on where a recipe
 * leads.
 */
#include "heapobjs/ObjRecipe.h"

#include <algorithm>

#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/ObjectQueries.h"
#include "tdcore/TDMeasureDataImp.h"

bool ObjRecipe::BeginsWith(const ObjRecipe& outer) const {
    // The sizes are compared first, so that std::equal doesn't read past the shorter list. {2, 1}
    // begins with {2} and with itself.
    return outer.indices.size() <= indices.size() &&
           std::equal(outer.indices.begin(), outer.indices.end(), indices.begin());
}

QXDataPtr RecipeDataPtr(const ObjRecipe& recipe, QXDataPtr whole) {
    const std::vector<int64_t>& indices = recipe.indices;
    QXDataPtr at = std::move(whole);
    for (size_t next = 0; next < indices.size();) {
        if (at.type.IsMeasureData()) at.type = MeasureElementTD(at.type);
        if (at.type.IsArray() && next + at.type.NumDims() <= indices.size()) {
            // Null without data or beyond the array's end; the walk then goes on for the type
            // alone.
            at.data = FindArrayElement(at.type, at.data, [&](int32_t i) { return indices[next + size_t(i)]; });
            next += at.type.NumDims();
            at.type = GetEltTDRFromContainer(at.type);
        } else if (at.type.IsCluster() && indices[next] >= 0 && indices[next] < at.type.NumElts()) {
            const auto element = uint32_t(indices[next++]);
            if (at.data) at.data = static_cast<uint8_t*>(at.data) + at.type.EltOffset(element);
            at.type = GetEltTDR(at.type, element);
        } else {
            return {};
        }
    }
    return at;
}
TDImpPtr RecipeType(const ObjRecipe& recipe, const TDImpPtr& whole) {
    return RecipeDataPtr(recipe, {whole, nullptr}).type;
}
BasicObject* RecipeDDO(const ObjRecipe& recipe, const FPDCO* controller) {
    const std::vector<int64_t>& indices = recipe.indices;
    BasicObject* object = controller->ddo;
    for (size_t next = 0; object && next < indices.size();) {
        if (BasicObject* const wrapped = GetWrappedDDO(object)) {
            object = wrapped;
        } else if (object->IsKindOf(kClusterClass)) {
            object = static_cast<StdCluster*>(object)->ElementAt(int32_t(indices[next++]));
        } else if (object->IsKindOf(kArrayClass)) {
            // Counts at least one dimension, so that the walk moves on even when the type has
            // none.
            next += size_t(std::max(ArrayNumDims(ObjGetTDR(object)), 1));
            object = next <= indices.size() ? object->ContainedControl() : nullptr;
        } else {
            return nullptr;
        }
    }
    return object;
}

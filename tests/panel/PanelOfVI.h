// Gives a VI a panel: a data controller with a numeric indicator, which shows its value in a text, for each of its
// values.
#pragma once
#include <vector>

#include "../saveload/HeapStream.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "panes/Pane.h"
#include "tdcore/TypeManager.h"
#include "typedesc/InstrTypes.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

// The types of its values; the test has called NewTypeManager.
inline void SetPanelTypes(VirtualInstrument& vi, const std::vector<TDImpPtr>& types) {
    EXPECT_EQ(0, gTypeManager->NewInstrTypeRec(vi.Settings()));
    for (uint32_t i = 0; i < types.size(); i++) {
        uint32_t index = 0;
        EXPECT_EQ(0, gTypeManager->AddType(vi.Settings(), types[i], &index));
        // StreamOfPanel gives controller i and its control the type i + 1, so the indexes must
        // come out as 1, 2, 3 in the order of the vector. This holds only if the type record
        // starts out empty.
        EXPECT_EQ(i + 1, index);
    }
}

// Control i has the UID 10 * i + 11, its controller one less; it lies 30 i + 10 below the top.
inline std::string StreamOfPanel(int32_t controls) {
    HeapStream out;
    // Bounds are written as top, left, bottom, right: part(82, 40, 10, 20, 100) gives {40, 10, 60,
    // 110}.
    const auto part = [&](int id, int top, int left, int height, int width) {
        out.Int(SaveTag("partID"), id).Shorts(SaveTag("bounds"), {top, left, top + height, left + width});
    };
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), controls);
    for (int32_t i = 0; i < controls; i++) {
        // For i = 2 the controller is 30, its control 31 and the label 32. Starting at 10 keeps
        // clear of 1 to 3, which the extension, the root and the pane have.
        const int32_t uid = 10 * i + 10;
        out.Object(kArrayElementTag, kFPDCOClass, uid).Int(SaveTag("typeDesc"), i + 1);
        out.Object(SaveTag("ddo"), kNumericClass, uid + 1).Int(SaveTag("typeDesc"), i + 1);
        part(82, 30 * i + 10, 10, 20, 100);
        out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, kNumericLabelClass, uid + 2);
        part(10, 0, 0, 20, 100);
        out.Value(SaveTag("format"), "%d");
        out.Open(SaveTag("textRec"), {{kClassAttribute, 1}}).Int(2, 0).Value(3, "").Shorts(4, {0, 0, 20, 100});
        out.Value(5, HeapStream::Number(0xFFFFFF)).Close(SaveTag("textRec"));
        out.Close(kArrayElementTag).Close(SaveTag("partsList")).Close(SaveTag("ddo")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 3);
    out.Array(SaveTag("zPlaneList"), controls);
    // The pane refers to controllers already written in ddoList, so this must stay the same
    // formula as uid above.
    for (int32_t i = 0; i < controls; i++) out.Reference(kArrayElementTag, 10 * i + 10);
    out.Close(SaveTag("zPlaneList")).Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    return out.Bytes();
}

// The stream names the types 1 to controls, so SetPanelTypes must have been given at least that
// many.
inline ObjectHeap* LoadPanelOf(VirtualInstrument& vi, int32_t controls) {
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    EXPECT_EQ(0, vi.SetFPHeap(heap));
    const std::string bytes = StreamOfPanel(controls);
    EXPECT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
    // The last control ends at 30 * controls, which leaves 20 below it: with two controls it spans
    // 40 to 60 and the panel is 80 high. More than 1091 controls would not fit into int16_t.
    HeapExtension(heap)->pBounds = {0, 0, int16_t(30 * controls + 20), 200};
    return heap;
}

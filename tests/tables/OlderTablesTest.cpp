/*
 * Loads a saved table of the older class into a new panel heap and checks which class programs see
 * for it, according to its flags.
 */
#include "tables/OlderTables.h"

#include "heapobjs/SaveTags.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "typedesc/ObjectClasses.h"

namespace {

using OlderTablesThreadTest = TextOnPanelTest;

TEST_F(OlderTablesThreadTest, ProgramsKnowThoseWithColumnsAsListBoxes) {
    for (const int32_t flags : {0, 1}) {
        const std::unique_ptr<VirtualInstrument> saved(CreateVI(kStandardVI, {}, nullptr));
        SetPanelTypes(*saved, {GetStringTDR()});
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        ASSERT_EQ(0, saved->SetFPHeap(heap));
        HeapStream out;
        // The 1 picks the only type that SetPanelTypes was given, so types count from one here.
        out.Object(kRootObjectTag, kOlderTableClass, 2).Int(SaveTag("typeDesc"), 1);
        out.Object(SaveTag("label"), kLabelClass, 3).Close(SaveTag("label"));  // its only part
        // With 0 the root reports kTableRefClass, with 1 kMulticolumnListboxRefClass; the rest of
        // the stream is the same.
        out.Int(SaveTag("tableFlags"), flags).Close(kRootObjectTag);
        ASSERT_EQ(0, LoadHeap(heap, kBinary2, out.Bytes().data(), out.Bytes().size(), 0x22308000, nullptr));
        EXPECT_EQ(flags ? kMulticolumnListboxRefClass : kTableRefClass, GetQXObjClass(HeapExtension(heap)->root));
    }
}

}  // namespace

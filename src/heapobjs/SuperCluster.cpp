#include "heapobjs/SuperCluster.h"

#include "heapobjs/OHExtension.h"
#include "panel/HeapObjSaveTable.h"

static HeapClassRegistration<SuperCluster> gFrontPanelClass(kFrontPanelClass, "Front Panel", kClusterClass, "FPSC");

static const SaveField kFrontPanelFields[] = {
    Saved<&SuperCluster::conPane>("conPane", kSaveReference),
    Saved<&SuperCluster::keyMappingList>("keyMappingList", kSaveOwnObject),
};
const HeapObjSaveTable& SuperCluster::SaveTable() const {
    static const HeapObjSaveTable table(kFrontPanelFields, &StdCluster::Table());
    return table;
}

void SuperCluster::Draw(void*, int32_t mode) {
    if (Pane* pane = GetPane()) pane->Draw(nullptr, mode);
}
void SuperCluster::GetRect(Rect* out, int32_t) {
    const OHExtension* extension = HeapExtension(heap);
    *out = extension ? extension->pBounds : Rect{};
}
void SuperCluster::RedirectToScratch() {
    conPane = oGetScratch(conPane);
    keyMappingList = oGetScratch(keyMappingList);
    StdCluster::RedirectToScratch();
}

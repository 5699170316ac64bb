/*
 * Reads the common objects from a resource of the application into one heap and finds them there
 * by number. Lookups load them on demand. AddStockObject accepts only objects of gStock.heap, so
 * LoadStockObjects must set that heap before it reads the resource.
 */
#include "heapobjs/StockObjects.h"

#include <map>
#include <memory>
#include <utility>

#include "heapobjs/HeapLoad.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ResourceManager.h"
#include "saveload/LoadContext.h"
#include "tdcore/QXData.h"

static struct {
    ObjectHeap* heap = nullptr;
    std::map<int32_t, BasicObject*> objects;
} gStock;

void AddStockObject(BasicObject* object, int32_t number) {
    if (object->heap == gStock.heap)
        gStock.objects[number] = object;
    else
        DbgMsg(kDWarn) << "Stock object's heap does not match previous";
}
BasicObject* LookupStockObject(int32_t number) {
    LoadStockObjects();
    const auto found = gStock.objects.find(number);
    return found == gStock.objects.end() ? nullptr : found->second;
}
std::vector<int32_t> StockNumbersForClass(int32_t classId) {
    LoadStockObjects();
    std::vector<int32_t> numbers;
    for (const auto& [number, object] : gStock.objects)
        if (ObjClassId(object) == classId) numbers.push_back(number);
    return numbers;
}

// Loads the stock objects. Files of all panels get copies, so they may use only the engine's own images.
MgErr LoadStockObjects() {
    // The heap marks that loading has begun. Failures before it exists, such as a missing resource
    // file, are tried again at the next call.
    if (gStock.heap) return kErrNone;
    const uint32_t file = MGApp() ? MGApp()->GetAppResFile() : 0;
    const uint8_t* bytes;
    uint32_t size;
    if (!file) return kErrNotFound;
    if (const MgErr err = RFReader(file).GetPtr(FourCC("FPHX"), 1, &bytes, &size)) return err;
    gStock.heap = NewObjHeap(kPanelHeap, kExtensionClass, 64);
    if (!gStock.heap) return kErrNoMemory;
    LoadContext context(bytes, size);
    const std::unique_ptr<LoadFormat> reader(MakeHeapLoader(kXMLHeap, 0, context));
    const SaveLoadErr err = reader ? HeapLoad(*reader, gStock.heap, kRunningVersion, nullptr).LoadStock() : kSLNoMemory;
    if (err && reader) reader->ReportError(err);
    return SaveLoadErrToMgErr(err);
}
void DisposeStockObjects() {
    // The map holds plain pointers into the heap, so it is emptied first. With the heap set to
    // null, a later lookup loads everything anew.
    gStock.objects.clear();
    if (gStock.heap) DisposeHeapWithData(std::exchange(gStock.heap, nullptr));
}

// Reserves the names and numbers of undo's classes. The objects themselves are in History.h, beside the panel rather
// than in a heap, since panels are never saved with them.
#include "heapobjs/BasicObject.h"

static HeapClassRegistration<BasicObject> gClasses[] = {
    {132, "EditSelRec", -1, "BKUP"},
    {133, "Backup Heap Extension", -1, "BKUP"},
    {134, "Transaction Table", -1, "BKUP"},
    {135, "TextSelRec", -1, "BKUP"},
    {136, "Object Info Table", -1, "BKUP"},
    {137, "Recipe Backup", -1, "BKUP"},
    {138, "Recipe", -1, "BKUP"},
    {139, "Data Backup", -1, "BKUP"},
    {177, "SubVIFromSel Backup", -1, "BKUP"},
    {178, "SelList Backup", -1, "BKUP"},
    {247, "SubVIFromCodeGen Backup", -1, "BKUP"},
};

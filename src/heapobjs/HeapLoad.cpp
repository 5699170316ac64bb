/*
 * Rebuilds a heap of objects from a saved stream. LoadRoot reads the tree: LoadObject makes or
 * reuses an object, LoadFields reads its tagged fields, and LoadSavedField reads a field by its
 * kind, which may lead to further objects. References by UID wait in m_pending until the tree has
 * been read, and ResolveReferences then fills them in. After that, LoadHeap runs its passes over
 * the heap: foreign elements, the classes' own final steps, value types and coordinates, in this
 * order. LoadStock reads stock objects with the same methods.
 */
#include "heapobjs/HeapLoad.h"

#include <algorithm>
#include <memory>
#include <new>

#include "heapobjs/Cluster.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjMap.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/Part.h"
#include "heapobjs/StockObjects.h"
#include "mgcore/MemoryManager.h"
#include "saveload/LoadContext.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"

const HeapObjSaveTable& BasicObject::Table() {
    static const SaveField kFields[] = {Saved<&BasicObject::objFlags>("objFlags", kSaveByClass)};
    static const HeapObjSaveTable table(kFields);
    return table;
}

// LoadSavedField reads nothing for the kind kSaveByClass, so a field of that kind, like objFlags,
// has to be read in an override of this method or here.
SaveLoadErr BasicObject::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id != SaveTag("objFlags")) return load.LoadSavedField(this, tag, field);
    return load.reader.ReadInt32(reinterpret_cast<int32_t*>(&objFlags));
}

// Reads fields until the end tag, in whatever order the stream has them. A field that is missing
// from the stream keeps its value, which is how a copied stock object or a reused object keeps
// what it had.
SaveLoadErr BasicObject::LoadFields(HeapLoad& load) {
    const HeapObjSaveTable& table = SaveTable();
    if (SaveLoadErr err = BeginLoadData(load)) return err;
    for (;;) {
        const SLTag* tag;
        SaveLoadErr err = load.reader.BeginObject(table, &tag, nullptr);
        if (err == kSLNotFound) continue;
        if (err) return err;
        if (tag->id == kEndTag) return kSLDone;
        if ((err = LoadObjectData(load, *tag, *table.FindEntryById(tag->id)))) {
            DbgMsg(kDPrintf) << "LoadObjectData error " << uint32_t(err) << ", UID " << uid << ", tag '" << tag->name
                             << "' (" << tag->id << "), dpid " << ObjClassId(this);
            // A field that can't be read doesn't spoil the object: the rest of it is skipped, and
            // the loop goes on with the next one. Only a lack of memory, or a stream that can't be
            // skipped, ends the object.
            if (err == kSLNoMemory || (err = load.reader.SkipObject(*tag))) return err;
        } else if ((err = load.reader.EndObject(*tag))) {
            return err;
        }
    }
}

bool BasicObject::SwizzleReference(int32_t tag, BasicObject* target) {
    const SaveField* field = SaveTable().FindEntryById(tag);
    // The target can only be stored in a field that holds a single object pointer. The range test
    // needs those kinds to stay next to each other in their enum.
    if (!field || field->kind < kSaveOwnObject || field->kind > kSaveReference) return false;
    *static_cast<BasicObject**>(field->place(this)) = target;
    return true;
}

template <class T>
static T& At(const SaveField& field, BasicObject* object) {
    // T must be the type that belongs to the field's kind, since place gives an untyped pointer.
    return *static_cast<T*>(field.place(object));
}

SaveLoadErr HeapLoad::LoadSavedField(BasicObject* object, const SLTag& tag, const SaveField& field) {
    switch (field.kind) {
        case kSaveBool:
            return reader.ReadBool(&At<bool>(field, object));
        case kSaveTypeID:
            return reader.ReadTypeID(&At<int32_t>(field, object));
        case kSaveLStr:
            return reader.ReadLStr(&At<LStrHandle>(field, object));
        case kSaveInt32:
            return reader.ReadInt32(&At<int32_t>(field, object));
        case kSaveInt16:
            return reader.ReadInt16(&At<int16_t>(field, object));
        case kSaveInt8:
            return reader.ReadInt8(&At<int8_t>(field, object));
        case kSaveFloat32:
            return reader.ReadFloat32(&At<float>(field, object));
        case kSaveFloat64:
            return reader.ReadFloat64(&At<double>(field, object));
        case kSaveColor:
            return reader.ReadColor(&At<uint32_t>(field, object));
        case kSaveRect:
            return reader.ReadRect(&At<Rect>(field, object));
        case kSavePoint:
            return reader.ReadPoint(&At<Point>(field, object));
        case kSavePStrList: {
            CPStrHandle list;
            // The new list is read completely before the old one is disposed of, so after an error
            // the field still has its old list.
            if (SaveLoadErr err = reader.ReadPStrList(&list)) return err;
            CPStrHandle& old = At<CPStrHandle>(field, object);
            DSDisposeHandle(reinterpret_cast<UHandle>(old));
            old = list;
            return kSLDone;
        }
        case kSavePath:
            return reader.ReadPath(&At<Path>(field, object));
        case kSaveList:
            return LoadObjectList(object, &At<ObjList*>(field, object), kListClass);
        case kSaveCrossList:
            return LoadObjectList(object, &At<ObjList*>(field, object), kCrossListClass);
        case kSaveOwnObject:
            // The holder becomes the owner of this object. The two kinds below are loaded without
            // an owner, even when the object itself stands in the stream.
            return LoadObjectRef(object, tag.id, object, &At<BasicObject*>(field, object));
        case kSaveObject:
        case kSaveReference:
            return LoadObjectRef(object, tag.id, nullptr, &At<BasicObject*>(field, object));
        case kSaveByClass:
        case kSaveNever:
            return kSLDone;
        case kSaveIgnored: {
            // The number is read and dropped, so that the stream moves past it.
            int32_t value;
            return reader.ReadInt32(&value);
        }
    }
    return kSLDone;
}

// Copies a stock object into the heap. The fields in the stream are then applied to the copy.
BasicObject* HeapLoad::TakeStockObject(int32_t number, int32_t classId) {
    BasicObject* const stock = LookupStockObject(number);
    // The class has to match the one in the stream, since the copy's fields are read with that
    // class's table.
    if (stock && ObjClassId(stock) == classId && stock->heap != heap) {
        // The first copy reserves the heap's scratch, and later copies share the reservation.
        // LoadRoot ends it.
        if (!m_copying) m_copying.emplace(heap, kTreeScratch);
        return CopyObjectTree(heap, stock);
    }
    DbgMsg(kDWarn) << "Couldn't find stock object " << number;
    return nullptr;
}

// Reads an object. Unused objects stay in the heap until it is disposed of, since others may point to them already.
SaveLoadErr HeapLoad::LoadObject(BasicObject* owner, BasicObject** object) {
    // The object parameter works both ways. If it comes in with an object of the saved class, the
    // fields are read into that one; otherwise a new object replaces it. So callers must set it,
    // to null if there is nothing to reuse. It may hold a partly read object after an error.
    const IAttributeList* attributes;
    const SLTag* heapClass;
    int32_t uid = 0;
    if (SaveLoadErr err = reader.GetAttributes(&attributes)) return err == kSLNotFound ? kSLNoObject : err;
    if (attributes->FindValueTag(kClassAttribute, kHeapClassTags, &heapClass)) return kSLNoObject;
    attributes->GetInt(kUIDAttribute, &uid);
    int32_t stock = 0;
    // GetInt answers 0 for success, so the attribute's presence marks a stock object, not its
    // number.
    const bool isStock = !attributes->GetInt(kStockObjAttribute, &stock);
    const HeapClass* made = HeapClassById(heapClass->id);
    // A class without make has no objects of its own, and a negative UID can't be a key in the
    // map.
    if (!made || !made->make || uid < 0) return kSLNoObject;
    if (owner && heapClass->id == kFrontPanelClass) return kSLNoObject;  // a panel lies in nothing
    // If the copy fails, the code below carries on with the object passed in, or makes a new one,
    // and the stream's fields still apply.
    if (BasicObject* const copy = isStock ? TakeStockObject(stock, heapClass->id) : nullptr) *object = copy;

    if (*object && ObjClassId(*object) == heapClass->id) {
        if (HeapObjVector* map = uid ? ObjHeapObjMap(heap) : nullptr) {
            // A copied or reused object may already have a number. The old entry goes first, or
            // the map would have the object under two numbers. With a saved UID of 0, the object
            // keeps the number it has.
            if ((*object)->uid) map->RemoveUID((*object)->uid);
            map->AddObjectWithID(*object, uint32_t(uid));
        }
    } else {
        uint32_t given = uint32_t(uid);
        *object = NewObject(heap, 0, heapClass->id, &given);
        if (!*object) return kSLNoMemory;
    }
    (*object)->owner = owner;
    if (SaveLoadErr err = (*object)->LoadFields(*this)) return err;
    if (SaveLoadErr err = reader.EndObjectBody()) return err;
    // Entered only after a complete read, so references to an object that failed stay null. If a
    // UID occurs twice, the object finished last gets the references.
    if (uid) m_objects[uint32_t(uid)] = *object;
    return kSLDone;
}

// Reads either the object itself or just its UID. The target of a UID may come later in the
// stream, so the pointer is null for now, and the holder and tag are noted for ResolveReferences.
// For an element of a list, the holder is the list and the tag is the index. A UID of 0 stays null
// for good.
SaveLoadErr HeapLoad::LoadObjectRef(BasicObject* holder, int32_t tag, BasicObject* owner, BasicObject** object) {
    bool isReference;
    if (SaveLoadErr err = reader.IsReference(&isReference)) return err;
    if (!isReference) return LoadObject(owner, object);
    int32_t uid = 0;
    *object = nullptr;
    if (SaveLoadErr err = reader.ReadReferenceUID(&uid)) return err;
    if (uid) m_pending.push_back({holder, tag, uint32_t(uid)});
    return kSLDone;
}

// Reads a list of objects. The list of a stock object keeps the elements that the stream leaves out.
SaveLoadErr HeapLoad::LoadObjectList(BasicObject* owner, ObjList** field, int32_t listClass) {
    int32_t count;
    if (SaveLoadErr err = reader.BeginArray(&count)) return err;
    ObjList* list = NewObjList(heap, count, listClass);
    if (!list) return kSLNoMemory;
    const ObjList* const before = *field;
    // Elements beyond the saved count are dropped; the others are the start values for places that
    // the stream doesn't mention.
    for (int32_t i = 0; before && i < std::min(count, before->count); i++) list->SetAt(i, before->At(i));
    *field = list;
    const SLTagList tags(kStructureTags);
    for (int32_t index = 0, next = 0;; index++) {
        const SLTag* tag;
        const IAttributeList* attributes = nullptr;
        if (SaveLoadErr err = reader.BeginObject(tags, &tag, &attributes)) return err;
        if (index >= count || tag->id != kArrayElementTag) return reader.EndArray();
        // An index in the stream moves the position, and elements without one follow on. With a
        // count of 5, a first element without an index goes to 0, one with index 3 goes to 3, and
        // the next goes to 4. Places 1 and 2 keep the old elements.
        if (attributes) attributes->GetInt(kIndexAttribute, &index);
        // Keeps a huge index from overflowing in the additions below. An index equal to the count
        // is still refused.
        if (index > count) index = count;
        // An old element is reused only at a place not yet passed. When an index is repeated or
        // goes backward, a new object is made, so the one just read there isn't overwritten.
        BasicObject* element = index >= next && index < count ? list->At(index) : nullptr;
        next = std::max(next, index + 1);
        SaveLoadErr err = index < 0 || index >= count ? kSLWrongContent : LoadObjectRef(list, index, owner, &element);
        if (err == kSLNoMemory) return err;
        // Apart from a lack of memory, an error costs only this element: its remainder is skipped
        // and the list goes on. An index out of range is treated the same way.
        if ((err = err ? reader.SkipObject(*tag) : reader.EndObject(*tag))) return err;
        // Stored after an error, too, so the place keeps the old element or as much of the new one
        // as was read.
        if (index >= 0 && index < count) list->SetAt(index, element);
    }
}

// Moves the stream past the remaining elements of an array that has already been begun, without
// making objects, and then closes the array.
SaveLoadErr HeapLoad::SkipElements() {
    const SLTagList tags(kStructureTags);
    for (;;) {
        const SLTag* tag;
        if (SaveLoadErr err = reader.BeginObject(tags, &tag, nullptr)) return err;
        if (tag->id == kEndTag) return reader.EndArray();
        if (SaveLoadErr err = reader.SkipObject(*tag)) return err;
    }
}

void HeapLoad::ResolveReferences() {
    for (const Pending& pending : m_pending) {
        const auto found = m_objects.find(pending.uid);
        // A reference fails when its UID was never read completely, or when the holder has no
        // object field for the tag. This is only logged, and the load still succeeds.
        if (found == m_objects.end() || !pending.object->SwizzleReference(pending.tag, found->second))
            DbgMsg(kDWarnInternal) << "Could not find UID " << pending.uid << " for " << FormatHeapObj(pending.object);
    }
    m_pending.clear();
}

// The try block around the whole function turns a failed allocation, such as one for m_pending or
// m_objects, into an error code.
SaveLoadErr HeapLoad::LoadRoot(BasicObject** root) try {
    const SLTag* tag;
    if (SaveLoadErr err = reader.BeginObjectInTable(kStructureTags, &tag)) return err;
    if (tag->id != kRootObjectTag) return kSLWrongContent;
    if (SaveLoadErr err = LoadObject(nullptr, root)) return err;
    if (SaveLoadErr err = reader.EndObject(*tag)) return err;
    // Anything left after the root means that the stream isn't what it should be, so the load
    // fails even though the tree was read.
    if (!reader.AtEnd()) return kSLWrongContent;
    // LoadHeap reserves scratch in the same heap for the coordinates while this loader still
    // exists, so the reservation for copies has to end here.
    m_copying.reset();
    ResolveReferences();
    return kSLDone;
} catch (const std::bad_alloc&) {
    return kSLNoMemory;
}

// Reads an array of objects that have no owner and registers them by number for TakeStockObject.
// Unlike in LoadObjectList, an error in one element ends the whole load. References are resolved
// after the last element, so stock objects can refer to later ones.
SaveLoadErr HeapLoad::LoadStock() try {
    const SLTag *root, *tag;
    int32_t count;
    if (SaveLoadErr err = reader.BeginObjectInTable(kStructureTags, &root)) return err;
    if (root->id != kRootObjectTag) return kSLWrongContent;
    if (SaveLoadErr err = reader.BeginArray(&count)) return err;
    const SLTagList tags(kStructureTags);
    for (;;) {
        const IAttributeList* attributes = nullptr;
        int32_t number = 0;
        BasicObject* object = nullptr;
        if (SaveLoadErr err = reader.BeginObject(tags, &tag, &attributes)) return err;
        if (tag->id != kArrayElementTag || !attributes) break;
        // The number is required, since the object could not be looked up without it.
        if (SaveLoadErr err = attributes->GetInt(kStockSourceAttribute, &number)) return err;
        if (SaveLoadErr err = LoadObject(nullptr, &object)) return err;
        if (SaveLoadErr err = reader.EndObject(*tag)) return err;
        AddStockObject(object, number);
    }
    if (SaveLoadErr err = reader.EndArray()) return err;
    if (SaveLoadErr err = reader.EndObject(*root)) return err;
    ResolveReferences();
    return kSLDone;
} catch (const std::bad_alloc&) {
    return kSLNoMemory;
}

// clang-format off
static const SLTag kClassTags[] = {
    {3, "prNodeList"}, {4, "prFrameList"}, {5, "prVIPartList"}, {6, "generic"}, {7, "list"}, {8, "dataObj"},
    {9, "cosmetic"}, {10, "label"}, {11, "multiCosmetic"}, {12, "bigMultiCosmetic"}, {13, "multiLabel"},
    {14, "bigMultiLabel"}, {17, "dCO"}, {18, "fPDCO"}, {76, "superCluster"}, {77, "dDO"}, {79, "stdBool"},
    {80, "stdNumeric"}, {81, "stdString"}, {82, "indexArray"}, {83, "stdCluster"}, {85, "stdRefNum"}, {86, "stdColor"},
    {87, "stdRing"}, {88, "stdSlide"}, {89, "stdKnob"}, {91, "stdPath"}, {92, "stdTable"}, {94, "stdGraph"},
    {95, "stdPicture"}, {96, "stdPixMap"}, {97, "userItem"}, {100, "typeDef"}, {101, "stdRamp"}, {104, "annex"},
    {105, "stdListbox"}, {124, "crossList"}, {126, "oHExt"}, {127, "conPane"}, {131, "typeDesc"},
    {132, "editSelectionBkUp"}, {133, "bHExt"}, {134, "transTable"}, {135, "textSelectionBkUp"}, {136, "objInfoTable"},
    {137, "recipeBkUp"}, {138, "recipe"}, {139, "dataBkUp"}, {143, "scale"}, {148, "stdTag"}, {149, "selectLabel"},
    {166, "wizardData"}, {171, "oleVariant"}, {172, "grouper"}, {175, "stdContainer"}, {177, "subVIFromSelBkUp"},
    {178, "selListBkUp"}, {181, "stdComboBox"}, {184, "stdMeasureData"}, {193, "cLStrObj"}, {194, "stdQxVariant"},
    {195, "tabControl"}, {199, "page"}, {200, "tabArray"}, {201, "part"}, {207, "stdSubPanel"}, {210, "grid"},
    {223, "stdAbsTime"}, {224, "numericLabel"}, {225, "tableControl"}, {226, "digitalTable"}, {230, "listbox"},
    {231, "treeControl"}, {233, "baseTableControl"}, {234, "baseListbox"}, {238, "plugInDDO"}, {239, "radioCluster"},
    {241, "stubDDO"}, {242, "graphSplitBar"}, {247, "subVIFromCodeGenBkUp"}, {257, "keyMapList"}, {258, "dIdereda"},
    {267, "dynamicLink"}, {268, "uDClassDDO"}, {270, "baseRefNum"}, {284, "pane"}, {285, "splitter"},
    {297, "stdScroll"}, {305, "sceneGraph"}, {312, "basicObject"}, {317, "multiSegmentPipe"}, {332, "ternary"},
    {352, "sceneGraphDisplayPart"}, {375, "attachment"}, {389, "setDDO"}, {390, "mapDDO"}, {402, "collectionDDO"},
    kEndOfTags
};
// clang-format on
const SLTag* const kHeapClassTags = kClassTags;

// The parts of the newest form that files of a version use. Versions from 0x08604018 on use all of it, older ones less.
static uint32_t Binary3FlagsOf(uint32_t version) {
    static constexpr struct {
        uint32_t from, flags;
    } kSteps[] = {{0x08604018, 0x3F}, {0x08602045, 0x1F}, {0x08602044, 0xF},
                  {0x08602043, 0x7},  {0x08602042, 0x3},  {0x08602041, 0x1}};
    // The steps must stay sorted from the newest version down, because the first match wins:
    // 0x08603000 is below 0x08604018 but above 0x08602045, so it gets 0x1F.
    for (const auto& step : kSteps) {
        if (version >= step.from) return step.flags;
    }
    return 0;
}

// Finds the object from whose corner the saved rectangles of an object count: a part's owner, or else the part around
// the owner. Panes have the panel's coordinates. Older versions counted only from a part's owner.
static const Part* CoordinateOwner(const BasicObject* object, bool isOld) {
    const BasicObject* owner = object->owner;
    if (!owner || owner->IsKindOf(kPartClass)) return static_cast<const Part*>(owner);
    while (owner && !owner->IsKindOf(kPartClass)) owner = owner->owner;
    return isOld || !owner || owner->IsKindOf(kPaneClass) ? nullptr : static_cast<const Part*>(owner);
}

static void MakeCoordinatesAbsolute(BasicObject* object, bool isOld) {
    constexpr uintptr_t kDone = 2;
    // Many objects share an owner, and each is also visited by the broadcast. The mark makes sure
    // that its rectangles are moved only once.
    if (ObjScratchNumber(object) == kDone) return;
    SetObjScratchNumber(object, kDone);
    // The owner goes first, since its bounds serve as the origin and must be absolute by then. If
    // a part at 100, 100 contains a part saved at 10, 10, that one moves to 110, 110, and a part
    // saved at 5, 5 inside it ends at 115, 115.
    if (object->owner) MakeCoordinatesAbsolute(object->owner, isOld);
    const HeapClass* heapClass = object->Class();
    if (heapClass->kind == FourCC("LIST") || heapClass->kind == FourCC("None")) return;
    const Part* owner = CoordinateOwner(object, isOld);
    const Point origin = owner ? Point{owner->bounds.top, owner->bounds.left} : Point{};
    // Only fields of the rectangle kind are moved here. A class that keeps coordinates in other
    // kinds of fields has to convert them itself.
    for (const auto& [tag, field] : object->SaveTable().All()) {
        if (field->kind == kSaveRect) DOffsetRect(&At<Rect>(*field, object), origin.h, origin.v);
    }
    object->CoordinatesAreAbsolute(isOld);
}

// Removes elements that aren't in the cluster: a damaged file can name any object, even the cluster itself. An
// element's index decides which value it has.
static void DropForeignElements(BasicObject* object) {
    const auto* const cluster = object->IsKindOf(kClusterClass) ? static_cast<const StdCluster*>(object) : nullptr;
    if (!cluster || cluster->IsKindOf(kFrontPanelClass)) return;
    for (int32_t i = 0; i < cluster->ElementCount(); i++) {
        const BasicObject* const element = cluster->ddoList->At(i);
        // Null keeps the place free, so the following elements keep their indexes.
        // CheckTypesInside counts on this when it looks up the field type for an index.
        if (element && !IsOwnerOf(cluster, element)) cluster->ddoList->SetAt(i, nullptr);
    }
}

// Removes the value types of elements that differ from the type that their container has for them, as in damaged
// panels: controls read their values by their own type. Parts of a control are checked when they ask for its value.
static void CheckTypesInside(BasicObject* object) {
    const DDO* const control = object->IsKindOf(kDDOClass) ? static_cast<DDO*>(object) : nullptr;
    if (!control || control->IsKindOf(kFrontPanelClass)) return;
    const TDImpPtr type = ObjGetTDR(control);
    const auto check = [](BasicObject* inner, const TDImpPtr& wanted) {
        if (!ObjIsKindOf(inner, kDDOClass)) return;
        auto* const element = static_cast<DDO*>(inner);
        const TDImpPtr claimed = ObjGetTDR(element);
        // An element without a type has nothing to check. One that claims a type is left alone
        // only if the container has a type for it and the two agree, apart from typedefs. If the
        // container has none, the claim counts as wrong.
        if (!claimed || (wanted && !wanted.CmpTD(claimed, kCmpIgnoreTypedefs))) return;
        DbgMsg(kDWarn) << FormatHeapObj(element) << " has another type than its value";
        element->typeDesc = 0;
    };
    if (control->IsKindOf(kClusterClass)) {
        const auto* const cluster = static_cast<const StdCluster*>(control);
        const TDImpPtr fields = cluster->ValueType();
        // The value of a group of radio buttons is a number, but each button is a Boolean.
        const bool hasButtons = cluster->IsKindOf(kRadioButtonsClass);
        for (int32_t i = 0; i < cluster->ElementCount(); i++)
            check(cluster->ElementAt(i), hasButtons ? GetBooleanTDR() : GetEltTDR(fields, uint32_t(i)));
    } else if (control->IsKindOf(kTypeDefClass)) {
        // A type definition has the same value as the control inside it, so both must have the
        // same type.
        check(FindPart(control, kTypeDefControlPart), type);
    } else if (control->IsKindOf(kArrayClass)) {
        // If the type isn't an array, the wanted type is empty, and the contained control loses
        // its type.
        check(control->ContainedControl(), type.IsArray() ? GetEltTDRFromContainer(type) : TDImpPtr());
    }
}

MgErr LoadHeap(ObjectHeap* heap, uint32_t form, const void* bytes, size_t size, uint32_t savedVersion, RFReader* file) {
    OHExtension* extension = HeapExtension(heap);
    if (!extension) return kErrBadArg;
    LoadContext context(bytes, size);
    const std::unique_ptr<LoadFormat> reader(MakeHeapLoader(form, Binary3FlagsOf(savedVersion), context));
    if (!reader) return kErrBadArg;
    HeapLoad load(*reader, heap, savedVersion, file);
    BasicObject* root = extension;  // usually the extension is saved, and contains the root
    // If the outermost saved object is an extension, LoadObject reads into the heap's existing
    // one. Otherwise it replaces the pointer with a new object, which is hung into the extension
    // below.
    if (SaveLoadErr err = load.LoadRoot(&root)) {
        reader->ReportError(err);
        return SaveLoadErrToMgErr(err);
    }
    if (root != extension) extension->root = root;
    // Runs over the whole heap before the first EndLoadData, so that the classes' final steps
    // don't meet foreign elements in a cluster's list.
    BroadcastCall(heap, DropForeignElements);
    MgErr failed = kErrNone;
    BroadcastCall(heap, [&](BasicObject* object) {
        // After the first failure, the other objects are no longer asked. The passes below still
        // run, and the error is returned at the end.
        if (!failed) failed = object->EndLoadData(load);
    });
    BroadcastCall(heap, CheckTypesInside);
    constexpr uint32_t kCoordinatesCountFromParts = 0x08604009;
    // MakeCoordinatesAbsolute keeps its marks in the objects' scratch numbers, so these must be
    // reserved for the whole pass.
    const AutoReserveScratch scratch(heap, kLoadScratch);
    BroadcastCall(
        heap, [&](BasicObject* object) { MakeCoordinatesAbsolute(object, savedVersion < kCoordinatesCountFromParts); });
    return failed;
}

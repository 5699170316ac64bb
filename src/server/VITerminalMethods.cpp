// Tells programs that document VIs, or make calls of them, about a VI's terminals: a picture of the connector pane, and
// the facts about each terminal.
#include <functional>

#include "controls/Array.h"
#include "controls/ComboBox.h"
#include "controls/Ring.h"
#include "data/XMLDataWriter.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ObjectRefArrays.h"
#include "help/ConnectorPicture.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/ImageData.h"
#include "server/VIMethodsPriv.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

MgErr GivePicture(const QXDataPtr& to, int32_t image) {
    constexpr int32_t kDepth = 24;
    if (!to.data) return kErrNone;
    if (!IsImageDataType(to.type)) return kErrBadArg;
    ImageData made = {};
    const MgErr err = IImageToImageData(image, kDepth, &made);
    if (!err) std::swap(*static_cast<ImageData*>(to.data), made);
    IDisposeImageData(&made);  // frees the caller's former image
    return err;
}

namespace {

struct ImageHolder {
    ~ImageHolder() {
        if (image) IRelease(image);
    }
    int32_t& image;
};

// Functions that give an array of the caller's type with an element for each terminal. They do nothing for a parameter
// that is not wired.
using Terminals = std::vector<PictureTerminal>;
MgErr GiveEach(const QXDataPtr& wired, const Terminals& all,
               const std::function<MgErr(const QXDataPtr& to, const PictureTerminal& terminal)>& give) {
    QXDataPtr array = wired;
    if (!array.data) return kErrNone;
    if (!array.type.IsArray()) return kErrBadArg;
    MgErr err = array.SetArraySize(int32_t(all.size()));
    for (size_t i = 0; i < all.size() && !err; i++) err = give(array.Element(int32_t(i)), all[i]);
    return err;
}
MgErr GiveRect(const QXDataPtr& to, const Rect& r) {
    if (!to.type.IsCluster() || to.type.NumElts() != 4) return kErrBadArg;
    const int16_t sides[] = {r.left, r.top, r.right, r.bottom};
    for (int32_t i = 0; i < 4; i++) to.Element(i).SetInt32(sides[i]);
    return kErrNone;
}
MgErr GiveNumber(const QXDataPtr& to, int32_t number) {
    if (to.type.IsBoolean())
        *static_cast<uint8_t*>(to.data) = number != 0;
    else if (to.type.IsNumeric())
        QXDataPtr(to).SetInt32(number);
    else
        return kErrBadArg;
    return kErrNone;
}

// Gives the present value of a terminal's control. Empty when the VI has no program in memory, or the terminal no
// control.
MgErr GiveValue(VirtualInstrument& vi, const QXDataPtr& to, const PictureTerminal& terminal, uint32_t options) {
    if (!to.type.IsString()) return kErrBadArg;
    DataSpace* const space = vi.Execution().DataBlock();
    DSHeader* const program = space ? space->Header() : nullptr;
    for (int32_t i = 0; program && i < int32_t(program->nDCOs); i++) {
        const FPDCOInfo* const control = GetFPDCOInfo(program, i);
        if (!control || control->conNum != terminal.index) continue;
        MgErr err = kErrNone;
        const QXLocalValue value(DCOValueType(program, *control), &err);
        if (!value.type) return kErrGeneric;
        if (!err) err = ReadDCOTransferData(program, i, value.data, kReadAlways, nullptr, nullptr);
        return err ? err : FlattenToXML(static_cast<LStrHandle*>(to.data), value.type, value.data, options, false);
    }
    return QXDataPtr(to).SetString("");
}

// Gives the path of the type definition; empty for a type without one.
MgErr GiveDefinition(const QXDataPtr& to, const TDImpPtr& type, const VirtualInstrument& vi) {
    if (!to.type.IsPath()) return kErrBadArg;
    auto* const path = static_cast<Path*>(to.data);
    if (!type.HasTypedef()) return PathRef().CopyToPath(path);
    const TDTypedefImpPtr& definition = type.GetTypedef();
    for (TestSetIterator all(vi.Identity().GetContext()); const VirtualInstrument* const one = all.Next();)
        if (one->Identity().GetQualifiedName() == definition->Name())
            return PathRef(one->Identity().GetPath()).CopyToPath(path);
    return definition->GetPath() ? PathRef(definition->GetPath()).CopyToPath(path) : MgErr{kErrGeneric};
}

BasicObject* ControlOf(const VirtualInstrument& vi, const PictureTerminal& terminal) {
    const ObjList* const all = ControllersOf(vi.GetFPHeap());
    for (int32_t i = 0; all && i < all->count; i++) {
        const BasicObject* const one = all->At(i);
        if (ObjIsKindOf(one, kFPDCOClass) && static_cast<const FPDCO*>(one)->conNum == terminal.index)
            return static_cast<const FPDCO*>(one)->ddo;
    }
    return nullptr;
}
std::vector<std::string> ItemsOf(BasicObject* control) {
    std::vector<std::string> items;
    control = WithoutTypeDef(control);
    if (ObjIsKindOf(control, kComboBoxClass)) {
        for (const TextItem& item : static_cast<const StdComboBox*>(control)->GetComboItems())
            items.push_back(item.name);
        return items;
    }
    const MultiLabel* const texts =
        ObjIsKindOf(control, kRingClass) ? static_cast<const StdRing*>(control)->ItemText() : nullptr;
    if (!texts || !texts->buf) return items;
    const uint8_t* at = (*texts->buf)->str;
    for (int32_t i = 0; i < texts->TextCount(); i++, at += 1 + *at)
        items.emplace_back(reinterpret_cast<const char*>(at) + 1, *at);
    return items;
}

// A detail of a control or of an object in it: a ring, or an object with a type definition. It is given as a cluster of
// the definition's path, the names that lead to the object, and a ring's items with their values.
struct Detail {
    TDImpPtr type;
    std::vector<std::string> names;
    BasicObject* object;
};
void CollectDetails(BasicObject* object, std::vector<std::string> names, std::vector<Detail>* found) {
    if (ObjIsKindOf(object, kFPDCOClass)) object = static_cast<FPDCO*>(object)->ddo;
    if (!ObjIsKindOf(object, kDDOClass)) return;
    const TDImpPtr type = ObjGetTDR(object);
    names.push_back(DDOName(object));
    object = WithoutTypeDef(object);
    if (type.HasTypedef() || ObjIsKindOf(object, kRingClass)) found->push_back({type, names, object});
    if (ObjIsKindOf(object, kArrayClass)) CollectDetails(static_cast<IndexArray*>(object)->Element(), names, found);
    if (!ObjIsKindOf(object, kClusterClass)) return;
    const ObjList* const elements = static_cast<const StdCluster*>(object)->ddoList;
    for (int32_t i = 0; elements && i < elements->count; i++) CollectDetails(elements->At(i), names, found);
}
MgErr GiveDetail(const QXDataPtr& entry, const Detail& detail, const VirtualInstrument& vi) {
    MgErr err = kErrNone;
    bool hasNames = false;
    for (int32_t i = 0; i < int32_t(entry.type.NumElts()) && !err; i++) {
        QXDataPtr to = entry.Element(i);
        if (to.type.IsPath()) {
            if (GiveDefinition(to, detail.type, vi)) err = PathRef().CopyToPath(static_cast<Path*>(to.data));
        } else if (to.type.IsArray() && GetEltTDRFromContainer(to.type).IsString()) {
            err = GiveTexts(to, std::exchange(hasNames, true) ? ItemsOf(detail.object) : detail.names);
        } else if (to.type.IsArray() && GetEltTDRFromContainer(to.type).IsNumeric()) {
            const StdRing* const ring =
                ObjIsKindOf(detail.object, kRingClass) ? static_cast<const StdRing*>(detail.object) : nullptr;
            const int32_t count = ring ? ring->RingItemCount() : 0;
            err = to.SetArraySize(count);
            for (int32_t item = 0; item < count && !err; item++) {
                const void* const own = ring->RingItemValue(item);
                if (own)
                    err = to.Element(item).CopyFrom({ObjGetTDR(ring), const_cast<void*>(own)});
                else
                    to.Element(item).SetInt32(item);
            }
        }
    }
    return err;
}
MgErr GiveDetails(const QXDataPtr& wired, const PictureTerminal& terminal, const VirtualInstrument& vi) {
    // The list for each terminal may be wrapped into a cluster.
    QXDataPtr list = wired.type.IsCluster() && wired.type.NumElts() == 1 ? wired.Element(0) : wired;
    if (!list.type.IsArray() || !GetEltTDRFromContainer(list.type).IsCluster()) return kErrBadArg;
    std::vector<Detail> found;
    if (BasicObject* const control = ControlOf(vi, terminal)) CollectDetails(control, {}, &found);
    MgErr err = list.SetArraySize(int32_t(found.size()));
    for (size_t i = 0; i < found.size() && !err; i++) err = GiveDetail(list.Element(int32_t(i)), found[i], vi);
    return err;
}

}  // namespace

MgErr GetConnectorPicture(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    if (!given.Has(0)) return kErrNone;
    ConnectorPicture picture;
    const ImageHolder holder{picture.image};
    if (const MgErr err = CreateVIContextHelpImage(*ref.VI(), {}, &picture)) return err;
    return GivePicture(given.Value(0), picture.image);
}

MgErr DescribeTerminals(VIRef& ref, MethodRequest& request) {
    constexpr uint32_t kWithDetails = 1188;
    const MethodParameters given(request);
    VirtualInstrument& vi = *ref.TargetVI();
    ConnectorPicture picture;
    const ImageHolder holder{picture.image};
    if (given.Has(1) || given.Has(3) || given.Has(4)) {
        if (const MgErr err = CreateVIContextHelpImage(vi, {}, &picture)) return err;
    } else {
        picture.terminals = GetVICnxRecords(vi, false);
    }
    const Terminals& all = picture.terminals;
    given.Give(2, int32_t(all.size()));
    const auto each = [&](int32_t index, const auto& give) { return GiveEach(given.Value(index), all, give); };
    using One = const PictureTerminal&;
    using To = const QXDataPtr&;
    MgErr err = each(3, [&](To to, One one) {
        Rect cell = one.cell;
        DOffsetRect(&cell, picture.icon.h, picture.icon.v);
        return GiveRect(to, cell);
    });
    if (!err) err = each(4, [](To to, One one) { return GiveRect(to, one.label); });
    if (!err) err = each(5, [](To to, One one) { return QXDataPtr(to).SetString(one.name); });
    if (!err) err = each(6, [](To to, One one) { return GiveNumber(to, int32_t(one.importance)); });
    if (!err) err = each(7, [](To to, One one) { return GiveNumber(to, one.isOutput); });
    if (!err) err = each(8, [&](To to, One one) { return GiveValue(vi, to, one, 0); });
    if (!err) err = each(9, [](To to, One one) { return GiveNumber(to, one.index); });
    if (!err && request.id == kWithDetails) {
        err = each(10, [&](To to, One one) { return GiveDetails(to, one, vi); });
    } else if (!err) {
        err = each(10, [&](To to, One one) { return GiveDefinition(to, one.type, vi); });
        if (!err)
            err = each(11, [&](To to, One one) {
                const QXDataPtr texts = to.type.IsCluster() && to.type.NumElts() == 1 ? to.Element(0) : to;
                return GiveTexts(texts, ItemsOf(ControlOf(vi, one)));
            });
    }
    return err || !picture.image ? err : GivePicture(given.Value(1), picture.image);
}

MgErr GetTerminalValues(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    VirtualInstrument& vi = *ref.TargetVI();
    const Terminals all = GetVICnxRecords(vi, false);
    given.Give(1, int32_t(all.size()));
    const MgErr err = GiveEach(given.Value(2), all, [&](const QXDataPtr& to, const PictureTerminal& one) {
        return GiveValue(vi, to, one, XMLDataWriter::kWithAttributes);
    });
    return err ? err : GiveEach(given.Value(3), all, [](const QXDataPtr& to, const PictureTerminal& one) {
        return GiveNumber(to, one.index);
    });
}

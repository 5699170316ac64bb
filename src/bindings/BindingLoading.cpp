// The bindings in a VI's file stand in two blocks, one for each kind. A block is the flattened value of an entry of the
// type table: an array of clusters, with the elements of SavedBinding in that order. The address
// of the connection follows them, which is saved as 0.
#include "bindings/DataBinding.h"
#include "data/DataManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "saveload/Above.h"
#include "typedesc/TDTable.h"
#include "vi/VI.h"

static constexpr struct {
    uint32_t block;
    BindingKind kind;
    int32_t type;  // in the type table
} kBlocks[] = {{FourCC("FPKB"), BindingKind::kKelvast, 439}, {FourCC("FPVB"), BindingKind::kVBX, 442}};

static SavedBinding ReadBinding(const QXDataPtr& from, BindingKind kind) {
    SavedBinding binding;
    int32_t next = 0;
    from.Element(next++).GetString(&binding.url);
    if (kind == BindingKind::kVBX) from.Element(next++).GetString(&binding.variable);
    binding.mode = static_cast<uint32_t>(from.Element(next++).GetInt32());
    binding.control = from.Element(next++).GetInt32();
    binding.uid = static_cast<uint32_t>(from.Element(next++).GetInt32());
    return binding;
}

MgErr LoadBindings(VirtualInstrument& vi, RFReader& file, int32_t id) {
    for (const auto& [block, kind, type] : kBlocks) {
        const uint8_t* bytes;
        uint32_t size;
        if (file.GetPtr(block, id, &bytes, &size)) continue;
        MgErr err = kErrNone;
        QXLocalValue list(LazyInitTDRTableEntry(type), &err);
        if (!err)
            UnflattenDataFromBuffer(bytes, size, list.type, list.data, {.version = vi.Settings().savedVersion}, &err);
        if (err) return err;
        auto bindings = std::make_unique<BindingList>();
        for (int32_t i = 0; i < list.ArrayElementCount(); i++)
            bindings->all.push_back(NewDataBinding(kind, vi, ReadBinding(list.Element(i), kind)));
        SetBindings(vi, kind, std::move(bindings));
    }
    return kErrNone;
}

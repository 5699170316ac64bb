// Properties of controls, and lists of references to them.
#include <memory>
#include <unordered_map>
#include <vector>

#include "Bench.h"
#include "heapobjs/DDO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PropCall.h"
#include "server/ObjectRefs.h"
#include "tdcore/SharedTDs.h"
#include "vi/VI.h"
#include "vi/VIFactory.h"

namespace {

constexpr int kReads = 1000000, kObjects = 10000;
constexpr uint32_t kVisible = 0x6332000;

struct OneControl {
    OneControl() { control = static_cast<DDO*>(NewObject(heap, 0, kDDOClass)); }
    ~OneControl() { DisposeHeapWithData(heap); }
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    DDO* control;
};
struct Handler {
    virtual ~Handler() = default;
    virtual bool Read(const DDO& control) const { return !control.IsHidden(); }
};
struct OtherHandler final : Handler {  // so that the compiler can't know which one it is
    bool Read(const DDO& control) const override { return control.IsHidden(); }
};

struct ManyControls {
    ManyControls() : vi(CreateVI(kStandardVI, {}, nullptr)) {
        heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        vi->SetFPHeap(heap);
        for (int i = 0; i < kObjects; i++) all.push_back(NewObject(heap, 0, kDDOClass));
    }
    const std::unique_ptr<VirtualInstrument> vi;
    ObjectHeap* heap;
    std::vector<BasicObject*> all;
};
struct Record {
    const void* vi;
    uint32_t uid, refnum, flags, access;
    int32_t classId, index, kind;
};

}  // namespace

BENCH(Properties, "a million times whether a control shows") {
    const auto one = std::make_shared<OneControl>();
    bench.Ours([=] {
        uint8_t shows = 0;
        PropEntry entry;
        entry.id = kVisible;
        entry.type = GetBooleanTDR();
        entry.data = &shows;
        for (int i = 0; i < kReads; i++) {
            PropCall call;
            call.prop = &entry;
            one->control->Property(call);
            Keep(shows);
        }
    });
    const auto handlers = std::make_shared<std::unordered_map<uint32_t, std::unique_ptr<Handler>>>();
    for (uint32_t id = 0; id < 68; id++)
        handlers->emplace(kVisible + id, id % 2 ? std::make_unique<OtherHandler>() : std::make_unique<Handler>());
    bench.Against("a hash look-up and a virtual call", [=] {
        uint32_t id = kVisible;
        for (int i = 0; i < kReads; i++) {
            asm volatile("" : "+r"(id));  // looked up each time
            const Handler* handler = handlers->find(id)->second.get();
            asm volatile("" : "+r"(handler));
            Keep(handler->Read(*one->control));
        }
    });
}

BENCH(ObjectReferences, "references to ten thousand objects") {
    const auto many = std::make_shared<ManyControls>();
    bench.Ours([=] {
        for (BasicObject* const object : many->all) {
            uint32_t refnum;
            GetObjRefnum(object, 0, -1, 0, nullptr, &refnum);
            Keep(refnum);
        }
    });
    bench.Against("a vector of as many records", [=] {
        std::vector<Record> records;
        for (const BasicObject* const object : many->all)
            records.push_back({many->vi.get(), object->uid, 1, 2, 3, 4, 5, 6});
        Keep(records.data());
    });
}

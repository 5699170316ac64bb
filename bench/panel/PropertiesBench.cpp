// Properties of controls, and lists of references to them.
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "Bench.h"
#include "heapobjs/Above.h"
#include "heapobjs/DDO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PropCall.h"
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
struct OtherHandler final : Handler {  // makes the call a real virtual one, which the compiler can't predict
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
    // Ours first compares the ID with those of values, and converts the result to the type that the program expects: 10
    // ns.
    const auto handlers = std::make_shared<std::unordered_map<uint32_t, std::unique_ptr<Handler>>>();
    for (uint32_t id = 0; id < 68; id++)
        handlers->emplace(kVisible + id, id % 2 ? std::make_unique<OtherHandler>() : std::make_unique<Handler>());
    bench.Against("a hash look-up and a virtual call", [=] {
        uint32_t id = kVisible;
        for (int i = 0; i < kReads; i++) {
            asm volatile("" : "+r"(id));  // forces a look-up each time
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
    // Ours searches the references of a VI in the order of their objects, each of which may have several. All
    // references exist already after the first time.
    const auto refnums = std::make_shared<std::unordered_map<uint32_t, uint32_t>>();
    for (const BasicObject* const object : many->all) refnums->emplace(object->uid, object->uid * 7);
    bench.Against("a hash map under a mutex", [=] {
        static std::mutex mutex;
        for (const BasicObject* const object : many->all) {
            const std::lock_guard lock(mutex);
            Keep(refnums->find(object->uid)->second);
        }
    });
}

/*
 * Times two jobs of the linker with 10000 entries each: reading saved references back into a VI,
 * and adding object numbers to one reference to a type definition. Both make their VIs with
 * ManyVIs before the timing, and each run disposes the references it made, so that the next one
 * starts without them.
 */
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "Bench.h"
#include "linker/HeapLinkRefs.h"
#include "linker/ManyVIs.h"
#include "linker/SavedLinks.h"

constexpr int32_t kRefs = 10000;

BENCH(LinkInformation, "10000 references of one VI out of its file, against as many names into a map") {
    const auto many = std::make_shared<ManyVIs>();
    VirtualInstrument* const caller = many->Add("caller.vi");
    const auto nameOf = [](int32_t i) { return "callee " + std::to_string(i) + ".vi"; };
    SavedLinks links(kRefs);
    for (int32_t i = 0; i < kRefs; i++) links.Add("VIVI", nameOf(i).c_str(), 0, TDImpPtr()).writer.WriteUInt8(0);
    // The shared pointer lets the lambda, which captures by copy, hold the one handle.
    const std::shared_ptr<AutoDSHandle<>> bytes = std::make_shared<AutoDSHandle<>>(links.Release());
    bench.Ours([=] {
        MemInputBuf in(**bytes, DSGetHandleSize(bytes->Get()));
        QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
        // Disposing the references from the back until none is held leaves the VI empty for the
        // next run; the loop relies on Dispose taking each one out of the list.
        Keep(UnflattenLinkRefs(*caller->linkObj, reader, {}, nullptr));
        while (!caller->linkObj->GetHeldLinkRefs().empty()) caller->linkObj->GetHeldLinkRefs().back()->Dispose();
        // caller is a bare pointer, so many must be named here for [=] to capture it and keep the
        // context open.
        Keep(many);
    });
    // Ours is slower: it looks up each name in the table of all identities, under its lock, and makes a reference that
    // has to be removed from its lists again.
    bench.Against("a map", [=] {
        std::unordered_map<std::string, int32_t> names;
        for (int32_t i = 0; i < kRefs; i++) names.emplace(nameOf(i), i);
        Keep(names);
    });
}

BENCH(JoinTypeDefinition, "10000 objects of a panel join the reference to their type definition, against a set") {
    const auto many = std::make_shared<ManyVIs>();
    VirtualInstrument* const vi = many->Add("panel.vi");
    MgErr err;
    HeapLinkObj* const panel = CreateHeapLinkObj(&err, *vi, kPanelLink, vi->Identity(), nullptr);
    bench.Ours([=] {
        auto* const ref = new TypeDefToCCLinkRef(many->Named("type.ctl"), *panel, {});
        for (int32_t i = 1; i <= kRefs; i++) ref->AddObject(i);
        ref->Dispose();
    });
    bench.Against("a set", [] {
        std::unordered_set<int32_t> objects;
        for (int32_t i = 1; i <= kRefs; i++) objects.insert(i);
        Keep(objects);
    });
}

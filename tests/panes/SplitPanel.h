// Panes with scroll bars, and panels of several.
#pragma once
#include <memory>

#include "actions/PanelClick.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/RectText.h"
#include "panes/Pane.h"
#include "panes/Splitter.h"
#include "vi/VIFactory.h"

inline std::unique_ptr<VirtualInstrument> MakeVI() {
    return std::unique_ptr<VirtualInstrument>(CreateVI(kStandardVI, {}, nullptr));
}
#define EXPECT_RECT(expected, actual) EXPECT_EQ(::Text(expected), ::Text(actual))

// With both scroll bars, 16 pixels wide.
inline Pane* Furnish(Pane* pane) {
    const Rect all = pane->bounds;
    const auto right = int16_t(all.right - 16), bottom = int16_t(all.bottom - 16);
    AddPart<Cosmetic>(pane, kCosmeticClass, kContentPart, {all.top, all.left, bottom, right});
    AddPart<Cosmetic>(pane, kCosmeticClass, kVerticalBarPart, {all.top, right, bottom, all.right});
    AddPart<Cosmetic>(pane, kCosmeticClass, kHorizontalBarPart, {bottom, all.left, all.bottom, right});
    AddPart<Cosmetic>(pane, kCosmeticClass, kInnerFramePart, {bottom, right, all.bottom, all.right});
    pane->paneFlags =
        Pane::kDocBoundsAreOld | Pane::kKeepsTop | Pane::kKeepsLeft | Pane::kHasVerticalBar | Pane::kHasHorizontalBar;
    pane->minPaneSize = {1, 1};
    return pane;
}

//     +-----+-----+
//     |     |  b  |
//     |  a  +-----+
//     |     |  c  |
//     +-----+-----+
struct SplitPanel {
    std::unique_ptr<VirtualInstrument> vi = MakeVI();
    SuperCluster* const panel = MakeFullPanel(*vi, {0, 0, 100, 204});
    Splitter *const upright = Make(panel, true, {0, 100, 100, 104}), *const level =
                                                                         Make(upright, false, {48, 104, 52, 204});
    Pane *const a = MakePane(upright, {0, 0, 100, 100}), *const b = MakePane(level, {0, 104, 48, 204}),
                *const c = MakePane(level, {52, 104, 100, 204});

    SplitPanel() {
        panel->paneHierarchy = upright;
        upright->topOrLeft = a;
        upright->botOrRight = level;
        upright->bounds = {0, 0, 100, 204};
        level->topOrLeft = b;
        level->botOrRight = c;
        level->bounds = {0, 104, 100, 204};
    }
    static Splitter* Make(BasicObject* owner, bool isVertical, Rect bar) {
        auto* const splitter = static_cast<Splitter*>(NewObject(owner->heap, 0, kSplitterClass));
        splitter->owner = owner;
        splitter->splitterFlags = isVertical;
        splitter->ratio = 0.5f;
        AddPart<Cosmetic>(splitter, kCosmeticClass, 102, bar);
        return splitter;
    }
    static Pane* MakePane(BasicObject* owner, Rect bounds) {
        auto* const pane = static_cast<Pane*>(NewObject(owner->heap, 0, kPaneClass));
        pane->owner = owner;
        pane->bounds = bounds;
        pane->minPaneSize = {10, 20};
        pane->zPlaneList = NewObjList(owner->heap, 0);
        return pane;
    }
};

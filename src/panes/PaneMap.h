// Where the objects of a pane lie. A new value on a panel has only the objects near it drawn, and the others need not
// be asked: of a large panel that would take much longer than the drawing.
//
// The places are taken anew after any object has moved, come or gone: whoever changes the place of one by other means
// than OffsetBy and Size has it drawn again by oUpdate, which counts too. For the UI thread.
#pragma once
#include <vector>

#include "heapobjs/ObjList.h"

extern uint32_t gPlacesStamp;  // changes whenever an object of any panel may have moved
inline void PlacesHaveChanged() {
    gPlacesStamp++;
}

class Pane;

class PaneMap {
public:
    static const PaneMap& Of(const Pane* pane);  // of the objects as they lie now; valid until the next call
    static void Forget(const Pane* pane);
    // Finds the indexes of all objects that may touch the rectangle, and perhaps of others, from the last one to the
    // first.
    void Find(const Rect& r, std::vector<int32_t>* found) const;

private:
    static constexpr int32_t kBlock = 32;  // objects; neighbours in the list mostly are neighbours on the panel
    void Follow(const ObjList* objects);
    const ObjList* m_list = nullptr;
    uint32_t m_stamp = 0;
    std::vector<Rect> m_places, m_blocks;
};

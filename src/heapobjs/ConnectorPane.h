// The terminals that a VI offers to its callers: their places in its icon, and their controls. The connector pane is an
// object of the VI's panel that never shows. The patterns for the places are resources 'CPAN' of the application.
#pragma once
#include <vector>

#include "heapobjs/BasicObject.h"

class PaneCode;

struct ConnectorTerminal {
    uint32_t control;  // the UID of the data controller; 0: not connected
    uint32_t flags;    // the flags in the VI's type
    uint16_t pattern;
    Rect cell;  // its place in the box
};

struct ConnectorPattern {
    static constexpr int32_t kMostTerminals = 255;
    int32_t number = 0;
    Rect box = {0, 0, 32, 32};
    uint8_t symmetry = 0;
    uint8_t permutation = 0;  // quarter turns; from 4 on, also mirrored
    uint8_t inputs = 0;
    std::vector<ConnectorTerminal> terminals;

    void Turn(uint8_t to);  // changes the pattern to another permutation
};
MgErr LoadConnectorPattern(int32_t number, ConnectorPattern* pattern);  // kErrNoMemory: no such pattern
MgErr BuildConnectorPattern(PaneCode code, ConnectorPattern* pattern);  // the pattern, turned as the code says
// The pattern of a VI: that of its panel, or else of its type. Without either, inputs lie on the left and outputs on
// the right.
ConnectorPattern ConnectorPatternOf(const VirtualInstrument& vi);

class ConnectorPane final : public BasicObject {
public:
    int32_t conId;  // the pattern's number
    Rect sizeRect;
    uint8_t symmetry, permutation, nInputs, nConnections;
    ConnectorTerminal* cons;  // an array of nConnections, in a pointer block

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr BeginLoadData(HeapLoad&) override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad&) override;
    MgErr CopyToHeap(ObjectHeap*, Point, uint32_t) override { return kErrNone; }
    MgErr CompleteCopy(BasicObject*, int32_t) override;
    MgErr Dispose(int32_t) override;
    void GetRect(Rect* out, int32_t) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Traverse(ObjTraversal& walk) override;

    ConnectorTerminal* Terminal(int32_t index);  // null, and a report, when there is none
    void ToggleTerminalShown(int32_t index);     // shows or hides the terminal's control

private:
    friend class ConnectionsLoader;
    bool SetCount(int32_t count);
};
ConnectorPane* FindConnectorPane(const ObjectHeap* panel);  // null when the panel has none

// Which terminals a VI offers to its callers, where they lie in its icon, and which control each of them belongs to:
// one object of its panel, which never shows. The patterns by which they can lie are resources 'CPAN' of the
// application.
#pragma once
#include <vector>

#include "heapobjs/BasicObject.h"

class PaneCode;

struct ConnectorTerminal {
    uint32_t control;  // UID of its data controller; 0: it is not connected
    uint32_t flags;    // as the VI's type has them
    uint16_t pattern;
    Rect cell;  // in the box
};

struct ConnectorPattern {
    static constexpr int32_t kMostTerminals = 255;
    int32_t number = 0;
    Rect box = {0, 0, 32, 32};
    uint8_t symmetry = 0;
    uint8_t permutation = 0;  // quarter turns; from 4 on it is mirrored after them
    uint8_t inputs = 0;
    std::vector<ConnectorTerminal> terminals;

    void Turn(uint8_t to);  // another permutation
};
MgErr LoadConnectorPattern(int32_t number, ConnectorPattern* pattern);  // 2: there is none
MgErr BuildConnectorPattern(PaneCode code, ConnectorPattern* pattern);  // turned as the code says
// As the panel of a VI has it, or as its type says. Without either the inputs lie on the left, the outputs on the
// right.
ConnectorPattern ConnectorPatternOf(const VirtualInstrument& vi);

class ConnectorPane final : public BasicObject {
public:
    int32_t conId;  // the pattern's number
    Rect sizeRect;
    uint8_t symmetry, permutation, nInputs, nConnections;
    ConnectorTerminal* cons;  // nConnections of them, in a pointer block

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

    ConnectorTerminal* Terminal(int32_t index);  // null, and a report, for none
    void ToggleTerminalShown(int32_t index);     // its control is shown, or hidden

private:
    friend class ConnectionsLoader;
    bool SetCount(int32_t count);
};
ConnectorPane* FindConnectorPane(const ObjectHeap* panel);  // null when it has none

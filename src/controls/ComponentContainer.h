// A place for a component of another maker, drawn in a window of its own. No such components live on this system: the
// control keeps what was saved of one, and is an empty frame.
#pragma once
#include <iosfwd>  // names std::string

#include "heapobjs/DDO.h"

struct ComponentToken;

class StdContainer final : public DDO {
public:
    ComponentToken* embedToken;  // which component it is; owned; null for none
    LStrHandle streamData;       // the component's saved state; owned

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    BasicObject* Init(Point, int16_t) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    uint32_t Adopt(BasicObject*, int32_t, int32_t, BasicObject**) override;
};

// Stands for an object that can't draw itself.
void DrawPlaceholder(Rect place, const std::string& text, uint32_t ground);

struct ComponentToken {
    uint32_t type, flags;
    uint32_t state[2];  // the component's, while it lives
};

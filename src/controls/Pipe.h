// A pipe of several segments, joined by elbows and closed by a flange at each end. Its value tells whether something
// flows: all pieces have a look for true, and one for false. The list of parts has them in their order:
//
//     flange | segment | elbow | segment | ... | flange
//
// Pieces of each kind are numbered along the pipe. In edited panels the user moves segments across their direction and
// flanges along it, and the pieces beside them follow.
#pragma once
#include <initializer_list>

#include "heapobjs/DDO.h"
#include "heapobjs/MultiCosmetic.h"

constexpr int32_t kPipeClass = 317;
enum PipePiece : int32_t { kPipeFlangePart = 112, kPipeElbowPart, kPipeSegmentPart };  // pieces by their partID
inline bool IsPipePiece(int32_t partID) {
    return partID >= kPipeFlangePart && partID <= kPipeSegmentPart;
}
struct MoveSelectionMessage;

class MultiSegmentPipe final : public DDO {
public:
    // How far the flanges reach beyond the pipe, and how thick they are. multiSegPipeWidth is half of the pipe's width.
    uint32_t multiSegPipeFlange1Size, multiSegPipeFlange2Size, multiSegPipeFlange1Depth, multiSegPipeFlange2Depth;
    uint32_t multiSegPipeWidth;

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t ColorsProperty(PropCall& call);
    uint32_t SizesProperty(int32_t which, PropCall& call);

    // Call it after a piece has been moved by so much. The pipe follows, as far as the piece may go there.
    void MovePipePiece(int32_t partID, int32_t partOrder, Point by, bool rebuildsElbows);
    MgErr AddPipeJog(BigMultiCosmetic* segment);      // puts a jog into its middle
    MgErr ExtendPipeEnd(int32_t end, Point towards);  // adds a segment around a corner

private:
    template <class Function>
    void ForEachPiece(const Function& function) const {
        ForEachPart([&](BasicObject* part) {
            if (!part->IsKindOf(kBigMultiCosmeticClass)) return;
            auto* const piece = static_cast<BigMultiCosmetic*>(part);
            if (IsPipePiece(piece->partID)) function(piece);
        });
    }
    BigMultiCosmetic* PieceOf(int32_t partID, int32_t partOrder) const;  // null when there is none
    BigMultiCosmetic* EndSegment(int32_t end) const;                     // end 0: the first one
    uint32_t& FlangeSize(int32_t end) { return end ? multiSegPipeFlange2Size : multiSegPipeFlange1Size; }
    uint32_t& FlangeDepth(int32_t end) { return end ? multiSegPipeFlange2Depth : multiSegPipeFlange1Depth; }
    uint32_t Toggle();
    void ShowState(bool flows);

    // In PipeShape.cpp.
    struct NewPiece {
        int16_t templateId;
        Rect place;
    };
    bool AddPieces(int32_t index, std::initializer_list<NewPiece> pieces);  // adds all pieces, or none
    BigMultiCosmetic* NewPipePiece(int16_t templateId, int32_t index);      // in the colours of the others
    void RemovePiece(BigMultiCosmetic* piece);
    void RenumberPipePieces();
    void MoveSegment(BigMultiCosmetic* segment, Point by);
    void MoveFlange(BigMultiCosmetic* flange, Point by);
    void FlipPipeSegment(BigMultiCosmetic* segment, int32_t by);
    void RebuildPipeElbow(int32_t order);
    uint32_t MovePieces(MoveSelectionMessage& message);
    uint32_t Reshape(DoitStep at, uint32_t action, ActionRecord& record);
    uint32_t UseSizeOf(const Part& piece);
    void LimitPiece(const Part& piece, GrowRecord& grow) const;
    MgErr SetFlangeSize(int32_t end, int32_t size);
    MgErr SetFlangeDepth(int32_t end, int32_t depth);
    MgErr SetPipeWidth(int32_t width, int32_t broadSegment = -1);  // broadSegment: the order of one that has that width
};

// Recorded pictures: a stream of drawing operations, each with an opcode and the size of its data.
//
//     i32 bytes that follow, in the machine's order | records: u16 opcode | i32 size | data, all big-endian
#pragma once
#include <memory>

#include "QXManager/Rectangles.h"
#include "mgcore/BinData.h"

enum PictureOpcode : uint16_t {  // these numbers are stored in files
    kOpSelectNormPen = 1,
    kOpSelectPen = 2,
    kOpSetPenState = 3,
    kOpSetPixel = 4,
    kOpMove = 5,
    kOpMoveTo = 6,
    kOpLine = 7,
    kOpLineTo = 8,
    kOpFrameRect = 9,
    kOpPaintRect = 10,
    kOpFrameOval = 11,
    kOpPaintOval = 12,
    kOpFrameArc = 13,
    kOpPaintArc = 14,
    kOpGrayOutRect = 15,
    kOpPolyLine = 16,
    kOpPaintPoly = 17,
    kOpTextBox = 18,
    kOpTextRecord = 19,
    kOpDrawImage = 20,
    kOpLimitClip = 21,
    kOpSetClip = 22,
    kOpFrameRoundRect = 24,
    kOpPaintRoundRect = 25,
    kOpFrameRgn = 26,
    kOpPaintRgn = 27,
    kOpCopyBits = 29,
    kOpNewPen = 30,
    kOpNewFont = 31,
    kOpNewText = 32,
    kOpNewImage = 33,
    kOpMHLineTo = 34,
    kOpPolyPattern = 35,
    kOpPaintIconMask = 36,
    kOpSetResolution = 37,
    kOpRestoreResolution = 38,
    kOpDrawMasked = 39,
    kOpCopyMaskedBits = 40,
    kOpSetPictPenState = 41,
    kOpSetOrigin = 42,
    kOpFadeRect = 43,
    kOpFadeImage = 44,
    kOpRenderScene = 46,
    kOpForceBW = 47,
    kOpCopyAlphaBits = 48,
    kOpPolyLine32 = 49,
    kOpPaintPoly32 = 50,
};

enum FontCode : int32_t {  // stored instead of the number of a definition
    kLastFontCode = -1,
    kApplicationFontCode = -2,
    kSystemFontCode = -3,
    kDialogFontCode = -4,
};

// Appends a drawing operation, with the arguments of its call, to the picture that is the current port.
void IRecord(int32_t opcode, ...);

// Walks over the records of a stream, which may hold anything. It stops at a record that is longer than the rest of the
// stream.
class PictureReader {
public:
    explicit PictureReader(UHandle stream);
    bool Next();
    uint16_t Opcode() const { return m_opcode; }
    size_t Size() const { return m_size; }       // bytes of data in the record
    BinDataReader& Data() { return *m_fields; }  // reads this record alone
    size_t DataLeft() const { return m_record->BytesLeft(); }
    size_t Offset() const { return m_offset; }  // place of the record in the handle

    Point ReadPoint();
    Point32 ReadPoint32();
    Rect ReadRect();
    uint32_t ReadColorEntry();  // reads a colour of a bitmap: its index, red, green and blue

private:
    MemInputBuf m_stream;
    BinDataReader m_in;
    std::unique_ptr<MemInputBuf> m_record;
    std::unique_ptr<BinDataReader> m_fields;
    uint16_t m_opcode = 0;
    size_t m_size = 0, m_offset = 0;
};

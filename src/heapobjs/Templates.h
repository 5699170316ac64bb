// Templates for new objects, which are resources of the engine. All begin with the same fields:
//
//     0 u32 flags | 4 u16 partID | 6 u16 masterPart | 8 u16 howGrow | 10 u16 parts, for groupers
#pragma once
#include "heapobjs/Part.h"
#include "mgcore/BinData.h"

class ObjTemplate {
public:
    ObjTemplate(uint32_t type, int16_t id) : m_buffer(Find(type, id)), m_in(&m_buffer, GetSwappingEndianizer()) {}
    explicit operator bool() const { return m_buffer.Size(); }  // false when there is no such template
    uint16_t Begin(Part& part);                                 // reads the common fields; answers the word behind them
    Rect ReadRect();
    uint32_t ReadColor();  // also handles the panel's symbolic colours
    BinDataReader& Data() { return m_in; }

private:
    static MemInputBuf Find(uint32_t type, int16_t id);  // borrowed from the file
    MemInputBuf m_buffer;
    BinDataReader m_in;
};

// Makes the parts that the template lists next, each from its own class and template, at the place. False when one of
// them can't be made.
bool MakeParts(Grouper& group, int32_t count, ObjTemplate& from, Point place);

// Marks a symbolic colour of the panel. The other bits are its index.
constexpr uint32_t kSymbolicColor = 0x2000000;
uint32_t RealColor(uint32_t color);

// Finds the image for a cosmetic's or a label's template. kind: 0 a built-in one, 2 a resource of the engine.
int32_t ImageOfTemplate(uint32_t kind, int32_t id);

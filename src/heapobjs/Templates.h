// New objects are made after templates, resources of the engine. All begin in the same way:
//
//     0 u32 flags | 4 u16 partID | 6 u16 masterPart | 8 u16 howGrow | 10 u16 parts, of a grouper
#pragma once
#include "heapobjs/Part.h"
#include "mgcore/BinData.h"

class ObjTemplate {
public:
    ObjTemplate(uint32_t type, int16_t id) : m_buffer(Find(type, id)), m_in(&m_buffer, GetSwappingEndianizer()) {}
    explicit operator bool() const { return m_buffer.Size(); }  // false when there is no such one
    uint16_t Begin(Part& part);                                 // the common fields; returns the word behind them
    Rect ReadRect();
    uint32_t ReadColor();  // also one of the panel's own
    BinDataReader& Data() { return m_in; }

private:
    static MemInputBuf Find(uint32_t type, int16_t id);  // it stays in its file
    MemInputBuf m_buffer;
    BinDataReader m_in;
};

// The parts that the template names next, each with a class and a template of its own, begin at the place. False: one
// of them can't be made.
bool MakeParts(Grouper& group, int32_t count, ObjTemplate& from, Point place);

// A colour with this bit is one of the panel's: the other bits say which.
constexpr uint32_t kSymbolicColor = 0x2000000;
uint32_t RealColor(uint32_t color);

// What cosmetics' and labels' templates say of an image: 0 a built-in one, 2 a resource of the engine.
int32_t ImageOfTemplate(uint32_t kind, int32_t id);

// Connector panes: how each terminal of a VI is used. Functions with a reference answer 0 for other types than
// functions, unless a line says otherwise. Setters refuse interned types.
#pragma once
#include "tdcore/TDFunctionImp.h"

// The code of a connector pane's pattern.
class PaneCode {
public:
    constexpr explicit PaneCode(uint16_t raw = 0xFFFF) : m_code(raw) {}
    static constexpr PaneCode Make(int32_t patternNumber, int8_t modifier) {
        return PaneCode(static_cast<uint16_t>((patternNumber * 8 - 38400) | modifier));
    }
    static constexpr PaneCode None() { return PaneCode(); }
    constexpr int32_t PatternNumber() const { return (static_cast<int16_t>(m_code) >> 3) + 4800; }
    constexpr int32_t Modifier() const { return m_code & 7; }
    constexpr uint16_t Raw() const { return m_code; }
    constexpr int32_t Compare(PaneCode other) const {
        return static_cast<int16_t>(m_code) - static_cast<int16_t>(other.m_code);
    }
    constexpr bool operator==(PaneCode other) const { return m_code == other.m_code; }

private:
    uint16_t m_code;
};

// How a terminal is used.
enum TDPtabFlags : uint32_t {
    kPtabOutput = 1 << 8,
    kPtabOverwritten = 1 << 9,  // an input to which the callee writes
    kPtabInPlace = 1 << 10,     // an output in the memory of another terminal
    kPtabRecommended = 1 << 11,
    kPtabRequired = 1 << 12,
    kPtabDynamic = 1 << 15,  // the class of its value chooses the method that runs
    kPtabResized = 1 << 16,
    kPtabSlice = 1 << 17,
};
enum TDFunctionFlags : uint16_t {
    kFunctionFlagBit8 = 0x100,
    kFunctionFlagBit9 = 0x200,
    kFunctionFlagBit10 = 0x400,
    kFunctionHasTimestamp = 0x800,
    kFunctionFlagBit12 = 0x1000,
    kFunctionIsRecursive = 0x8000,
};

void RegisterFunctionFactory();  // called when the type manager starts
TDImpPtr MakeEmptyFunctionTD();  // writable
const TDImpPtr& GetEmptyFunctionTDR();

uint32_t FunctionPtabMask(uint32_t version);
// Removes flags that data of this version can't contain.
uint32_t MaskFunctionPtabEntry(uint32_t entry, uint32_t version);
constexpr uint32_t FunctionPtabCompareMask(uint32_t value, bool lenient) {
    return value & (lenient ? 0x9100 : 0x9900);
}

uint32_t FunctionPtabCount(const TDImpPtr& function);
// 0 for an index past the end.
uint32_t FunctionPtabEntry(const TDImpPtr& function, uint32_t index);
// Answers the number of entries.
uint32_t FunctionPtabEntries(const TDImpPtr& function, uint32_t* entries, uint32_t count);
MgErr AppendFunctionPtabEntry(const TDImpPtr& function, uint32_t entry);
MgErr SetFunctionPtabEntry(const TDImpPtr& function, uint32_t entry, uint32_t index);
inline bool FunctionEltHas(const TDImpPtr& function, uint32_t index, TDPtabFlags flag) {
    return (FunctionPtabEntry(function, index) & flag) != 0;
}
inline bool FunctionEltIsInput(const TDImpPtr& function, uint32_t index) {
    return function.IsFunction() && !FunctionEltHas(function, index, kPtabOutput);
}
uint32_t FunctionEltInPlaceIndex(const TDImpPtr& function, uint32_t index);
bool FunctionEltHasInPlaceRef(const TDImpPtr& function, uint32_t index);
uint16_t FunctionFirstDynamicInput(const TDImpPtr& function);  // 0xFFFF for none

uint32_t FunctionThrallMapSize(const TDImpPtr& function);
void FunctionThrallKeys(const TDImpPtr& function, uint16_t* keys, uint32_t count);
void FunctionThrallList(const TDImpPtr& function, uint32_t index, const uint16_t** begin, const uint16_t** end);
bool FunctionEltIsThralledTo(const TDImpPtr& function, uint32_t index, uint32_t master);
void FunctionThrallText(const TDImpPtr& function, PStr text);

PaneCode FunctionPaneInfo(const TDImpPtr& function);
void SetFunctionPaneInfo(const TDImpPtr& function, PaneCode code);
uint16_t FunctionFlags(const TDImpPtr& function);
void SetFunctionFlags(const TDImpPtr& function, uint16_t flags);
void FunctionTimestamp(const TDImpPtr& function, uint32_t* seconds, uint32_t* milliseconds);
void SetFunctionTimestamp(const TDImpPtr& function, uint32_t seconds, uint32_t milliseconds);  // doesn't set the flag
TDImpPtr FunctionRecursiveElement(const TDImpPtr& function);
inline bool IsClassOrDynamicRefnum(const TDImpPtr& type) {
    return type.IsUDClassInst() || type.IsFPGAInterfaceDynamicRefnum();
}

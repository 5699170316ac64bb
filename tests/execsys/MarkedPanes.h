// Panes on which compilers have marked how a program treats the memory of its terminals.
#pragma once
#include "execsys/LoadedVI.h"

// One entry of TDPtabFlags for each terminal. An output with kPtabInPlace names the terminal in whose memory its value
// lies: kPtabOutput | kPtabInPlace | 2.
inline void MarkTerminals(LoadedVI& program, const std::vector<uint32_t>& entries) {
    const TDImpPtr pane = MakeEmptyFunctionTD();
    for (uint32_t i = 0; i < entries.size(); i++)
        MustBe(!pane.AppendEltTD(GetEltTDR(program.vi.Settings().conPaneType, i)) &&
               !AppendFunctionPtabEntry(pane, entries[i]));
    program.vi.Settings().conPaneType = pane.Canonical();
}

// Finding controls of other programs by their names.
#include "server/ControlValues.h"

#include <unordered_map>

#include "Bench.h"
#include "execsys/DataSpace.h"
#include "execsys/ExecServices.h"
#include "execsys/LoadedVI.h"
#include "windows/MainLoop.h"

BENCH(ControlsByName, "each of 1000 controls by its name") {
    constexpr int32_t kControls = 1000;
    const ExecServices services;
    // Acquired outside the block and released after it, so that the program is gone before this
    // service is given up.
    GetMainLoopService()->Acquire();
    {
        std::vector<Terminal> terminals;
        std::vector<std::string> names;
        for (int32_t i = 0; i < kControls; i++) {
            names.push_back("Control " + std::to_string(i));
            // A copy for each control, so that each name is set on a type of its own.
            const TDImpPtr type = GetInt32TDR().StrippedCopy();
            MustBe(!type.SetName(names.back().c_str()));
            terminals.push_back({type.Canonical(), false});
        }
        LoadedVI program([](DSHeader*, QE*, int64_t) -> int64_t { return kEndOfDiagram; }, terminals);
        program.Init();
        DSHeader* const header = program.Get();
        bench.Ours([&] {
            std::string text;
            // One round looks up 1000 names, from Control 0 to Control 999, and one string serves
            // them all.
            for (const std::string& name : names) {
                NamedControl control;
                MustBe(!control.Find(header, name, &text));
                Keep(control.Index());
            }
        });
        std::unordered_map<std::string, int32_t> places;
        // Maps each name to its position in the list of terminals, as the counterpart of Index().
        for (int32_t i = 0; i < kControls; i++) places.emplace(names[size_t(i)], i);
        bench.Against("unordered_map", [&] {
            for (const std::string& name : names) Keep(places.find(name)->second);
        });
    }
    GetMainLoopService()->Release();
}

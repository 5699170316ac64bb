// VIs in a context that references can be opened to, and the services that calls need.
#pragma once
#include "context/Contexts.h"
#include "execsys/CleanupProcs.h"
#include "execsys/EContext.h"
#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"
#include "linker/VILinkObj.h"
#include "mgcore/Time.h"
#include "qxrt/References.h"
#include "server/References.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"
#include "windows/PostedWork.h"

// Terminals with names: a number goes in, a result comes out.
inline std::vector<Terminal> Named() {
    const auto named = [](const char* name) {
        const TDImpPtr type = GetInt32TDR().StrippedCopy();
        EXPECT_EQ(0, type.SetName(name));
        return type.Canonical();
    };
    return {{named("number"), false}, {named("result"), true}};
}
// As compiled code does it, which gives its panel what it has computed.
inline int64_t ShowTwice(DSHeader* program, QE*, int64_t) {
    const int32_t result = 2 * Param<int32_t>(program, 0);
    EXPECT_EQ(0, WriteDCOTransferData(program, 1, &result, kWriteFromDiagramAlways, nullptr, nullptr, 0));
    gDone++;
    return kEndOfDiagram;
}

class CallsThreadTest : public ExecSystemThreadTest, protected PostedWork {
protected:
    CallsThreadTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        EXPECT_EQ(0, InitCleanupProcManager());
        Start();
        context = std::make_unique<TestContext>();
    }
    ~CallsThreadTest() override {
        Pump();
        context.reset();
        FinishExec();
        DisposeCleanupProcManager();
        GetMainLoopService()->Release();
    }
    // Opens a reference by the VI's name.
    uint32_t Open(LoadedVI& program, uint32_t options, const TDImpPtr& type = {}, MgErr expected = kErrNone) {
        OpenRequest request;
        request.open = options;
        request.type = type;
        const Held<AppRefCore> application = ApplicationOf(*context);
        EXPECT_EQ(expected, application->OpenVIRefByName(program.vi.Identity().GetQualifiedName(), request));
        return request.ref ? request.ref->refnum : 0;
    }
    std::unique_ptr<TestContext> context;
};

inline int64_t Twice(DSHeader* program, QE*, int64_t) {
    Param<int32_t>(program, 1) = 2 * Param<int32_t>(program, 0);
    gDone++;
    return kEndOfDiagram;
}
inline std::vector<Terminal> NumberInAndOut() {
    return {{GetInt32TDR(), false}, {GetInt32TDR(), true}};
}
// In the set of its context as long as it lives.
class CalledVI : public LoadedVI {
public:
    CalledVI(Diagram diagram, uint64_t context, VIFlags flags = {}, const char* name = "Called.vi",
             const std::vector<Terminal>& terminals = NumberInAndOut(), StandardVI* ofOtherKind = nullptr)
        : LoadedVI(diagram, terminals, {}, flags, name, context, ofOtherKind) {
        Init();
        EXPECT_EQ(0, TestSetInsert(vi));
        MgErr err = -1;
        CreateVILinkObj(&err, vi, kVILink, vi.Identity(), nullptr);
        EXPECT_EQ(0, err);
        SetPurgeability(vi, false);
    }
    ~CalledVI() {
        if (!own) return;  // the engine has disposed of it
        RemoveLinkObjsOf(vi);
        TestSetRemove(vi);
    }
};

// What programs do with other VIs: open them, set their controls, run them, and read what they show.
#include "server/VIRequests.h"

#include "heapobjs/PropCall.h"
#include "server/CalledVIs.h"
#include "tdcore/QxVariant.h"
#include "vi/Above.h"

namespace {

class VIRequestsThreadTest : public CallsThreadTest {
protected:
    struct Parameter {
        TDImpPtr type;
        void* data;
    };
    // The first parameter is the place for the method's answer, so entry 0 alone gets kRead and
    // the rest go in as arguments. The text of an error is kept in text until the next call
    // overwrites it, so look at it before calling again.
    MgErr Do(uint32_t refnum, uint32_t method, std::vector<Parameter> parameters, AsyncRef** pending = nullptr) {
        const Held<VIRef> ref = ResolveVIRef(refnum);
        std::vector<PropEntry> entries(parameters.size());
        for (size_t i = 0; i < entries.size(); i++) {
            entries[i].flags = i ? 0 : uint32_t{PropEntry::kRead};
            entries[i].type = parameters[i].type;
            entries[i].data = parameters[i].data;
        }
        MethodRequest request;
        request.id = method;
        request.parameters = entries.data();
        request.count = static_cast<int32_t>(entries.size());
        request.pending = pending;
        const MgErr err = ref->owner->VIDoMethod(*ref, request);
        text = request.errorText;
        return err;
    }
    std::string text;
};
constexpr uint32_t kRun = 1003, kAbort = 1004, kSetValue = 1051, kGetValue = 1052;

// The order matters: ShowTwice takes its input from parameter 0, "number", and shows what it
// computed as 1, "result". The name has to be set before Canonical() is called, as it is part of
// the type that is looked up.
std::vector<Terminal> Named() {
    const auto named = [](const char* name) {
        const TDImpPtr type = GetInt32TDR().StrippedCopy();
        EXPECT_EQ(0, type.SetName(name));
        return type.Canonical();
    };
    return {{named("number"), false}, {named("result"), true}};
}

// As compiled code does it, which gives its panel what it has computed.
int64_t ShowTwice(DSHeader* program, QE*, int64_t) {
    const int32_t result = 2 * Param<int32_t>(program, 0);
    EXPECT_EQ(0, WriteDCOTransferData(program, 1, &result, kWriteFromDiagramAlways, nullptr, nullptr, 0));
    gDone++;
    return kEndOfDiagram;
}

TEST_F(VIRequestsThreadTest, ControlsAreSetAndReadByTheirNames) {
    CalledVI twice(ShowTwice, *context, {}, "Twice.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    const uint32_t refnum = Open(twice, 0);
    QXDataPtr name{GetStringTDR()};
    ASSERT_EQ(0, name.Allocate());
    QxVariant* value = QxVariant::Create();
    // Whoever gets the answer must delete it. If the read fails, the -1 is returned and can't be
    // taken for one of the expected values.
    const auto get = [&](const char* control) {
        QxVariant* answer = nullptr;
        EXPECT_EQ(0, name.SetString(control));
        EXPECT_EQ(0, Do(refnum, kGetValue, {{GetVariantTDR(), &answer}, {GetStringTDR(), name.data}})) << text;
        int32_t number = -1;
        EXPECT_TRUE(answer && !answer->GetContents(&number, GetInt32TDR()));
        delete answer;
        return number;
    };
    // The control holds an int32 but is given an int16; get() then reads 21 as an int32, so the
    // value is converted on its way.
    const int16_t number = 21;
    EXPECT_EQ(0, value->SetContents(&number, GetInt16TDR()));
    EXPECT_EQ(0, name.SetString("number"));
    // The empty first entry keeps the answer's place, though setting a value gives none. Without
    // it the name would be taken for the answer.
    EXPECT_EQ(0, Do(refnum, kSetValue, {{}, {GetStringTDR(), name.data}, {GetVariantTDR(), &value}})) << text;
    EXPECT_EQ(21, get("number"));

    EXPECT_EQ(0, name.SetString("nothing"));
    EXPECT_EQ(1, Do(refnum, kSetValue, {{}, {GetStringTDR(), name.data}, {GetVariantTDR(), &value}}));
    EXPECT_EQ("\"nothing\" not found", text);

    AsyncRef* pending = nullptr;
    // kErrInProgress is the good outcome: the run has begun and pending now stands for its end.
    ASSERT_EQ(kErrInProgress, Do(refnum, kRun, {}, &pending)) << text;
    const auto run = Held<AsyncRef>::Adopt(pending);
    bool hasEnded = false;
    // The callback writes through this pointer, so hasEnded must live until the run is over.
    run->userData = &hasEnded;
    run->callback = [](AsyncRef*, void* ended) { *static_cast<bool*>(ended) = true; };
    EXPECT_TRUE(PumpUntil([&] { return hasEnded; }));
    EXPECT_EQ(0, run->error);
    EXPECT_EQ(1, gDone);
    // The 21 set above was passed to the program, which showed 2 * 21.
    EXPECT_EQ(42, get("result"));
    EXPECT_EQ(1000, Do(refnum, kAbort, {})) << "it doesn't run";
    EXPECT_EQ(0, VIRefRelease(refnum));
    delete value;
    name.Dispose();
}

}  // namespace

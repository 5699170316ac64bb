// What programs do with other VIs: open them, set their controls, run them, and read what they show.
#include "server/VIMethods.h"

#include "IO/NameProvider.h"
#include "QXManager/Images.h"
#include "QXManager/Port.h"
#include "TempFolder.h"
#include "XServer.h"
#include "context/Bindings.h"
#include "context/ContextConfig.h"
#include "context/ContextParts.h"
#include "context/QXContext.h"
#include "data/MeasurementData.h"
#include "dataformats/JSONTree.h"
#include "debugger/VIDebugger.h"
#include "heapobjs/PropCall.h"
#include "linker/LinkIds.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "server/CalledVIs.h"
#include "server/MethodCalls.h"
#include "server/ObjectTagMethods.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/Values.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/ObjectTags.h"
#include "vi/VIKinds.h"
#include "windows/WindowManager.h"
#include "windows/Windows.h"

namespace {

// Do turns the number into a held reference, which stays alive through the call, and passes the
// method to its owner. The error text is kept in text until the next call, so that a failed check
// can print it. Parameters go by position, with the method's own result at 0; an empty one stands
// for a terminal that isn't wired.
class VIMethodsThreadTest : public CallsThreadTest {
protected:
    using Parameter = MethodParameter;
    MgErr Do(uint32_t refnum, uint32_t method, const std::vector<Parameter>& parameters, AsyncRef** pending = nullptr) {
        const Held<VIRef> ref = ResolveVIRef(refnum);
        CalledMethod request(method, parameters);
        // A run hands its AsyncRef over here and returns kErrInProgress. Whoever passed pending
        // then owns that reference.
        request.pending = pending;
        const MgErr err = ref->owner->VIDoMethod(*ref, request);
        text = request.errorText;
        return err;
    }
    std::string text;
};
constexpr uint32_t kRun = 1003, kAbort = 1004, kSetValue = 1051, kGetValue = 1052;

TEST_F(VIMethodsThreadTest, ControlsAreSetAndReadByTheirNames) {
    CalledVI twice(ShowTwice, *context, {}, "Twice.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    const uint32_t refnum = Open(twice, 0);
    // This string is allocated and disposed of by hand, so the Dispose at the end belongs to it. A
    // QXLocalValue, as other tests use, does both itself.
    QXDataPtr name{GetStringTDR()};
    ASSERT_EQ(0, name.Allocate());
    QxVariant* value = QxVariant::Create();
    // The answer starts as null, so a read creates a new variant, which is deleted here. One that
    // can't be read as an int32 gives -1.
    const auto get = [&](const char* control) {
        QxVariant* answer = nullptr;
        EXPECT_EQ(0, name.SetString(control));
        EXPECT_EQ(0, Do(refnum, kGetValue, {{GetVariantTDR(), &answer}, {GetStringTDR(), name.data}})) << text;
        int32_t number = -1;
        EXPECT_TRUE(answer && !answer->GetContents(&number, GetInt32TDR()));
        delete answer;
        return number;
    };
    // The value goes in as an int16 and is read back as an int32, so the control has to convert it
    // to its own type.
    const int16_t number = 21;
    EXPECT_EQ(0, value->SetContents(&number, GetInt16TDR()));
    EXPECT_EQ(0, name.SetString("number"));
    EXPECT_EQ(0, Do(refnum, kSetValue, {{}, {GetStringTDR(), name.data}, {GetVariantTDR(), &value}})) << text;
    EXPECT_EQ(21, get("number"));

    EXPECT_EQ(0, name.SetString("nothing"));
    EXPECT_EQ(1, Do(refnum, kSetValue, {{}, {GetStringTDR(), name.data}, {GetVariantTDR(), &value}}));
    EXPECT_EQ("\"nothing\" not found", text);

    AsyncRef* pending = nullptr;
    ASSERT_EQ(kErrInProgress, Do(refnum, kRun, {}, &pending)) << text;
    // run owns the reference until the end of the test, so the callback must not adopt it as well;
    // it just sets the flag.
    const auto run = Held<AsyncRef>::Adopt(pending);
    bool hasEnded = false;
    run->userData = &hasEnded;
    run->callback = [](AsyncRef*, void* ended) { *static_cast<bool*>(ended) = true; };
    EXPECT_TRUE(PumpUntil([&] { return hasEnded; }));
    EXPECT_EQ(0, run->error);
    EXPECT_EQ(1, gDone);
    // ShowTwice doubles the number, so 21 becomes 42. It is read after the run has ended, as the
    // result could still be an old one before that.
    EXPECT_EQ(42, get("result"));
    EXPECT_EQ(1000, Do(refnum, kAbort, {})) << "it doesn't run";
    EXPECT_EQ(0, VIRefRelease(refnum));
    delete value;
    name.Dispose();
}

// As compiled code does it, on its own thread: while the other program runs, and with what doesn't fit left out.
TEST_F(VIMethodsThreadTest, ControlsOfARunningProgramAreSetByTheirNumbers) {
    CalledVI other(ShowTwice, *context, {}, "Indexed.vi", Named());
    const uint32_t refnum = Open(other, 0);
    DSTM types;
    uint32_t numberType, textType;
    ASSERT_EQ(0, types.AddTD(GetInt16TDR(), 0, &numberType));
    ASSERT_EQ(0, types.AddTD(GetStringTDR(), 0, &textType));
    // Controls 5 and -1 don't exist, but 0 does. The first two are left out and reported with
    // 1627, while the third value must still arrive, so number becomes 3.
    int32_t indexes[] = {5, -1, 0};
    // The step between the values is the size of the struct, 4 bytes, though the type is an int16
    // of 2. If the step were ignored, the values would be read as 1, 1, 2, and the control would
    // end up with 2.
    struct {
        int16_t number = 0, other = 0;
    } values[3] = {{1, 1}, {2, 2}, {3, 3}};
    const ElementRange places = {indexes, 3, sizeof indexes[0]}, numbers = {values, 3, sizeof values[0]};
    // Hides the fixture's text: these calls report in a string handle, which they reuse and the
    // test frees once at the end.
    LStrHandle text = nullptr;
    // An idle program refuses to have its controls set by number. SetVIRunning then marks it as
    // running without starting its diagram, so nothing else changes the values during the checks.
    EXPECT_EQ(1000, SetControlValuesByIndex(nullptr, refnum, &places, &types, numberType, &numbers, &text));
    other.vi.Execution().SetVIRunning();
    EXPECT_EQ(1627, SetControlValuesByIndex(nullptr, refnum, &places, &types, numberType, &numbers, &text));
    EXPECT_NE("", LStrHandleToStdString(text));
    LStrHandle words = nullptr;
    // With a single value there is nothing to step over, hence 0.
    const ElementRange first = {&indexes[2], 1, 0}, word = {&words, 1, 0};
    // A string doesn't fit a number, whether it comes plainly or wrapped in a variant further
    // down. Both are refused with 1628, and the read after them shows that the 3 is still there.
    EXPECT_EQ(1628, SetControlValuesByIndex(nullptr, refnum, &first, &types, textType, &word, &text));
    uint32_t variantType;
    ASSERT_EQ(0, types.AddTD(GetVariantTDR(), 0, &variantType));
    QxVariant* wrapped = nullptr;
    ASSERT_EQ(0, QxVariant::SetTypedValueInHolder(&words, GetStringTDR(), &wrapped));
    const ElementRange inVariant = {&wrapped, 1, 0};
    EXPECT_EQ(1628, SetControlValuesByIndex(nullptr, refnum, &first, &types, variantType, &inVariant, &text));
    delete wrapped;

    UHandle variants = nullptr;
    // The array has an entry for every place asked for, so the positions match those in indexes.
    // The one for control 5 is null, and the one for control 0 is at position 2.
    EXPECT_EQ(1627, GetControlValuesByIndex(nullptr, refnum, &places, &variants, nullptr));
    const VariantArrayHandle read = reinterpret_cast<VariantArrayHandle>(variants);
    ASSERT_EQ(3, (*read)->cnt);
    int32_t number = -1;
    EXPECT_EQ(nullptr, (*read)->elt[0]);
    EXPECT_EQ(0, (*read)->elt[2]->GetContents(&number, GetInt32TDR()));
    EXPECT_EQ(3, number);
    // A program's own controls, whether or not it runs.
    other.vi.Execution().SetVIIdle();
    // variants still holds the three entries from before; the call takes the same handle and
    // brings it down to one.
    EXPECT_EQ(0, GetControlValuesByIndex(other.Get(), kOwnControls, &first, &variants, nullptr));
    EXPECT_EQ(1, (*reinterpret_cast<VariantArrayHandle>(variants))->cnt);
    auto its = reinterpret_cast<VariantArrayHandle>(variants);
    // The handle holds pointers to variants, so the array is emptied first. Disposing of the
    // handle alone would leave them behind.
    VariantArraySetSize(&its, 0);
    DSDisposeHandle(reinterpret_cast<UHandle>(its));
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
    EXPECT_EQ(0, VIRefRelease(refnum));
}

// A program that has put nothing into a variant yet has a null there.
TEST_F(VIMethodsThreadTest, EmptyVariantsAreValues) {
    // The name goes on a copy, so that the general variant type stays without one.
    const TDImpPtr any = GetVariantTDR().StrippedCopy();
    ASSERT_EQ(0, any.SetName("any"));
    CalledVI other(ShowTwice, *context, {}, "Cleared.vi", {{any.Canonical(), false}});
    const uint32_t refnum = Open(other, 0);
    other.vi.Execution().SetVIRunning();
    DSTM types;
    uint32_t variantType;
    ASSERT_EQ(0, types.AddTD(GetVariantTDR(), 0, &variantType));
    int32_t index = 0, number = 21;
    QXDataPtr name{GetStringTDR()};
    ASSERT_EQ(0, name.Allocate());
    EXPECT_EQ(0, name.SetString("any"));
    // nothing stays a null pointer throughout. answer is filled again by later reads and deleted
    // once at the end.
    QxVariant *value = nullptr, *nothing = nullptr, *answer = nullptr;
    ASSERT_EQ(0, QxVariant::SetTypedValueInHolder(&number, GetInt32TDR(), &value));
    const auto setByName = [&](QxVariant* one) {
        return Do(refnum, kSetValue, {{}, {GetStringTDR(), name.data}, {GetVariantTDR(), &one}});
    };
    const auto setByNumber = [&](QxVariant* one) {
        const ElementRange places = {&index, 1, 0}, values = {&one, 1, 0};
        return SetControlValuesByIndex(nullptr, refnum, &places, &types, variantType, &values, nullptr);
    };
    const auto isEmpty = [&] {
        EXPECT_EQ(0, Do(refnum, kGetValue, {{GetVariantTDR(), &answer}, {GetStringTDR(), name.data}})) << text;
        return bool(QxVariantIsEmpty(answer));
    };
    // Both ways of setting must treat null alike. The 21 goes in first, so that an empty control
    // afterwards is the work of the null and not left from the start.
    for (const std::function<MgErr(QxVariant*)>& set : {std::function<MgErr(QxVariant*)>(setByName), {setByNumber}}) {
        EXPECT_EQ(0, set(value));
        EXPECT_FALSE(isEmpty());
        EXPECT_EQ(0, set(nothing));
        EXPECT_TRUE(isEmpty());
    }
    // Here the parameter has no data at all, whereas above its data was the address of a null
    // variant. The first is a missing input and an error, the second a value.
    EXPECT_EQ(1, Do(refnum, kSetValue, {{}, {GetStringTDR(), name.data}, {GetVariantTDR(), nullptr}})) << "not wired";
    delete value;
    delete answer;
    name.Dispose();
    other.vi.Execution().SetVIIdle();
    EXPECT_EQ(0, VIRefRelease(refnum));
}

TEST_F(VIMethodsThreadTest, WhatDoesNotFitIsntSetByNumber) {
    // Makes an enum of the given items. The number under it is a uint16 each time, so it is the
    // items that decide whether two of them fit.
    const auto items = [](const std::vector<const char*>& names) {
        TDWEnum all{TDEnumImpPtr(new TDEnumImp)};
        for (const char* name : names) all << name;
        return MakeEnumTD(kTCUInt16, all.Get()).Canonical();
    };
    const auto inUnit = [](int32_t unit) {
        const TDUnitsImpPtr units(new TDUnitsImp);
        EXPECT_EQ(0, units->SetUnit(unit, 1));
        const TDImpPtr type = MakeNumericTD(kTCFloat64);
        type.SetUnits(units);
        return type.Canonical();
    };
    const OpenTable table;
    const TDImpPtr seconds = inUnit(2), metres = inUnit(3), number = TypeFromText("object 17");
    CalledVI other(ShowTwice, *context, {}, "Trees.vi",
                   {{items({"oak", "elm"}), false}, {metres, false}, {number, false}});
    const uint32_t refnum = Open(other, 0);
    other.vi.Execution().SetVIRunning();
    // Compares the type of a value with that of the control it is meant for. An enum with oak, elm
    // and ash fits one with oak and elm, but other items don't. A number without a unit fits
    // metres, but seconds don't. A reference to any control fits a reference to a special kind,
    // but one to a different kind doesn't.
    const struct {
        const char* what;
        int32_t control;
        TDImpPtr type;
        MgErr expected;
    } cases[] = {{"other items", 0, items({"apple", "pear"}), 1628},
                 {"more items", 0, items({"oak", "elm", "ash"}), 0},
                 {"another unit", 1, seconds, 1628},
                 {"no unit", 1, GetFloat64TDR(), 0},
                 {"a reference to a Boolean", 2, TypeFromText("object 8"), 1628},
                 {"a reference to any control", 2, TypeFromText("object 6"), 0}};
    for (const auto& c : cases) {
        DSTM types;
        uint32_t typeIndex;
        ASSERT_EQ(0, types.AddTD(c.type, 0, &typeIndex));
        int32_t index = c.control;
        // Eight bytes are enough for the largest of these types, a float64, so one variable serves
        // for all the cases. What is checked is the error, not the value that arrives.
        uint64_t value = 1;
        const ElementRange places = {&index, 1, 0}, values = {&value, 1, 0};
        EXPECT_EQ(c.expected, SetControlValuesByIndex(nullptr, refnum, &places, &types, typeIndex, &values, nullptr))
            << c.what;
    }
    other.vi.Execution().SetVIIdle();
    EXPECT_EQ(0, VIRefRelease(refnum));
}

TEST_F(VIMethodsThreadTest, ProgramsPauseOthers) {
    CalledVI other(ShowTwice, *context, {}, "Paused.vi", Named());
    const uint32_t refnum = Open(other, 0);
    // 5 pauses the program and 6 lets it go on. The order matters, as 6 has to undo what 5 has
    // done.
    for (int32_t operation : {5, 6}) {
        EXPECT_EQ(0, Do(refnum, 1041, {{}, {GetInt32TDR(), &operation}}));
        EXPECT_EQ(operation == 5, GetVIDebugger(&other.vi)->IsPaused());
    }
    EXPECT_EQ(0, VIRefRelease(refnum));
}

TEST_F(VIMethodsThreadTest, ObjectsKeepTagsOfTheirOwn) {
    constexpr uint32_t kDeleteEverywhere = 1033, kSetWhereItIs = 1034, kUID = 7;
    CalledVI program(ShowTwice, *context, {}, "Tagged.vi", Named());
    VirtualInstrument& vi = program.vi;
    const uint32_t refnum = Open(program, 0);
    QXLocalValue name(GetStringTDR());
    ASSERT_EQ(0, name.SetString("unit"));
    const auto number = [](QxVariant* variant) {
        int32_t value = -1;
        return variant && !variant->GetContents(&value, GetInt32TDR()) ? value : -1;
    };
    QxVariant *value = QxVariant::Create(), *answer = nullptr;
    uint8_t done = 0, persists = 1;
    // Calls the tag functions directly. Their parameters agree up to the name; then SetObjectTag
    // takes the value and after it persists, while GetObjectTag gives persists and after it the
    // answer. Returned is done, which says whether the tag was set or found. The error must be 0
    // in both cases, as a tag that isn't there is no error.
    const auto call = [&](decltype(&SetObjectTag) method, uint32_t uid) {
        const Parameter given[] = {
            {GetBooleanTDR(), &done},
            {GetStringTDR(), name.data},
            method == SetObjectTag ? Parameter{GetVariantTDR(), &value} : Parameter{GetBooleanTDR(), &persists},
            method == SetObjectTag ? Parameter{GetBooleanTDR(), &persists} : Parameter{GetVariantTDR(), &answer}};
        const CalledMethod request(0, {std::begin(given), std::end(given)});
        EXPECT_EQ(0, method(vi, uid, request));
        return done != 0;
    };
    const int32_t three = 3, four = 4;
    EXPECT_FALSE(call(GetObjectTag, kUID));
    EXPECT_EQ(0, value->SetContents(&three, GetInt32TDR()));
    persists = 1;
    EXPECT_TRUE(call(SetObjectTag, kUID));
    // Cleared first, so that the 1 checked below must come from the tag.
    persists = 0;
    EXPECT_TRUE(call(GetObjectTag, kUID));
    EXPECT_EQ(3, number(answer));
    EXPECT_EQ(1, persists);
    EXPECT_FALSE(call(GetObjectTag, kUID + 1));

    int32_t count = -1;
    EXPECT_EQ(0, value->SetContents(&four, GetInt32TDR()));
    // Sets the tag on the objects that already have it and counts them. Here that is just the
    // object kUID, whose 3 becomes 4.
    EXPECT_EQ(0, Do(refnum, kSetWhereItIs,
                    {{GetInt32TDR(), &count}, {GetStringTDR(), name.data}, {GetVariantTDR(), &value}}));
    EXPECT_EQ(1, count);
    EXPECT_TRUE(call(GetObjectTag, kUID));
    EXPECT_EQ(4, number(answer));
    EXPECT_EQ(0, Do(refnum, kDeleteEverywhere, {{GetInt32TDR(), &count}, {GetStringTDR(), name.data}}));
    EXPECT_EQ(1, count);
    // When its last tag goes, the object's entry goes too, so Find gives null and not an empty
    // set.
    EXPECT_EQ(nullptr, GetObjectTags(vi)->Find(kUID));
    EXPECT_EQ(0, VIRefRelease(refnum));
    delete value;
    delete answer;
}

TEST_F(VIMethodsThreadTest, ProgramsAskWhatOthersOfferAndWhatIsInThem) {
    constexpr uint32_t kDescribe = 1046, kValues = 1190, kStats = 1195;
    CalledVI program(ShowTwice, *context, {}, "Offers.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(program.vi, 0));
    const uint32_t refnum = Open(program, 0);
    const auto textOf = [](const QXDataPtr& value) {
        std::string found;
        EXPECT_EQ(0, value.GetString(&found));
        return found;
    };
    int32_t count = 0;
    QXLocalArray names(kTCString), outputs(kTCBoolean), values(kTCString), numbers(kTCUInt8);
    // Of ten parameters three are wired: the count at 2, the names at 5 and the marks for outputs
    // at 7. The method has to leave out what the others would have taken.
    std::vector<Parameter> wired(10);
    wired[2] = {GetInt32TDR(), &count};
    wired[5] = {names.type, names.data};
    wired[7] = {outputs.type, outputs.data};
    ASSERT_EQ(0, Do(refnum, kDescribe, wired));
    EXPECT_EQ(2, count);
    // The entries follow the order of the controls: number at 0 is an input, and result at 1 is an
    // output.
    EXPECT_EQ("result", textOf(names.Element(1)));
    EXPECT_EQ(0, *static_cast<uint8_t*>(outputs.Element(0).data));
    EXPECT_EQ(1, *static_cast<uint8_t*>(outputs.Element(1).data));
    ASSERT_EQ(0, Do(refnum, kValues, {{}, {}, {values.type, values.data}, {numbers.type, numbers.data}}));
    EXPECT_NE(std::string::npos, textOf(values.Element(0)).find("<Name>number</Name>"));
    EXPECT_EQ(1, numbers.Element(1).GetInt32());

    QXLocalValue request(GetStringTDR()), answer(GetStringTDR());
    const auto ask = [&](const char* what) {
        EXPECT_EQ(0, request.SetString(what));
        EXPECT_EQ(0, Do(refnum, kStats, {{answer.type, answer.data}, {request.type, request.data}}));
        return textOf(answer);
    };
    // A request that is no JSON isn't refused; it gets an object without entries.
    EXPECT_EQ("{\n\n}\n", ask("damaged"));
    // Asks for everything and also for a function that doesn't exist. The unknown name becomes a
    // message within the answer, and the other entries still come.
    const std::string all = ask(R"({"everything": true, "internal_function": {"function_name": "nope",
                                    "function_params": {}}})");
    JSONTree tree;
    ASSERT_TRUE(tree.Parse(all)) << all;
    // Counts the entries at the top level, so whoever adds one to the answer has to raise this
    // number.
    EXPECT_EQ(34u, tree.Root()->length) << all;
    EXPECT_NE(std::string::npos, all.find("function not found in registry"));
    EXPECT_EQ(std::string::npos, all.find("\"ds_deep_size\": 0"));
    EXPECT_NE(std::string::npos, all.find("\"n_basic_blocks\": 0"));
    EXPECT_EQ(0, VIRefRelease(refnum));
}

TEST_F(VIMethodsThreadTest, RunsEndWithoutTheirReference) {
    static std::atomic<bool> goesOn;
    goesOn = false;
    // Stays at the same state until goesOn is set, so the test decides when the run ends.
    const Diagram waits = [](DSHeader*, QE*, int64_t state) -> int64_t { return goesOn ? kEndOfDiagram : -state; };
    CalledVI called(waits, *context, {}, "Waits.vi", {});
    ASSERT_EQ(0, MakeEmptyPanel(called.vi, 0));
    // Two references to one VI: the run is started through refnum, which is released while the
    // program still runs. other stays until the checks are done.
    const uint32_t refnum = Open(called, 0), other = Open(called, 0);
    AsyncRef* pending = nullptr;
    ASSERT_EQ(kErrInProgress, Do(refnum, kRun, {}, &pending)) << text;
    // Nobody waits for this run: the test gives up its reference at once and sets no callback.
    pending->Release();
    EXPECT_EQ(0, VIRefRelease(refnum));
    goesOn = true;
    EXPECT_TRUE(PumpUntil([&] { return called.vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(0u, CountCleanupProcs()) << "the next abort would tell a run that has gone";
    EXPECT_EQ(0, VIRefRelease(other));
}

TEST_F(VIMethodsThreadTest, ValuesTravelAsTexts) {
    constexpr uint32_t kSetFlat = 1009, kGetFlat = 1010, kGetDefault = 1130;
    CalledVI twice(ShowTwice, *context, {}, "Twice.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    const uint32_t refnum = Open(twice, 0);
    DSHeader* const program = twice.vi.Execution().DataBlock()->Header();
    ASSERT_EQ(0, twice.vi.FPData().Init(twice.vi));
    const int32_t number = 7;
    // Both the control's value and, below, its default data in the running program become 7.
    // kGetDefault must still answer 0 further down, so it can't take its answer from either of
    // them.
    ASSERT_EQ(0, WriteQXGlobal(program, 0, &number, nullptr, nullptr));
    *static_cast<int32_t*>(DCODefaultData(program, *GetFPDCOInfo(program, 0))) = 7;  // as a run leaves it
    QXLocalValue name(GetStringTDR()), flat(GetStringTDR());
    UHandle type = nullptr;
    ASSERT_EQ(0, name.SetString("number"));
    // The value comes as bytes with the highest first, so 7 is 0, 0, 0, 7. Its type comes in a
    // handle, which kSetFlat gets back later and the test has to free.
    EXPECT_EQ(0, Do(refnum, kGetFlat, {{GetStringTDR(), flat.data}, {GetStringTDR(), name.data}, {{}, &type}})) << text;
    std::string bytes;
    EXPECT_EQ(0, flat.GetString(&bytes));
    // The length is given because a string made from the constant alone would end at its first
    // zero byte.
    EXPECT_EQ(std::string("\0\0\0\7", 4), bytes);
    // With the highest byte first, 0, 0, 1, 0 is 256.
    EXPECT_EQ(0, flat.SetString(std::string("\0\0\1\0", 4)));
    // The parameters point at flat and don't hold its bytes. The same list therefore serves again
    // when flat has been changed to a single byte, which is too short for an int32.
    const std::vector<Parameter> set = {{}, {GetStringTDR(), name.data}, {{}, &type}, {GetStringTDR(), flat.data}};
    EXPECT_EQ(0, Do(refnum, kSetFlat, set)) << text;
    int32_t now = 0;
    EXPECT_EQ(0, ReadDCOTransferData(program, 0, &now, kReadAlways, nullptr, nullptr));
    EXPECT_EQ(256, now);
    EXPECT_EQ(0, flat.SetString("x"));
    EXPECT_NE(0, Do(refnum, kSetFlat, set)) << "too short";
    EXPECT_EQ(0, DSDisposeHandle(type));

    QxVariant* value = nullptr;
    EXPECT_EQ(0, Do(refnum, kGetDefault, {{GetVariantTDR(), &value}, {GetStringTDR(), name.data}}));
    EXPECT_TRUE(value && !value->GetContents(&now, GetInt32TDR()));
    EXPECT_EQ(0, now) << "whatever it is now";
    delete value;
    EXPECT_EQ(1036, Do(refnum, 1013, {}));
    EXPECT_EQ(1036, Do(refnum, 1204, {}));
    EXPECT_EQ(1043, Do(refnum, 1000, {})) << "only for editors";
    EXPECT_EQ(0, Do(refnum, 1042, {}));
    EXPECT_EQ(0, VIRefRelease(refnum));
}

// Names lead from a control into what it holds. An array stands for its first element, if it has one.
TEST_F(VIMethodsThreadTest, ValuesWithinAControlAreFoundByTheirNames) {
    constexpr uint32_t kGetByNames = 1131;
    // The waveform type below needs these classes, so they are set up before it is made and taken
    // down after the last use.
    ASSERT_EQ(0, InitMDTClasses());
    const auto named = [](const TDImpPtr& type, const char* name) {
        const TDImpPtr own = type.StrippedCopy();
        EXPECT_EQ(0, own.SetName(name));
        return own.Canonical();
    };
    const TDImpPtr texts = named(MakeArrayTD(1, GetStringTDR()), "texts");
    CalledVI program(ShowTwice, *context, {}, "Held.vi",
                     {{texts, false}, {named(MakeFloat64WaveformTD(), "wave"), false}});
    const uint32_t refnum = Open(program, 0);
    // Gives the type of what the names lead to, or an empty one if the method fails or returns no
    // variant. The path is an array of strings, with one name for each step down.
    const auto typeOf = [&](const std::vector<std::string>& names) {
        QXLocalValue path(MakeArrayTD(1, GetStringTDR()));
        EXPECT_EQ(0, path.SetArraySize(int32_t(names.size())));
        for (size_t i = 0; i < names.size(); i++) EXPECT_EQ(0, path.Element(int32_t(i)).SetString(names[i]));
        QxVariant* answer = nullptr;
        const MgErr err = Do(refnum, kGetByNames, {{GetVariantTDR(), &answer}, {path.type, path.data}});
        // The type has to be taken before the variant that carries it is deleted.
        const TDImpPtr type = err || !answer ? TDImpPtr() : answer->Type();
        delete answer;
        return type;
    };
    // An array handle begins with its count, so four zero bytes are an array without elements.
    // There is no first element to stand for it, and the answer must be the array itself. The test
    // keeps its own handle and frees it after the write.
    UHandle empty = DSNewHClr(sizeof(int32_t));
    EXPECT_EQ(0, WriteQXGlobal(program.Get(), 0, &empty, nullptr, nullptr));
    EXPECT_EQ(0, DSDisposeHandle(empty));
    EXPECT_TRUE(typeOf({"texts"}).IsArray());
    EXPECT_TRUE(typeOf({"wave", "dt"}).IsNumeric());
    EXPECT_FALSE(typeOf({"wave", "none"}));
    EXPECT_EQ(0, VIRefRelease(refnum));
    UninitMDTClasses();
}

TEST_F(VIMethodsThreadTest, PropertiesAnswerAndSayWhatTheyCannot) {
    CalledVI twice(ShowTwice, *context, {}, "Twice.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    const uint32_t refnum = Open(twice, 0);
    const Held<VIRef> ref = ResolveVIRef(refnum);
    // Reads or writes one property as a vector of one entry. The call returns 0 even when the
    // property fails; the error is in request.error, and that is what the checks need.
    const auto access = [&](uint32_t id, const TDImpPtr& type, void* data, bool writes) {
        PropEntry entry;
        entry.flags = writes ? 0 : uint32_t{PropEntry::kRead};
        entry.id = id;
        entry.type = type;
        entry.data = data;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        EXPECT_EQ(0, ref->owner->VIAttrVector(*ref, request));
        return request.error;
    };
    struct Case {
        uint32_t id;
        bool now, written;
        MgErr err;
    };
    // Every property here is read, written and read again. After a refused write the first value
    // must still be there: 525 stays false with 1043, while 514 goes from false to true.
    for (const Case& c : {Case{514, false, true, 0}, Case{505, true, false, 0}, Case{515, true, false, 0},
                          Case{520, false, true, 0}, Case{525, false, true, 1043}, Case{646, false, true, 1028}}) {
        // Neither true nor false, so a read that stores nothing is noticed.
        uint8_t value = 2;
        EXPECT_EQ(0, access(c.id, GetBooleanTDR(), &value, false)) << c.id;
        EXPECT_EQ(c.now, value) << c.id;
        value = c.written;
        EXPECT_EQ(c.err, access(c.id, GetBooleanTDR(), &value, true)) << c.id;
        EXPECT_EQ(0, access(c.id, GetBooleanTDR(), &value, false));
        EXPECT_EQ(c.err ? c.now : c.written, value) << c.id;
    }
    EXPECT_EQ(0x39, twice.vi.windowKind) << "modal, and without a title bar";
    uint32_t number = 2;
    EXPECT_EQ(0, access(601, GetUInt32TDR(), &number, true)) << "a palette";
    // The mask picks the bits to be checked. In 0x39 they were 0x001, and writing 2 makes them
    // 0x602. The other bits of windowKind aren't looked at here.
    EXPECT_EQ(0x602u, twice.vi.windowKind & 0x603u);
    EXPECT_EQ(0, access(601, GetUInt32TDR(), &number, false));
    EXPECT_EQ(2u, number);
    number = 101;
    EXPECT_EQ(1, access(627, GetUInt32TDR(), &number, true));
    EXPECT_EQ(1028, access(519, GetUInt32TDR(), &number, false));
    EXPECT_EQ(1043, access(503, GetUInt32TDR(), &number, false));
    EXPECT_EQ(1029, access(557, GetUInt32TDR(), &number, true));
    EXPECT_EQ(1028, access(547, GetUInt32TDR(), &number, true)) << "editors read it only";
    EXPECT_EQ(53, access(707, GetUInt32TDR(), &number, true));
    EXPECT_EQ(0, VIRefRelease(refnum));
}

// Programs draw them on grounds of any color.
TEST_F(VIMethodsThreadTest, IconsHaveTheirMask) {
    constexpr uint32_t kIcons = 1057;
    // Images need a display, the window manager and a started user interface, in this order. The
    // service acquired here is released at the end.
    ASSERT_TRUE(StartXServer());
    ASSERT_EQ(0, GetWindowManagerService()->Acquire());
    ASSERT_TRUE(WStartUserInterface());
    CalledVI twice(ShowTwice, *context, {}, "Twice.vi", Named());
    const uint32_t refnum = Open(twice, 0);
    // The type of one image. Of the two arrays of bytes the second, element 3, is the mask that
    // the checks read.
    const TDImpPtr bytes = MakeArrayTD(1, GetUInt8TDR()), side = GetInt16TDR();
    const TDImpPtr type =
        (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << bytes << bytes << MakeArrayTD(1, GetUInt32TDR())
                         << (MakeClusterTD() << side << side << side << side).Canonical())
            .Canonical();
    // The same picture is first the VI's icon by itself and then part of an icon family. With the
    // family the mask has 128 bytes, and without it the mask is empty.
    for (const bool hasFamily : {false, true}) {
        int32_t& icon = twice.vi.Settings().icon;
        int32_t black = 0;
        // At one bit for each pixel, 128 bytes hold 1024 pixels, and 0xC0 has its two highest bits
        // set. With a family, the mask must have the same size and the same first byte.
        UHandle const bits = DSNewHClr(128);
        **bits = 0xC0;  // two black pixels, the only ones that show
        ASSERT_EQ(0, ICreateDataImage(kIcon1, bits, &black));
        ASSERT_EQ(0, hasFamily ? ICreateIconFamily(&icon) : 0);
        ASSERT_EQ(0, hasFamily ? ISetIconFamily(icon, black, 0, 0) : 0);
        if (!hasFamily) icon = black;
        QXLocalValue images[] = {QXLocalValue(type), QXLocalValue(type), QXLocalValue(type)};
        // Position 0, the method's own result, isn't wired. The three images follow at 1 to 3.
        std::vector<Parameter> given(1);
        for (const QXLocalValue& image : images) given.push_back({image.type, image.data});
        EXPECT_EQ(0, Do(refnum, kIcons, given));
        for (const QXLocalValue& image : images) {
            const QXDataPtr mask = image.Element(3);
            ASSERT_EQ(hasFamily ? 128 : 0, mask.ArrayElementCount());
            EXPECT_EQ(hasFamily ? 0xC0 : 0, hasFamily ? mask.Element(0).GetInt32() : 0);
        }
        icon = 0;
    }
    EXPECT_EQ(0, VIRefRelease(refnum));
    GetWindowManagerService()->Release();
}

TEST_F(VIMethodsThreadTest, MethodsOfInterfacesHaveASignature) {
    CalledVI method(ShowTwice, *context, {}, "Method.vi", Named(),
                    new MethodVI(LinkId("Method.vi", *context, nullptr)));
    const uint32_t refnum = Open(method, 0);
    const Held<VIRef> ref = ResolveVIRef(refnum);
    // A signature is a number and a list of pairs of control indexes, the first of which must be
    // that of an input.
    const TDImpPtr pair = (MakeClusterTD() << GetInt16TDR() << GetInt16TDR()).Canonical();
    QXLocalValue value((MakeClusterTD() << GetInt16TDR() << MakeArrayTD(1, pair)).Canonical());
    const auto access = [&](uint32_t flags) {
        PropEntry entry;
        entry.flags = flags;
        entry.id = 0x69A74000;
        entry.type = value.type;
        entry.data = value.data;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        EXPECT_EQ(0, ref->owner->VIAttrVector(*ref, request));
        return request.error;
    };
    EXPECT_EQ(1, access(PropEntry::kRead)) << "it has none yet";
    // pairs points into value, so what is set through it goes along with the next access.
    QXDataPtr pairs = value.Element(1);
    EXPECT_EQ(0, pairs.SetArraySize(1));
    value.Element(0).SetInt32(-1);
    pairs.Element(0).Element(0).SetInt32(0);
    pairs.Element(0).Element(1).SetInt32(1);
    EXPECT_EQ(0, access(0));
    // Control 1 is the output named result, so a pair can't begin with it. The read afterwards
    // must replace this 1 with 0, which shows that the refused write has left the earlier
    // signature in place.
    pairs.Element(0).Element(0).SetInt32(1);
    EXPECT_EQ(1, access(0)) << "an output is no input";
    EXPECT_EQ(0, access(PropEntry::kRead));
    EXPECT_EQ(-1, value.Element(0).GetInt32());
    ASSERT_EQ(1, value.Element(1).ArrayElementCount());
    EXPECT_EQ(0, value.Element(1).Element(0).Element(0).GetInt32());
    EXPECT_EQ(0, VIRefRelease(refnum));
}

TEST_F(VIMethodsThreadTest, TheApplicationTellsOfItself) {
    // kSetValue and kGetValue hide the constants of the same names above, because the application
    // numbers its methods differently from VIs.
    constexpr uint32_t kVersion = 55, kPrintsInColor = 72, kPrinterKind = 74, kContextName = 122, kSetValue = 2111,
                       kGetValue = 2112, kOpenVI = 2420;
    CalledVI twice(ShowTwice, *context, {}, "Twice.vi", Named());
    const Held<AppRefCore> application = ApplicationOf(*context);
    // Reads unless flags is 0, which writes. As with the properties of a VI, the call itself
    // returns 0 and the property's error is in the request.
    const auto read = [&](uint32_t id, const TDImpPtr& type, void* data, uint32_t flags = PropEntry::kRead) {
        PropEntry entry;
        entry.flags = flags;
        entry.id = id;
        entry.type = type;
        entry.data = data;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        EXPECT_EQ(0, application->AppAttrVector(application->selfRefnum, request));
        return request.error;
    };
    const auto call = [&](uint32_t id, const std::vector<Parameter>& parameters) {
        CalledMethod request(id, parameters);
        return application->AppDoMethod(application->selfRefnum, request);
    };
    uint32_t number = 0;
    EXPECT_EQ(0, read(kVersion, GetUInt32TDR(), &number));
    EXPECT_EQ(0x22318008u, number);
    QXLocalValue name(GetStringTDR());
    std::string found;
    EXPECT_EQ(0, read(kContextName, GetStringTDR(), name.data));
    EXPECT_EQ(0, name.GetString(&found));
    EXPECT_EQ(QXContext::Find(*context)->GetName(), found);
    uint8_t inColor = 0;
    // Writes 0 and reads it into a variable that holds 7, so that the 0 must come from the
    // property. The last write leaves the setting at 1.
    EXPECT_EQ(0, read(kPrintsInColor, GetBooleanTDR(), &inColor, 0));
    EXPECT_EQ(0, read(kPrintsInColor, GetBooleanTDR(), &(inColor = 7)));
    EXPECT_EQ(0, inColor);
    EXPECT_EQ(0, read(kPrintsInColor, GetBooleanTDR(), &(inColor = 1), 0));
    uint16_t printer = 7;
    EXPECT_EQ(0, read(kPrinterKind, GetUInt16TDR(), &printer));
    EXPECT_EQ(1, printer) << "PostScript";
    EXPECT_EQ(1029, read(kVersion, GetUInt32TDR(), &number, 0));
    EXPECT_EQ(1028, read(285, GetUInt32TDR(), &number));
    EXPECT_EQ(1043, read(9, GetUInt32TDR(), &number));

    constexpr uint32_t kSettingsSection = 58;
    EXPECT_EQ(20, read(kSettingsSection, GetStringTDR(), name.data)) << "it has no settings of its own";
    TempFolder folder;
    ConfigManager* settings = nullptr;
    EXPECT_EQ(0, CfgOpenConfigFile(AutoPath(PathRef(folder.Write("its.conf", ""), PathRefFormatUnix())), &settings));
    settings->SetSectionName("bench");
    // The context gets a hold of its own on the settings, so the test can release them here and
    // the property still finds them.
    QXContext::Find(*context)->Parts().settings = HoldSettings(settings);
    settings->Release();
    EXPECT_EQ(0, read(kSettingsSection, GetStringTDR(), name.data));
    EXPECT_EQ(0, name.GetString(&found));
    EXPECT_EQ("bench", found);

    EXPECT_EQ(0, name.SetString("speed"));
    QxVariant* value = QxVariant::Create();
    const int32_t speed = 12;
    EXPECT_EQ(0, value->SetContents(&speed, GetInt32TDR()));
    EXPECT_EQ(0, call(kSetValue, {{}, {GetStringTDR(), name.data}, {GetVariantTDR(), &value}}));
    QxVariant* answer = nullptr;
    uint8_t isThere = 0;
    // The list points at the variables, so the same request asks for whatever name holds at the
    // time.
    const std::vector<Parameter> get = {
        {GetBooleanTDR(), &isThere}, {GetStringTDR(), name.data}, {GetVariantTDR(), &answer}};
    EXPECT_EQ(0, call(kGetValue, get));
    int32_t back = 0;
    EXPECT_TRUE(isThere && answer && !answer->GetContents(&back, GetInt32TDR()));
    EXPECT_EQ(12, back);
    // A null variant is stored as an empty value, and the name still counts as there. For height,
    // which has not been set, isThere is 0 and answer goes back to null, so nothing but value is
    // left to delete.
    QxVariant* nothing = nullptr;
    EXPECT_EQ(0, call(kSetValue, {{}, {GetStringTDR(), name.data}, {GetVariantTDR(), &nothing}}));
    EXPECT_EQ(0, call(kGetValue, get));
    EXPECT_TRUE(isThere && QxVariantIsEmpty(answer));
    EXPECT_EQ(0, name.SetString("height"));
    EXPECT_EQ(0, call(kGetValue, get));
    EXPECT_TRUE(!isThere && !answer) << "the one before doesn't stay";
    delete value;

    // The VI is found in memory by its name. number receives a new reference, which the test has
    // to release.
    EXPECT_EQ(0, name.SetString("Twice.vi"));
    EXPECT_EQ(0, call(kOpenVI, {{GetUInt32TDR(), &number}, {GetStringTDR(), name.data}}));
    EXPECT_TRUE(ResolveVIRef(number));
    EXPECT_EQ(0, VIRefRelease(number));
    EXPECT_EQ(1036, call(2475, {}));

    // Of the VIs in memory, other machines may have those that the settings say.
    constexpr uint32_t kAll = 8, kExported = 28;
    QXLocalArray names(kTCString);
    ContextConfig config = *GetContextConfig(*context);
    // The first rule lets all VIs through, and the second leaves out the one that is loaded. The
    // list of all VIs has one entry both times, while the exported one goes from 1 to 0.
    for (const bool isExported : {true, false}) {
        config.viAccess = {isExported ? "+*" : "-Twice.vi"};
        SetContextConfig(*context, ContextConfig(config));
        EXPECT_EQ(0, read(kAll, names.type, names.data));
        EXPECT_EQ(1, names.ArrayElementCount());
        EXPECT_EQ(0, read(kExported, names.type, names.data));
        EXPECT_EQ(isExported, names.ArrayElementCount());
    }
}

// Translators' texts for several VIs at once. What is no VI of this application gets its own error.
TEST_F(VIMethodsThreadTest, SeveralVIsGetTheirTexts) {
    constexpr uint32_t kImport = 2134;
    CalledVI twice(ShowTwice, *context, {}, "Twice.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    const uint32_t refnum = Open(twice, 0);
    const TempFolder folder;
    const std::string file = folder.Write("texts.txt", "<VI name=\"Twice.vi\"><TITLE>Zweimal</TITLE></VI>");
    AutoPath strings(PathRef(file, PathRefFormatUnix()));
    // The references and the errors match by position. An error is a cluster whose element 1 is
    // the code.
    Value vis(TypeFromText("array u32")), errors(TypeFromText("array cluster { bool, i32, string }"));
    QXDataPtr numbers{vis.Type(), vis.Data()}, told{errors.Type(), errors.Data()};
    ASSERT_EQ(0, numbers.SetArraySize(2));
    // The number that is no reference comes first, so its error must not keep the VI after it from
    // getting its texts. The method as a whole still returns 0.
    numbers.Element(0).SetInt32(12345);
    numbers.Element(1).SetInt32(int32_t(refnum));
    const Held<AppRefCore> application = ApplicationOf(*context);
    // Wired are the VIs at 1, the file at 2 and the errors at 5.
    CalledMethod request(
        kImport, {{}, {numbers.type, numbers.data}, {GetPathTDR(), strings.Var()}, {}, {}, {told.type, told.data}});
    EXPECT_EQ(0, application->AppDoMethod(application->selfRefnum, request));
    EXPECT_EQ(1026, told.Element(0).Element(1).GetInt32());
    EXPECT_EQ(0, told.Element(1).Element(1).GetInt32());
    uint8_t title[256];
    PStrCpy(title, twice.vi.GetTitle());
    EXPECT_EQ("Zweimal", PStrToStdString(title));
    EXPECT_EQ(0, VIRefRelease(refnum));
}

}  // namespace

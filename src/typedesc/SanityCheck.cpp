/*
 * Looks for contradictions within a type and returns them as a set of bits, which is zero when
 * none were found. FindTypeProblems sends a visitor through the type. The visit of a derived type
 * also runs the checks of its base, parts are reached through VisitPart, and the findings gather
 * in m_problems. A finding doesn't end the walk, but the type in a strict object reference is
 * compared with its class only while there are none. TDSanityCheck does the same work only when a
 * setting asks for it, and remembers that setting once it has been read.
 */
#include "typedesc/SanityCheck.h"

#include <algorithm>

#include "FixedPoint/FXP.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDEventRegOMId.h"
#include "tdcore/TDExtData.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDMeasureDataImp.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDString.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtility.h"
#include "typedesc/ObjectClasses.h"

namespace {

constexpr uint16_t kLastObjectClass = 16553;

// Bits are only ever added, so each type to be checked needs a new visitor.
class TDSanityCheckVisitor final : public TDVisitor {
public:
    uint32_t Problems() const { return m_problems; }

    void VisitTD(const TDRead<TDImp>& td) override {
        // A type may lack a name attribute, but one that is there must have a text. In the same
        // way, a type definition needs a name with at least one part.
        if (const TDNameImpPtr& name = td->NameAttr(); name && !name->Text()) m_problems |= kSanityName;
        const TDTypedefImpPtr& typedefAttr = td->TypedefAttr();
        if (typedefAttr && !typedefAttr->Name().Size()) m_problems |= kSanityStructure;
    }
    void VisitSingleContainer(const TDRead<TDSingleContainerImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        VisitPart(GetEltTDRFromContainer(td));
    }
    void VisitMultiContainer(const TDRead<TDMultiContainerImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        for (uint32_t i = 0; i < td.NumElts(); i++) VisitPart(GetEltTDR(td, i));
    }
    void VisitArrayBase(const TDRead<TDArrayBaseImp>& td) override {
        // HasGoodDims accepts an empty list, so an array without dimensions is found only here.
        Expect(td->NumDims(), kSanityStructure);
        Expect(HasGoodDims(td->Dims()), kSanitySize);
        VisitSingleContainer(TDRead<TDSingleContainerImp>(td));
    }
    void VisitSizedBlock(const TDRead<TDSizedBlockImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        // Sizes are unsigned; the cast finds those from 0x80000000 on.
        Expect(static_cast<int32_t>(td.BlockSize()) >= 0, kSanityCount);
    }
    void VisitAlignedBlock(const TDRead<TDAlignedBlockImp>& td) override {
        Expect(td.BlockAlignment(), kSanityCount);
        VisitSizedBlock(TDRead<TDSizedBlockImp>(td));
    }
    void VisitRepeatedBlock(const TDRead<TDRepeatedBlockImp>& td) override {
        Expect(td.RepeatCount(), kSanitySize);
        VisitSingleContainer(TDRead<TDSingleContainerImp>(td));
    }
    void VisitFunction(const TDRead<TDFunctionImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        Expect(HasGoodThralls(td) && FunctionPtabCount(td) == td.NumElts(), kSanityStructure);
    }
    void VisitMeasureData(const TDRead<TDMeasureDataImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        VisitPart(td->EltTD());
    }
    void VisitBasicNumeric(const TDRead<TDBasicNumericImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        const uint16_t code = td->TypeCode();
        // The comparison works in both directions: an enum code without items is a problem, and so
        // are items on a type with another code. The next line does the same for units.
        // OldTDWriter::Numeric relies on both.
        Expect(td->HasEnum() == (code >= kTCEnumUInt8 && code <= kTCEnumUInt32), kSanityStructure);
        Expect(td->HasUnits() == (code >= kTCUnitFloat32 && code <= kTCUnitComplexExt), kSanityStructure);
        if (!td->HasUnits()) return;
        for (const auto& [unit, exponent] : td.GetUnits()->Units()) {
            Expect(exponent >= -9 && exponent <= 9, kSanityKind);
            Expect(unit != kInvalidUnit, kSanitySize);
        }
    }
    void VisitFixedPoint(const TDRead<TDFixedPointImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        // Equal limits are allowed. A limit that is NaN makes the comparison false and so counts
        // as a problem.
        Expect(td.RangeMin().ToDouble() <= td.RangeMax().ToDouble() && td.NumBits() >= 1 && td.NumBits() <= 64,
               kSanityStructure);
    }
    void VisitRefnum(const TDRead<TDRefnumImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        if (td->OMId())
            td->OMId()->Accept(*this);
        else
            m_problems |= kSanityStructure;
    }
    void VisitStringBase(const TDRead<TDStringBaseImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        // Strings of a fixed or bounded length are accepted only while the switch is on.
        Expect(gTDSwitches.arrayDimCheckEnabled || td->IsVariableLength(), kSanitySize);
    }
    void VisitExtData(const TDRead<TDExtDataImp>& td) override {
        VisitTD(TDRead<TDImp>(td));
        Expect(td->ExtDataTypeKind() >= 1 && td->ExtDataTypeKind() <= 3, kSanityExtData);
    }

    void VisitOMId(const TDOMIdRead<TDOMIdImp>& id) override { Expect(id->Kind() < kRefnumNone, kSanityKind); }
    void VisitContainerOMIdBase(const TDOMIdRead<TDContainerOMIdBaseImp>& id) override {
        VisitOMId(TDOMIdRead<TDOMIdImp>(id));
        // A container refnum may have no element type, so this doesn't go through VisitPart, which
        // would report a null.
        if (id->GetElementTD()) id->GetElementTD().Accept(*this);
    }
    void VisitQXObjOMId(const TDOMIdRead<TDQXObjOMIdImp>& id) override {
        VisitContainerOMIdBase(TDOMIdRead<TDContainerOMIdBaseImp>(id));
        Expect(id->ClassID() <= kLastObjectClass, kSanityObjectClass);
        Expect(QXObjClassExists(id->ClassID()), kSanityKind);
        const TDImpPtr& strict = id->GetElementTD();
        // m_problems covers the whole walk so far, so a finding in an earlier part of the type
        // also skips this check. The result may therefore lack kSanityKind for this reference.
        if (!strict || m_problems) return;
        Expect(QXObjClassHasData(id->ClassID()) && FitsClass(strict, *id), kSanityKind);
    }
    void VisitEventRegOMId(const TDOMIdRead<TDEventRegOMIdImp>& id) override {
        constexpr uint32_t kMostEvents = 255;
        VisitOMId(TDOMIdRead<TDOMIdImp>(id));
        Expect(id->IsValid(), kSanityStructure);
        // Too many events are reported, but the types of all of them are still visited.
        Expect(id->Count() <= kMostEvents, kSanityCount);
        for (uint32_t i = 0; i < id->Count(); i++) VisitPart(id->EventAt(i)->EventType());
    }
    void VisitUDClassInstOMId(const TDOMIdRead<TDUDClassInstOMIdImp>& id) override {
        VisitOMId(TDOMIdRead<TDOMIdImp>(id));
        const ConstPStr name = id->PackedName();
        Expect(name && name[0], kSanityCount);
        // All names except that of the root class have a zero byte at the end.
        Expect(!name || !name[name[0]] || id->ClassName().Last() == "Qarnix Object", kSanityStructure);
    }

private:
    static constexpr int32_t kInvalidUnit = 9;

    // Takes the condition that should hold, not the error.
    void Expect(bool good, uint32_t problem) {
        if (!good) m_problems |= problem;
    }
    void VisitPart(const TDImpPtr& part) {
        if (part)
            part.Accept(*this);
        else
            m_problems |= kSanityStructure;
    }

    // Allows dimensions that are all variable, all fixed, or a fixed one followed by a variable one. All bounded ones
    // are allowed by a setting.
    static bool HasGoodDims(const std::vector<int32_t>& dims) {
        const auto all = [&dims](auto test) { return std::all_of(dims.begin(), dims.end(), test); };
        // Two variable dimensions pass, and so does a fixed 4 followed by a variable one. Two
        // fixed dimensions followed by a variable one don't pass without the setting, since the
        // mixed form is allowed for just two.
        return all([](int32_t code) { return code == TDArrayBaseImp::kVariable; }) || all(TDArrayBaseImp::IsFixed) ||
               (dims.size() == 2 && TDArrayBaseImp::IsFixed(dims[0]) && dims[1] == TDArrayBaseImp::kVariable) ||
               (gTDSwitches.arrayDimCheckEnabled && all(TDArrayBaseImp::IsBounded));
    }

    // Checks the type in a strict reference. For VIs it is the connector pane; controls from plug-ins have one of three
    // types.
    static bool FitsClass(const TDImpPtr& strict, const TDQXObjOMIdImp& id) {
        constexpr uint16_t kPlugInControl = 70, kPlugInContainer = 71;
        const uint16_t code = strict.TypeCode();
        // This has to come first: for these classes only a function or void will do, while the
        // next line accepts any type for classes other than the two plug-in ones.
        if (id.IsKindOfClass2()) return strict.IsFunction() || strict.IsVoid();
        if (id.ClassID() != kPlugInControl && id.ClassID() != kPlugInContainer) return true;
        return strict.IsVoid() || (code >= kTCEnumUInt8 && code <= kTCEnumUInt32) ||
               strict.IsUserDefinedTagFlattenRefnum();
    }

    // Checks the outputs whose type follows that of inputs.
    static bool HasGoodThralls(const TDImpPtr& function) {
        const uint32_t count = function.NumElts();
        for (uint32_t i = 0; i < count; i++) {
            const uint16_t *thrall = nullptr, *end = nullptr;
            FunctionThrallList(function, i, &thrall, &end);
            if (thrall != end && FunctionEltIsInput(function, i)) return false;
            // The range is tested first, so that FunctionEltIsInput is never asked about an index
            // beyond the terminals.
            for (; thrall != end; thrall++)
                if (*thrall >= count || *thrall == i || !FunctionEltIsInput(function, *thrall)) return false;
        }
        return FunctionThrallMapSize(function) <= count;
    }

    uint32_t m_problems = 0;
};

// Reads the setting at the first call and keeps the answer for the process, so later changes to it
// have no effect. Threads that get here at the same time may each read it. Relaxed access is
// enough, because the state is a single number and no other data depends on it.
bool IsCheckOn() {
    enum State { kUnknown, kOff, kOn };
    static int32_t state = kUnknown;
    int32_t known = __atomic_load_n(&state, __ATOMIC_RELAXED);
    if (known == kUnknown) {
        int32_t on = 0;
        const MgErr err = CfgGetDefault(FourCC("Bool"), "TDSanityChecking", &on);
        // A missing setting isn't an error: it counts as off, and that is remembered.
        if (err && err != kErrNoSetting) {
            DbgMsg(kDWarn) << "Unexpected error while reading TDSanityChecking config token. Error code: " << err
                           << ".";
            // Leaves the state unknown, so that the next call tries to read the setting again.
            return false;
        }
        known = !err && on ? kOn : kOff;
        __atomic_store_n(&state, known, __ATOMIC_RELAXED);
    }
    return known == kOn;
}

}  // namespace

// Runs whatever the setting says, for callers that always need the answer.
uint32_t FindTypeProblems(const TDImpPtr& type) {
    TDSanityCheckVisitor visitor;
    type.Accept(visitor);
    return visitor.Problems();
}

// 0 can also mean that the check is turned off, so it doesn't prove that the type was looked at.
uint32_t TDSanityCheck(const TDImpPtr& type) {
    return IsCheckOn() ? FindTypeProblems(type) : 0;
}

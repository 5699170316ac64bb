/*
 * Turns a type into text for the heap checker and lists the parts it is made of. Each public
 * function builds a visitor, lets the type choose the matching visit through Accept, and hands on
 * what was collected; nothing is kept between calls. The texts build on one another: the full text
 * takes the details of a few kinds, and the details of a refnum include those of the tag type in
 * its id. Names are fetched by index from the application's lists of texts, so the numbers in the
 * code must stay in step with those lists.
 */
#include "tdutils/TDHeapCheck.h"

#include <cstdio>
#include <cstring>
#include <ctime>

#include "FixedPoint/FXP.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Strings.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/QxVariant.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDDotNetRefnum.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDString.h"
#include "tdcore/TDSubString.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtility.h"
#include "tdutils/Above.h"
#include "tdutils/TDColor.h"
#include "tdutils/Units.h"
#include "typedesc/ObjectClasses.h"

namespace {

constexpr int32_t kRefnumName = 30;
constexpr uint16_t kTagTypeKind = 2000;  // user-defined tags have ids of this kind; others are refnums

std::string Name(int32_t index) {
    return GetAppIndString(kTypeNames, index);
}
std::string NameOf(const TDImpPtr& type) {
    return Name(GetHelpStringIndex(type));
}
// A Pascal string: the first byte is the length and the characters follow, so the bytes 3, 'a',
// 'b', 'c' give "abc". Null gives an empty string.
std::string Text(ConstPStr text) {
    return text ? std::string(reinterpret_cast<const char*>(text + 1), text[0]) : std::string();
}
// Null and empty are treated alike, so callers can join or compare the result without a test for
// null.
std::string OrElse(const char* text, const char* otherwise) {
    return text && *text ? text : otherwise;
}

// Replaces each % sign, with the letter behind it, by the next value.
std::string FillIn(std::string format, std::initializer_list<std::string> values) {
    // The search goes on behind each inserted value, so a % sign inside a value is not taken for a
    // place to fill. "a %d b %s" with "2" and "[3]" becomes "a 2 b %s" with the search at 3, then
    // "a 2 b [3]". Values left over when no sign remains are dropped.
    size_t at = 0;
    for (const std::string& value : values) {
        at = format.find('%', at);
        if (at == std::string::npos) break;
        format.replace(at, 2, value);
        at += value.size();
    }
    return format;
}

// Text 130 goes with a count of one and 131 with other counts, 0 included.
std::string Counted(int32_t name, uint32_t count) {
    return Name(name) + " " + std::to_string(count) + " " + Name(count == 1 ? 130 : 131);
}

// Describes a size: "V0" for any size, "F3" for a fixed one, "B7" for a bound.
std::string SizeText(int32_t code) {
    // The variable code must be sorted out first; the line below would show it as fixed or
    // bounded, with a limit.
    if (code == TDArrayBaseImp::kVariable) return "V0";
    return (TDArrayBaseImp::IsFixed(code) ? "F" : "B") + std::to_string(TDArrayBaseImp::Limit(code));
}

// The result can be null: both callers test it before they read names from the id.
const TDUserDefinedOMIdImp* UserDefinedId(const TDImpPtr& refnum) {
    const TDOMIdRead<TDUserDefinedOMIdImp> id(GetOMIdPtr(refnum));
    return id.Get();
}

// A failure throws and so ends the whole visit, which means that AppendText adds nothing to the
// caller's text.
std::string ContentsOf(const QxVariant& value) {
    constexpr int32_t kAllInside = 3;
    AutoDSHandle<LStrHandle> text;
    if (const MgErr err = QxVariantGetContentsAsText(&value, kAllInside, text.Var())) ThrowMgErr(err, "a tag's value");
    return std::string(reinterpret_cast<const char*>((*text)->str), static_cast<size_t>((*text)->cnt));
}

// Declared ahead because the details visitor calls it for the type inside an id, while its body
// needs the finished visitor.
std::string DetailsOf(const TDImpPtr& type);

// Makes the name line of a type. Visits add to the end of the text, so one visit can call another
// in the middle of its own line, as VisitRefnum does for a tag type.
class GetHeapChkStringVisitor final : public TDVisitor {
public:
    std::string text;

    void VisitTD(const TDRead<TDImp>& td) override { text += NameOf(td); }

    // The name is a format with places for the number of dimensions and for the sizes: limits 2
    // and 3 give the values "2" and "[2][3]". Whether a limit is fixed or a bound is not shown
    // here; SizeText tells that in the details.
    void VisitArrayBase(const TDRead<TDArrayBaseImp>& td) override {
        constexpr size_t kMost = 255;
        std::string sizes;
        for (int32_t code : td->Dims()) sizes += "[" + std::to_string(TDArrayBaseImp::Limit(code)) + "]";
        std::string line = FillIn(NameOf(td), {std::to_string(td->NumDims()), sizes});
        // A line of 300 characters keeps its first 252 and gets three dots, 255 in all. The
        // interface mark is put in front afterwards and does not count.
        if (line.size() >= kMost) line.replace(kMost - 3, std::string::npos, "...");
        text += (td.IsArrayInterface() ? "[Interface] " : "") + line;
    }
    void VisitBlock(const TDRead<TDBlockImp>& td) override { text += Name(20) + " " + std::to_string(td.BlockSize()); }
    void VisitAlignedBlock(const TDRead<TDAlignedBlockImp>& td) override {
        text += Name(134) + " " + std::to_string(td.BlockSize());
    }
    void VisitRepeatedBlock(const TDRead<TDRepeatedBlockImp>& td) override { text += Counted(20, td.RepeatCount()); }
    void VisitCluster(const TDRead<TDClusterImp>& td) override { text += Counted(21, td.NumElts()); }

    void VisitQXObjRefnum(const TDRead<TDQXObjRefnumImp>& td) override {
        const TDOMIdRead<TDQXObjOMIdImp> id(td->OMId());
        // The order matters: a refnum that answers one of the queries gets a fixed text even if
        // its class has a name, and the third query wins over the first.
        if (td->QXObjRefnumQuery3())
            text += Name(td->QXObjRefnumOMIdQuery() ? 49 : 48);
        else if (td->QXObjRefnumQuery1())
            text += Name(47);
        else if (const char* const name = id ? QXObjClassName(id->ClassID()) : nullptr)
            text += std::string(name) + " " + Name(kRefnumName);
        else
            text += NameOf(td);
        // The naming above copes with an empty id, but everything below reads from it.
        if (!id) return;
        if (const uint32_t code = id->LibraryCode()) {
            // The code is four characters packed into a number, shown in the order its bytes have
            // in memory.
            text += "\nExternal Class = " + std::string(reinterpret_cast<const char*>(&code), 4);
            std::string name;
            // A class name that cannot be turned into text only loses its line; in
            // VisitUDClassInst the same failure ends the whole description.
            if (!id->ClassName().ToString(&name) && !name.empty()) text += "\nExternal Class Name = " + name;
        }
        if (!id->GetElementTD() && td->QXObjRefnumQuery1()) text += "\n" + Name(129);
    }

    void VisitFunction(const TDRead<TDFunctionImp>& td) override {
        char pane[16];
        snprintf(pane, sizeof pane, "<0x%x>", FunctionPaneInfo(td).Raw());
        text += Name(FunctionFlags(td) & kFunctionFlagBit8 ? 25 : 24) + pane;
        if (!FunctionThrallMapSize(td)) return;
        // Room for a length byte and the 255 characters it can count at most, as Text reads them.
        uint8_t thralls[256];
        FunctionThrallText(td, thralls);
        text += "\n" + Text(thralls);
    }

    void VisitMeasureData(const TDRead<TDMeasureDataImp>& td) override {
        constexpr int32_t kFlavorNames = 18500;
        text += GetAppIndString(kFlavorNames, td->GetFlavor());
    }

    void VisitBasicNumeric(const TDRead<TDBasicNumericImp>& td) override {
        // Codes up to 30 lose bit 0x10, so two codes that differ only in that bit share a name:
        // 0x15 and 0x05 both give text 5. Higher codes are used as the index unchanged.
        text += Name(td->TypeCode() <= 30 ? td->TypeCode() & ~0x10 : td->TypeCode());
        if (td->HasEnum()) {
            const TDEnumImpPtr items = td.GetEnum();
            text += " " + Name(51) + " {";
            for (uint32_t i = 0; i < items->NumItems(); i++) text += (i ? ", " : "") + Text(items->ItemName(i));
            text += "}";
        } else if (td->HasUnits()) {
            text += " [" + UnitsToText(td.GetUnits()->Units()) + "]";
        }
    }

    void VisitFixedPoint(const TDRead<TDFixedPointImp>& td) override {
        char numbers[160];
        // An unsigned number of 16 bits, 8 of them whole, with its full range gives ",16,8>
        // [0,255.996]:0.00390625". %g keeps six significant digits, so the limits shown can be
        // rounded.
        snprintf(numbers, sizeof numbers, ",%u,%d> [%g,%g]:%g", td.NumBits(), td.IntegerWordLength(),
                 td.RangeMin().ToDouble(), td.RangeMax().ToDouble(), td.RangeDelta().ToDouble());
        text += "(" + Name(267) + " " + (td->IncludesOverflow() ? "ov? " : "") + "<" +
                (td.IsSigned() ? GetAppIndString(5017, 2) : "+") + numbers;
    }

    void VisitUDClassInst(const TDRead<TDUDClassInstImp>& td) override {
        std::string name;
        if (const MgErr err = GetTDQualifiedName(td->OMId()).ToString(&name)) ThrowMgErr(err, "naming a class");
        text += name + " [" + Name(262) + "]";
    }

    void VisitUserDefinedTagRefnum(const TDRead<TDUserDefinedTagRefnumImp>& td) override {
        const TDUserDefinedOMIdImp* id = UserDefinedId(td);
        // TypeName can be null, which strcmp must not get; OrElse makes it an empty text.
        if (id && !std::strcmp(OrElse(id->TypeName(), "").c_str(), "Variable"))
            AppendVariable(td, *id);
        else
            VisitRefnum(TDRead<TDRefnumImp>(td));
    }

    // Gives "class (type)" or, with a tag type, "class (type,tag)". Name 41 is replaced by the
    // plain refnum name and ends the description; a refnum without an id shows just its own name.
    void VisitRefnum(const TDRead<TDRefnumImp>& td) override {
        constexpr int32_t kSomeRefnum = 41;
        const TDUserDefinedOMIdImp* id = UserDefinedId(td);
        const int32_t name = GetHelpStringIndex(td);
        if (name == kSomeRefnum || !id) {
            text += Name(name == kSomeRefnum ? kRefnumName : name);
            return;
        }
        const std::string known = OMClassText(td->OMId());
        text += (known.empty() ? OrElse(id->ClassName(), "<no class>") : known) + " (" +
                OrElse(id->TypeName(), "<no type>");
        if (id->GetTagTD()) {
            text += ",";
            // The same visitor goes on, so the tag type's line lands between the comma and the
            // closing bracket.
            id->GetTagTD().Accept(*this);
        }
        text += ")";
    }

    void VisitString(const TDRead<TDStringImp>& td) override { AppendString(td->StringKind(), 239, 240, 19); }
    void VisitSubString(const TDRead<TDSubStringImp>& td) override { AppendString(td->StringKind(), 241, 242, 42); }
    void VisitUserDefinedTag(const TDRead<TDUserDefinedTagImp>& td) override {
        const std::string name = Text(td->ClassName());
        text += name.empty() ? "<no tag class>" : name;
    }

private:
    // The last three numbers are indexes of the names for a fixed, a bounded and a variable
    // length. While the dimension check is switched off, a string is named as variable whatever
    // its code says.
    void AppendString(int32_t code, int32_t fixed, int32_t bounded, int32_t variable) {
        if (!gTDSwitches.arrayDimCheckEnabled || code == TDStringBaseImp::kVariable)
            text += Name(variable);
        else
            text += FillIn(Name(TDArrayBaseImp::IsFixed(code) ? fixed : bounded),
                           {std::to_string(TDArrayBaseImp::Limit(code))});
    }

    void AppendVariable(const TDImpPtr& type, const TDUserDefinedOMIdImp& id) {
        constexpr size_t kMost = 254;
        constexpr int32_t kNothing = 0, kUserDefinedName = 237, kAccessTexts = 34175, kTimeTexts = 34174;
        const int32_t index = GetHelpStringIndex(id.GetTagTD());
        std::string line = index != kNothing && index != kUserDefinedName
                               ? Name(index)
                               : OrElse(id.ClassName(), "") + " [" + OrElse(id.TypeName(), "") + "]";
        const VariableUse use = GetVariableUse(type);
        // Read texts begin at index 1 of the list and write texts at 4, so use.read must stay
        // below 3, or a write text would be shown for it.
        const std::string parts[] = {GetAppIndString(kAccessTexts, use.read + 1),
                                     GetAppIndString(kAccessTexts, use.write + 4), GetAppIndString(kTimeTexts, 1)};
        const bool hasTime = use.readsTime && OrElse(id.ClassName(), "") != "IOVariableContainer";
        // A part that would push the line past 254 is left out whole, and a shorter one after it
        // may still fit. With 240 characters in the line, a part of 12 fits (240 + 12 + 2 = 254)
        // and one of 13 does not.
        for (size_t i = 0; i < (hasTime ? 3 : 2); i++)
            if (line.size() + parts[i].size() + 2 <= kMost) line += ", " + parts[i];
        // The beginning of the line is not measured above, so it is cut here if it is too long by
        // itself.
        text += line.substr(0, kMost);
    }
};

class GetHeapChkDetailsStringVisitor : public TDVisitor {
public:
    std::string text;

    void VisitTD(const TDRead<TDImp>&) override {}
    void VisitArrayDataPtr(const TDRead<TDArrayDataPtrImp>& td) override {
        // The visited object points to the array type, and the sizes are read through that
        // pointer. A variable size and a fixed one of 3 give "[V0, F3]".
        const auto& array = static_cast<const TDArrayBaseImp&>(*static_cast<const TDImpPtr&>(td));
        std::string sizes;
        for (int32_t code : array.Dims()) sizes += (sizes.empty() ? "[" : ", ") + SizeText(code);
        text += sizes + "]";
    }
    void VisitStringBase(const TDRead<TDStringBaseImp>& td) override { text += "[" + SizeText(td->StringKind()) + "]"; }
    // The empty visits keep these kinds away from the visits of their bases, which would add a
    // size or a kind number.
    void VisitString(const TDRead<TDStringImp>&) override {}
    void VisitSubString(const TDRead<TDSubStringImp>&) override {}
    void VisitAutoRefnum(const TDRead<TDAutoRefnumImp>&) override {}
    void VisitMeasureData(const TDRead<TDMeasureDataImp>& td) override {
        text += "[" + std::to_string(td->GetFlavor()) + "]";
    }
    void VisitRefnum(const TDRead<TDRefnumImp>& td) override { text += "(" + std::to_string(td->RefnumKind()) + ")"; }
    void VisitRCRefnum(const TDRead<TDRCRefnumImp>& td) override { AppendId(td->OMId()); }
    void VisitUDRefnum(const TDRead<TDUDRefnumImp>& td) override {
        text += "\n  omid typeName=" + OrElse(OMIdTypeName(td->OMId()), "<no type>");
        AppendId(td->OMId());
    }
    void VisitUDClassInst(const TDRead<TDUDClassInstImp>& td) override {
        char context[40];
        snprintf(context, sizeof context, "ctxt=%llx", static_cast<unsigned long long>(td->GetContext()));
        text += context;
        // The context that stands for all others has a fixed name and is not looked up. A context
        // without a name shows its number alone.
        const std::string name = td->GetContext() == TDUDClassInstOMIdImp::kAnyContext
                                     ? "kUnionOfAllContexts"
                                     : ContextNameText(td->GetContext());
        if (!name.empty()) text += "(" + name + ")";
    }
    void VisitPolyVI(const TDRead<TDPolyVIImp>& td) override {
        constexpr int64_t kEpoch = 2082844800;  // seconds from 1904 to 1970
        // Done in 64 bits, because a stamp before 1970 gives a negative number. A stamp of
        // 2082844800 gives 0, the start of 1970 in UTC, which localtime_r then turns into local
        // time.
        const time_t time = int64_t{td->GetTimeStamp()} - kEpoch;
        tm local;
        // The date starts out empty, so when localtime_r fails the brackets behind the number stay
        // empty.
        char date[80] = "", line[120];
        if (localtime_r(&time, &local)) strftime(date, sizeof date, "%a, %b %d, %Y %r", &local);
        snprintf(line, sizeof line, "[0x%x (%s)]", td->GetTimeStamp(), date);
        text += line;
    }
    void VisitTagBase(const TDRead<TDTagBaseImp>& td) override {
        text += "\n  tag type=" + NameOf(td) + "\n  tag userData=";
        const QxVariant* data = td->UserData();
        text += data && !data->IsEmpty() ? ContentsOf(*data) : "<none>";
    }
    void VisitUserDefinedTag(const TDRead<TDUserDefinedTagImp>& td) override {
        // This visit takes the place of VisitTagBase, so the lines common to tags have to be asked
        // for here.
        VisitTagBase(TDRead<TDTagBaseImp>(td));
        const std::string name = Text(td->ClassName());
        const std::string kind = name.empty() ? name : OMKindText(TDSetOMIdFromKind(kTagTypeKind, name.c_str(), ""));
        text += "\n  tag class=" + (name.empty() ? "<no tag class>" : name) +
                "\n  tag generic type=" + (kind.empty() ? "<class mgr not found>" : kind);
    }
    void VisitDotNetRefnum(const TDRead<TDDotNetRefnumImp>& td) override {
        const TDOMIdRead<TDDotNetOMIdImp> id(td->OMId());
        text += id && id->Type() ? "Name: " + id->Type()->TypeName() + " " + ContextNameText(id->GetContext())
                                 : "Dynamic Type";
    }

private:
    // DetailsOf starts a new visitor for the tag type, so ids nested in one another unfold level
    // by level.
    void AppendId(const TDOMIdImpPtr& id) {
        text += "\n  omid className=" + OrElse(IOClassName(id), "<no class>");
        text += DetailsOf(TagTDOf(id));
    }
};

std::string DetailsOf(const TDImpPtr& type) {
    GetHeapChkDetailsStringVisitor visitor;
    type.Accept(visitor);
    return visitor.text;
}

// Passes on the details of a few kinds and adds nothing for those that end in VisitTD. DetailsOf
// dispatches on the type again, so a type that arrives here by the visit of its base still gets
// its own, more specific details.
class GetHeapChkFullStringVisitor final : public TDVisitor {
public:
    std::string text;

    void VisitTD(const TDRead<TDImp>&) override {}
    void VisitRCRefnum(const TDRead<TDRCRefnumImp>& td) override { text += DetailsOf(td); }
    void VisitTagBase(const TDRead<TDTagBaseImp>& td) override { text += DetailsOf(td); }
    void VisitDotNetRefnum(const TDRead<TDDotNetRefnumImp>& td) override { text += DetailsOf(td); }
};

// The visitor needs a default constructor and a public text. That text is added only after the
// whole visit has succeeded, so a visit that throws leaves the caller's text as it was.
template <class Visitor>
MgErr AppendText(const TDImpPtr& type, LStrHandle* text) {
    if (!text) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        Visitor visitor;
        type.Accept(visitor);
        return LHStrAppendCStr(text, visitor.text.c_str());
    });
}

// Describes how a function uses one of its terminals.
std::string LabelOf(const TDImpPtr& function, uint32_t index) {
    const TDImpPtr& type = GetEltTDR(function, index);
    const uint32_t flags = FunctionPtabEntry(function, index);
    // Both numbers are split over two fields of the flags. The group has bits 5 to 7 and, above
    // them, bits 13 and 14: 0x2020 gives 1 + 8 = 9. The partner has bits 0 to 4 and, above them,
    // bits 18 to 21: 0x40003 gives 3 + 32 = 35.
    const uint32_t group = (flags >> 5 & 7) + 8 * (flags >> 13 & 3), partner = (flags & 31) | (flags >> 18 & 15) << 5;
    char start[64];
    snprintf(start, sizeof start, "#%u [0x%08x], grp %u: ", index, flags, group);
    std::string label = start;
    label += type.IsGeneric() ? "Generic " : type.ContainsGeneric() ? "SemiGeneric " : "";
    label += ' ';
    if (flags & kPtabOutput) {
        label += flags & kPtabDynamic ? "dynamic output parm  " : "output parm  ";
        // Without the in-place flag, a partner of 0 means that there is none. With it, 0 is a
        // terminal like the others, and a terminal that names itself has a constant value.
        if (!(flags & kPtabInPlace))
            label += partner ? "; inplaceref to #" + std::to_string(partner) : "";
        else if (partner != index)
            label += "; inplace to #" + std::to_string(partner);
        else
            label += "; constant valued";
    } else {
        // The order decides: a void input is unused whatever its flags say, and recommended wins
        // over required.
        if (type.IsVoid())
            label += "unused connection";
        else if (flags & kPtabRecommended)
            label += "recommended input parm";
        else if (flags & kPtabRequired)
            label += flags & kPtabDynamic ? "dynamic dispatch input parm" : "required input parm";
        else
            label += "optional input parm";
        label += flags & kPtabOverwritten ? "; overwritten" : "; constant";
        label += flags & kPtabSlice ? "; slice" : IsSliceableTDR(type) ? "; handle" : "";
        if (flags & kPtabResized) label += "; resized";
    }
    if (!FunctionThrallMapSize(function)) return label + " no thrall map,";
    const uint16_t *thrall = nullptr, *end = nullptr;
    FunctionThrallList(function, index, &thrall, &end);
    // Equal pointers mean an empty list. Entries 2 and 5 come out as thrall:"2 5 ", with a blank
    // behind each number.
    if (thrall == end) return label + ", no thrall,";
    label += ", thrall:\"";
    for (; thrall != end; thrall++) label += std::to_string(*thrall) + " ";
    return label + "\",";
}

// Lists the direct parts of one type; their own parts take further calls. The mode thins out the
// list: kHeapChkShort leaves out repeated blocks, the elements of clusters and container refnums,
// and the type inside measure data comes only with kHeapChkDetails.
class GetHeapChkSubElementsVisitor final : public TDVisitor {
public:
    GetHeapChkSubElementsVisitor(std::vector<HeapChkSubElement>* out, uint32_t mode, int32_t offset)
        : m_out(*out), m_mode(mode), m_offset(offset) {}

    void VisitTD(const TDRead<TDImp>&) override {}
    void VisitSingleContainer(const TDRead<TDSingleContainerImp>& td) override { Add(GetEltTDRFromContainer(td), 0); }
    void VisitTypeBlock(const TDRead<TDTypeBlockImp>& td) override { Add(GetEltTDRFromContainer(td), -1); }
    void VisitRepeatedBlock(const TDRead<TDRepeatedBlockImp>& td) override {
        const TDImpPtr& element = GetEltTDRFromContainer(td);
        if (m_mode == kHeapChkShort || !td.RepeatCount()) return;
        // One entry stands for all repeats, at the caller's offset moved on to the element's
        // alignment.
        Add(element, static_cast<int32_t>(element.AlignOffset(static_cast<uint32_t>(m_offset))));
    }
    void VisitCluster(const TDRead<TDClusterImp>& td) override {
        if (m_mode == kHeapChkShort) return;
        for (uint32_t i = 0; i < td.NumElts(); i++) {
            const TDImpPtr& element = GetEltTDR(td, i);
            Add(element, m_offset);
            m_offset += static_cast<int32_t>(element.DataSize());
        }
    }
    void VisitMeasureData(const TDRead<TDMeasureDataImp>& td) override {
        if (m_mode == kHeapChkDetails) Add(td->EltTD(), -1);
    }
    void VisitContainerRefnum(const TDRead<TDContainerRefnumImp>& td) override {
        if (m_mode != kHeapChkShort) Add(td->ElementTD(), -1);
    }
    void VisitQXObjRefnum(const TDRead<TDQXObjRefnumImp>& td) override {
        if (td->ElementTD()) Add(td->ElementTD(), -1);
    }
    void VisitMapCollection(const TDRead<TDMapCollectionImp>& td) override {
        Add(GetEltTDR(td, 0), 0);
        Add(GetEltTDR(td, 1), 0);
    }
    void VisitFunction(const TDRead<TDFunctionImp>& td) override {
        // Terminals are the only parts with a label. The mode is not asked, so a short list has
        // them too.
        for (uint32_t i = 0; i < td.NumElts(); i++) m_out.push_back({GetEltTDR(td, i), LabelOf(td, i), -1});
    }

private:
    void Add(const TDImpPtr& type, int32_t offset) { m_out.push_back({type, "", offset}); }
    // This is the caller's own list, so parts already added stay there when a later step throws.
    std::vector<HeapChkSubElement>& m_out;
    const uint32_t m_mode;
    // Starts as the caller's offset and moves on in VisitCluster, so a visitor serves for one type
    // only.
    int32_t m_offset;
};

}  // namespace

MgErr GetHeapChkString(const TDImpPtr& type, LStrHandle* text) {
    return AppendText<GetHeapChkStringVisitor>(type, text);
}
MgErr GetHeapChkDetailsString(const TDImpPtr& type, LStrHandle* text) {
    return AppendText<GetHeapChkDetailsStringVisitor>(type, text);
}
MgErr GetHeapChkFullString(const TDImpPtr& type, LStrHandle* text) {
    return AppendText<GetHeapChkFullStringVisitor>(type, text);
}

MgErr GetHeapChkSubElements(const TDImpPtr& type, std::vector<HeapChkSubElement>* elements, uint32_t mode,
                            int32_t offset) {
    // The list must not be null, since the visitor binds a reference to it. New parts go behind
    // those already there.
    return TryMgErr([&] {
        GetHeapChkSubElementsVisitor visitor(elements, mode, offset);
        type.Accept(visitor);
    });
}

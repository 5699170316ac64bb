// Reads variants from XML text. Their type is only known from the text: it is first inferred from the names of the
// elements, and then the value is read.
#include <algorithm>
#include <cstring>

#include "UDClass/UDClassXML.h"
#include "data/MeasurementData.h"
#include "data/SavedNumbers.h"
#include "data/XMLDataFormat.h"
#include "data/XMLDataReader.h"
#include "mgcore/Numerics.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDUDClassInst.h"

using std::string_view;

namespace {

// ReadTypeBody counts the Dimsize elements of an array and refuses zero or more than this many
// with kErrXMLBadNumber.
constexpr size_t kMostDims = 64;

// The name goes on a copy, because the type passed in may be a shared one such as GetVoidTDR(). An
// empty name still needs the copy when the type has a name, which must then disappear.
TDImpPtr Named(const TDImpPtr& type, const std::string& name) {
    if (name.empty() && !type.HasName()) return type;
    const TDImpPtr copy = type.StrippedCopy();
    copy.SetName(name);
    return copy.Canonical();
}

// True for a set or a map of void. It is the type of an empty one, whose text doesn't tell the type of its elements.
bool HoldsNothing(const TDImpPtr& type) {
    // For a map the key alone is tested: ReadTypeBody makes the type of an empty map with void for
    // both key and value.
    return (type.IsSetCollection() && GetEltTDRFromContainer(type).IsVoid()) ||
           (type.IsMapCollection() && GetEltTDR(type, 0).IsVoid());
}
// True when the type isn't final: the next value in the same place may tell more. Objects there may have different
// classes.
bool IsOpen(const TDImpPtr& type) {
    return type.Traverse([](const TDImpPtr& node) { return int32_t{HoldsNothing(node) || node.IsUDClassInst()}; },
                         [](const TDImpPtr& node) { return !node.IsRefnum(); });
}
// Merges what a later value tells into the type found so far. The result is the first type itself
// when it is final, when either type is null or when the type codes differ. For example, an array
// holds clusters with a set: the first set is empty, the second holds I32. The recursion goes
// through the cluster to its set, finds it holding void and takes the set of I32 instead.
TDImpPtr Completed(const TDImpPtr& type, const TDImpPtr& other) {
    if (!type || !other || type.TypeCode() != other.TypeCode() || !IsOpen(type)) return type;
    if (HoldsNothing(type)) return other;
    // Two objects get the class common to both, under the name of the first.
    if (type.IsUDClassInst())
        return other.IsUDClassInst() ? Named(CommonUDClassInstTD(type, other), PStrToStdString(type.GetName())) : type;
    // The members are replaced in a copy, since the type passed in is canonical and may be in use
    // elsewhere.
    const TDImpPtr copy = type.StrippedCopy();
    const auto part = [&](uint32_t i) { return Completed(GetEltTDR(type, i), GetEltTDR(other, i)); };
    if (type.IsMapCollection()) {
        SetMapKeyTD(copy, part(0));
        SetMapValueTD(copy, part(1));
    } else if (!type.IsCluster()) {
        // Arrays and sets have a single element type.
        copy.SetEltTD(Completed(GetEltTDRFromContainer(type), GetEltTDRFromContainer(other)));
    } else if (type.NumElts() == other.NumElts()) {
        // The copy begins with the old elements, so they are removed before the completed ones are
        // appended in the same order. Clusters with different numbers of elements skip this step
        // and keep the first type.
        copy.ClearEltTDs();
        for (uint32_t i = 0; i < type.NumElts(); i++) copy.AppendEltTD(part(i));
    }
    return copy.Canonical();
}

}  // namespace

void XMLDataReader::ReadVariant(QxVariant** variant, const QxVariant* prototype, const XMLElementName& element,
                                size_t start) {
    // The old value and the old attributes go first, so a variant that is used again keeps nothing
    // of them. An element without contents therefore leaves a void variant without attributes.
    if ((m_error = QxVariantAllocateIfNeeded(variant)) || (m_error = (*variant)->SetToVoid())) return;
    (*variant)->ClearAttributes();
    if (element.typeCode != kTCVariant) {  // a plain value in place of a variant
        // Back to the start of the element, because ReadContents has to see its tag again to find
        // the type.
        m_cursor = start;
        return ReadContents(**variant, prototype);
    }
    TagKind kind;
    // An end tag right here means an empty variant. Otherwise the contents come first and the
    // attributes after them; the order is part of the form.
    if (!PeekTag("QxVariant", &kind) || kind != kEndTag) {
        ReadContents(**variant, prototype);
        ReadAttributes(**variant, prototype);
    }
    ExpectTag("QxVariant", kEndTag);
}

// Reads the value inside a variant. With a prototype its type is used; without one the text is
// read twice, once for the type and once for the data. A prototype that holds void tells no type
// and counts as none.
void XMLDataReader::ReadContents(QxVariant& variant, const QxVariant* prototype) {
    if (prototype && (!prototype->Type() || prototype->Type().IsVoid())) prototype = nullptr;
    TagKind kind;
    // A Default element holds just a name and no value. The variant keeps the void that
    // ReadVariant has set.
    if (PeekTag("Default", &kind) && (kind == kStartTag || prototype)) {
        if (ExpectTag("Default", kStartTag) && ReadNameElement()) ExpectTag("Default", kEndTag);
        return;
    }
    QXDataPtr value{prototype ? prototype->Type() : TDImpPtr()};
    if (!prototype) {
        const size_t start = m_cursor;
        // The element isn't passed over, as the cursor goes back in any case: ReadData must begin
        // at the same tag from which the type was inferred.
        value.type = ReadType(false);
        m_cursor = start;
    }
    if (m_error) return;
    m_error = value.Allocate();
    if (!m_error && !ReadData(value.type, value.data, prototype ? prototype->Data() : nullptr)) {
        QxVariant::SetOptions options;
        options.swap = true;
        m_error = variant.SetContents(value.data, value.type, options);
    }
    // Also reached when Allocate, ReadData or SetContents has failed, so the temporary value is
    // released on these paths too. The return above comes before anything is allocated.
    if (value.data) value.Dispose();
}

// Reads pairs of a name and a variant up to the end tag. The Attributes element may be missing,
// which is no error.
void XMLDataReader::ReadAttributes(QxVariant& variant, const QxVariant* prototype) {
    if (m_error || !PeekTag("Attributes") || !ExpectTag("Attributes", kStartTag)) return;
    static const QxVariant::Attributes kNone;
    const QxVariant::Attributes& prototypes = prototype ? prototype->GetAttributes() : kNone;
    // Prototypes are therefore matched by position and not by name. With two prototypes and three
    // attributes in the text, the third attribute is read without one.
    auto sample = prototypes.begin();  // attributes always have the same order
    while (!m_error && !PeekTag("Attributes")) {
        std::string name;
        if (!ReadNameElement(&name)) return;
        // ReadVariant accepts a plain value in place of a variant, but an attribute has to be a
        // QxVariant element.
        if (!PeekTag("QxVariant")) return SetError(kErrXMLWrongElement);
        QXLocalValue value(GetVariantTDR());
        const void* const valuePrototype = sample != prototypes.end() ? &(sample++)->second : nullptr;
        if (ReadData(value.type, value.data, valuePrototype)) return;
        bool replaced = false;
        m_error = variant.SetAttribute(name, value.data, value.type, &replaced);
        // A name that occurs twice in one list is an error: SetAttribute then reports that it has
        // replaced the earlier value.
        if (!m_error && replaced) m_error = kErrXMLBadNumber;
    }
    ExpectTag("Attributes", kEndTag);
}

// ---- Types

TDImpPtr XMLDataReader::ReadType(bool passOver) {
    // Infers the type of the element at the cursor. With passOver the cursor ends behind the
    // element, so that the next one can be read; without it the cursor stays wherever the type
    // became known.
    const Nesting nesting(*this);
    const XMLElementName* const element = ReadTypeTag();
    std::string name;
    if (!element || !ReadNameElement(&name)) return {};
    const TDImpPtr type = ReadTypeBody(*element, name);
    if (m_error) return {};
    // ReadTypeBody may also answer null without setting an error, when a type couldn't be made.
    // That counts as lack of memory, so a null type comes with an error.
    if (!type) return SetError(kErrNoMemory), TDImpPtr();
    if (!passOver) return type;
    // ReadTypeBody often stops early: an array of 1000 numbers is read up to its first one.
    // Elements that can hold others of the same name need SkipToEnd, because the first matching
    // end tag may belong to an inner element.
    switch (element->typeCode) {
        case kTCArray:
        case kTCCluster:
        case kTCVariant:
        case kTCMeasureData:
        case kTCRefnum:
        case kTCSet:
        case kTCMap:
            SkipToEnd(element->Name());
            break;
        default: {  // such elements contain no others
            const size_t end = Find(element->endTag);
            if (end == npos) return SetError(kErrXMLNoEndTag), TDImpPtr();
            m_cursor = end + element->endTag.size();
        }
    }
    return m_error ? TDImpPtr() : type;
}

// Infers the one type shared by the members of an array or a set. It reads on while the type is
// open: after two empty sets and a set of I32 it stops at the third member. Objects stay open, so
// their members are read up to the end of the container.
TDImpPtr XMLDataReader::ReadMemberType() {
    TDImpPtr type = ReadType();
    // An end tag as the next tag means that no member is left. The minimum is needed because
    // substr throws for npos, which Find answers when there is no further tag.
    const auto isAtEnd = [this] { return Text().substr(std::min(Find("<"), Text().size())).starts_with("</"); };
    while (type && !m_error && IsOpen(type) && !isAtEnd()) type = Completed(type, ReadType());
    return m_error ? TDImpPtr() : type;
}

// Finds the type from the element's code, and from its contents where the code isn't enough. It
// begins behind the name and leaves the end tag of the element unread.
TDImpPtr XMLDataReader::ReadTypeBody(const XMLElementName& element, const std::string& name) {
    const auto fail = [this](MgErr err) {
        SetError(err);
        return TDImpPtr();
    };
    // An empty array has an element without a value, which tells the type.
    const auto hasNoValue = [&] {
        TagKind kind;
        return PeekTag(element.Name(), &kind) && kind == kEndTag;
    };
    const uint16_t code = element.typeCode;
    int32_t count = 0;
    string_view text;
    switch (code) {
        case kTCVoid: return Named(GetVoidTDR(), name);
        case kTCBoolean: return Named(GetBooleanTDR(), name);
        case kTCString: return Named(GetStringTDR(), name);
        case kTCPath: return Named(GetPathTDR(), name);
        case kTCVariant:
            return Named(GetVariantTDR(), name);
        case kTCCluster: return ReadClusterType(name);
        case kTCMeasureData: {
            // Without a flavor, or with one that has no class, the type can't be told from the
            // text.
            IMDTBase* const kind = element.flavor ? GetMDTClass(element.flavor) : nullptr;
            return kind ? Named(kind->GetTDR(), name) : fail(kErrNotInVariants);
        }
        case kTCEnumUInt8: case kTCEnumUInt16: case kTCEnumUInt32: {
            // The enum codes follow each other in the same order as those of the unsigned numbers,
            // so the distance from kTCEnumUInt8 picks the number type: kTCEnumUInt16 gives
            // kTCUInt16.
            const TDImpPtr type = MakeNumericTD(static_cast<uint16_t>(code - kTCEnumUInt8 + kTCUInt8), name.c_str());
            const TDEnumImpPtr items = type.GetEnum();
            // The second form is an empty tag, which stands for an item without text.
            while (PeekTag("Choice") || PeekTag("Choice/")) {
                if (!ReadPlainElement("Choice", true, &text)) return {};
                const std::string item = DecodeXMLEntities(text);
                if (const MgErr err = items->AppendItem(item.data(), item.size())) return fail(err);
            }
            // Without any Choice the type stays a plain unsigned number.
            if (items->NumItems()) type.SetEnum(items);
            return type.Canonical();
        }
        case kTCArray: {
            // Just the number of Dimsize elements matters for the type; ReadData reads the sizes
            // themselves later. Two of them, say with 2 and 3, give nDims = 2.
            uint32_t nDims = 0;
            for (; PeekTag("Dimsize"); nDims++)
                if (!ReadPlainElement("Dimsize", false, &text)) return {};
            if (!nDims || nDims > kMostDims) return fail(kErrXMLBadNumber);
            const TDImpPtr item = ReadMemberType();
            return item ? MakeArrayTD(nDims, item, name.c_str()) : TDImpPtr();
        }
        case kTCFixedPoint: {
            uint32_t wordLength;
            int16_t integerLength;
            bool isSigned;
            if (hasNoValue()) return Named(GetFixedPointTDR(), name);
            if (!ReadFixedPointFormat(&wordLength, &integerLength, &isSigned)) return {};
            // The limits are checked before SetEncoding gets the values: 1 to 64 bits for the
            // word, and the range of TDFixedPointImp for the integer part.
            if (!wordLength || wordLength > 64 || integerLength < TDFixedPointImp::kMinIntegerWordLength ||
                integerLength > TDFixedPointImp::kMaxIntegerWordLength)
                return fail(kErrXMLBadNumber);
            const TDWFixedPoint type = MakeFixedPointTD(name.c_str());
            type->SetEncoding(isSigned, static_cast<int32_t>(wordLength), integerLength);
            return type.Canonical();
        }
        case kTCRefnum: {
            if (element.Name() != "Object") return fail(kErrNotInVariants);
            uint8_t className[256], packed[256];
            QualifiedName qualified;
            // An object that names no class gets the root class. The end tag may come at once or
            // behind the number of levels, hence the two tests.
            if (hasNoValue() || (!XMLReadNumLevelsElement(*this) && hasNoValue()))
                return Named(GetRootUDClassInstTD(), name);
            XMLReadClassElement(*this, className);
            if (m_error) return {};
            if (!className[0]) return fail(kErrXMLBadNumber);
            // className is a Pascal string: its length is in byte 0 and its text begins at byte 1.
            // The class is then looked up in the context of the reader.
            MgErr err = qualified.SetFromString({reinterpret_cast<char*>(className + 1), className[0]});
            if (!err) err = QualifiedNameToPackedPStr(qualified, packed);
            return err ? fail(err) : MakeUDClassInstTD(0, m_context, packed, name.empty() ? nullptr : name.c_str());
        }
        case kTCSet: {
            if (!hasNoValue() && !ReadCount("NumElts", &count)) return {};
            // An empty set gets void as its member, which HoldsNothing recognizes, so that a later
            // set in the same place can complete the type.
            const TDImpPtr member = count ? ReadMemberType() : GetVoidTDR();
            return member ? MakeSetTD(member, name.c_str()) : TDImpPtr();
        }
        case kTCMap: {
            if (!hasNoValue() && !ReadCount("NumElts", &count)) return {};
            if (!count) return MakeMapTD(GetVoidTDR(), GetVoidTDR(), name.c_str());
            TDImpPtr key, value;
            // Reads pairs until both types are final or no pair is left. With three pairs, where
            // the first value is an empty set and the second a set of I32, the loop ends after the
            // second pair.
            do {
                if (!ExpectTag("KeyValPair", kStartTag)) return {};
                const TDImpPtr nextKey = ReadType(), nextValue = ReadType();
                if (!ExpectTag("KeyValPair", kEndTag)) return {};
                key = key ? Completed(key, nextKey) : nextKey;
                value = value ? Completed(value, nextValue) : nextValue;
            } while (--count && (IsOpen(key) || IsOpen(value)));
            return MakeMapTD(key, value, name.c_str());
        }
        case kTCArrayInterface: return fail(kErrNotInVariants);
        case kTCTag: return fail(kErrXMLNoElement);
        default: return MakeNumericTD(code, name.c_str()).Canonical();
    }
}

// Unlike the members of an array, the elements of a cluster have types of their own, so all of
// them are read and passed over. Their order in the text becomes their order in the type.
TDImpPtr XMLDataReader::ReadClusterType(const std::string& name) {
    int32_t count;
    if (!ReadCount("NumElts", &count)) return {};
    TDWMultiContainer cluster = MakeClusterTD(name.c_str());
    for (int32_t i = 0; i < count; i++) {
        const TDImpPtr element = ReadType();
        if (!element) return {};
        if ((m_error = cluster->AppendEltTD(element))) return {};
    }
    return cluster.Canonical();
}

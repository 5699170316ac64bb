/*
 * Turns typed data into short readable text. AppendDataAsText starts a ValueText, which picks a
 * writer by type code; that writer starts further ValueText objects for the values inside, usually
 * with one level less, so nesting ends at depth 0. All of them append to the same string.
 * VariantText joins a variant's value and its attributes for QxVariantGetContentsAsText and
 * DbgPrintQxVariant. Writers that run out of memory or stack throw std::bad_alloc, so a caller of
 * AppendDataAsText must be ready for it.
 */
#include "data/VariantText.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "QXManager/TimeFormat.h"
#include "UDClass/UDClassInterface.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/NumToText.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StackLeft.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Paths.h"
#include "qxrt/Strings.h"
#include "tdcore/Above.h"
#include "tdcore/GCollection.h"
#include "tdcore/LoadValue.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdutils/TDNumericText.h"
#include "tdutils/Units.h"

namespace {

constexpr int64_t kMostShown = 200;  // the most elements and attributes that are written
constexpr int32_t kWordTexts = 14105, kSetWord = 397, kMapWord = 398;
constexpr int32_t kVariantTexts = 19020, kAttributesText = 1, kElementText = 3;

std::string WithNumber(std::string text, uint64_t number) {
    StdStringReplaceFirst(&text, "%d", std::to_string(number));
    return text;
}
template <class... Values>
void AppendFormat(std::string& text, const char* format, Values... values) {
    // snprintf returns the length that the full text would have had, so the result is limited to
    // the 63 characters that fit in front of the NUL.
    char buffer[64];
    text.append(buffer, std::min<size_t>(sizeof buffer - 1, snprintf(buffer, sizeof buffer, format, values...)));
}
void AppendQuoted(std::string& text, const void* bytes, int64_t length) {
    text += '"';
    if (length > 0) text.append(static_cast<const char*>(bytes), length);
    text += '"';
}
void AppendQuoted(std::string& text, LStrHandle value) {
    // A null handle counts as an empty string and gives just the two quotes.
    AppendQuoted(text, value ? (*value)->str : nullptr, value ? (*value)->cnt : 0);
}

bool IsAggregate(const TDImpPtr& type) {
    return type.IsCluster() || type.IsArrayOrSubArray() || type.IsCollection();
}

// Writes one value. Values inside of it have one level less.
class ValueText {
public:
    // At depth 1, m_inner is 0: a number is still written in full, but a cluster shows just {...}
    // because nothing is left for its elements.
    ValueText(std::string& text, int32_t depth, int32_t mode)
        : m_text(text), m_depth(depth), m_inner(depth - 1), m_mode(mode) {}
    void Append(const TDImpPtr& type, const void* data);

private:
    void AppendInner(const TDImpPtr& type, const void* data) { ValueText(m_text, m_inner, m_mode).Append(type, data); }
    // Noinline, since it needs a large stack frame.
    [[gnu::noinline]] void AppendNumber(const TDImpPtr& type, const void* data, int32_t code) {
        char buffer[2 * kNumTextSize];
        m_text.append(buffer, TDNumericToText(type, data, static_cast<int16_t>(code), buffer, sizeof buffer, '.'));
    }
    void AppendEnum(const TDImpPtr& type, const void* data);
    void AppendFixedPoint(const TDImpPtr& type, const void* data);
    void AppendPath(Path path);
    void AppendRefnum(const TDImpPtr& type, const void* data);
    void AppendCluster(const TDImpPtr& type, const void* data);
    void AppendVariant(const QxVariant* variant);
    void AppendArray(const TDImpPtr& type, UHandle array);
    void AppendSubArray(const TDImpPtr& type, const SliceRec* view);
    bool ShowsElements(const TDImpPtr& type) const {
        // With a single level left for the elements, each cluster would come out as {...}, so
        // arrays of clusters show elements only from depth 3 on. Arrays with several dimensions
        // show just their sizes.
        return type.NumDims() == 1 && m_inner > 0 && (m_inner > 1 || !GetEltTDRFromContainer(type).IsCluster());
    }
    void AppendElements(const TDImpPtr& element, const uint8_t* data, int64_t count, int64_t stride);
    bool OpenCollection(int32_t word, uint64_t count, bool nested);
    void AppendSet(const TDImpPtr& type, const GSet* set);
    void AppendMap(const TDImpPtr& type, const GMap* map);

    std::string& m_text;
    const int32_t m_depth, m_inner, m_mode;
};

void ValueText::Append(const TDImpPtr& type, const void* data) {
    if (m_depth <= 0) return;
    const uint16_t code = type.TypeCode();
    // The range checks here and below need the type codes of each group to be consecutive.
    if (code >= kTCInt8 && code <= kTCUInt64) return AppendNumber(type, data, kDecimalCode);
    if (code >= kTCFloat32 && code <= kTCComplexExt) return AppendNumber(type, data, kEngineeringCode + 3);
    if (code >= kTCUnitFloat32 && code <= kTCUnitComplexExt) {
        AppendNumber(type, data, ExponentForm(4));
        if (const TDUnitsImpPtr units = type.GetUnits()) m_text += ' ' + UnitsToText(units->Units());
        return;
    }
    switch (code) {
        case kTCEnumUInt8:
        case kTCEnumUInt16:
        case kTCEnumUInt32:
            return AppendEnum(type, data);
        case kTCBoolean:
            m_text += Load<uint8_t>(data) ? "TRUE" : "FALSE";
            return;
        case kTCString:
        case kTCTag:
            return AppendQuoted(m_text, Load<LStrHandle>(data));
        case kTCPath:
            return AppendPath(Load<Path>(data));
        case kTCSubString:
            // A substring is described by the record at data itself, not by a handle loaded from
            // there, so data must be checked before its fields are read.
            if (!data) DbgMsg(kDWarn) << "Can't have empty data for substring";
            if (data)
                AppendQuoted(m_text, static_cast<const SubStringRec*>(data)->data,
                             static_cast<const SubStringRec*>(data)->length);
            return;
        case kTCArray:
            return AppendArray(type, Load<UHandle>(data));
        case kTCSubArray:
            return AppendSubArray(type, static_cast<const SliceRec*>(data));
        case kTCCluster:
            return AppendCluster(type, data);
        case kTCVariant:
            return AppendVariant(Load<const QxVariant*>(data));
        case kTCMeasureData:
            // Of the measurement types, timestamps alone have a text here. The backslashes in the
            // other text keep its last three characters from being read as a trigraph for a
            // closing brace.
            if (type.IsTimestamp())
                AbsTimeToText(ExpandTimeFormat("%c"), Load<ATime128>(data), 0, false, '.', &m_text);
            else
                m_text += "<?\?\?>";
            return;
        case kTCFixedPoint:
            return AppendFixedPoint(type, data);
        case kTCRefnum:
            return AppendRefnum(type, data);
        case kTCSet:
            return AppendSet(type, Load<const GSet*>(data));
        case kTCMap:
            return AppendMap(type, Load<const GMap*>(data));
        case kTCExtData:
            return;  // the type of these data is unknown here
        case kTCArrayInterface:
            DbgMsg(kDWarn) << "AppendDataAsText : array interfaces not handled";
            return;
        default:
            m_text += "<?\?\?>";
    }
}

void ValueText::AppendEnum(const TDImpPtr& type, const void* data) {
    uint32_t item = 0;
    // An item has 1, 2 or 4 bytes. They fill the low end of a zeroed 32-bit number, which relies
    // on little-endian order.
    std::memcpy(&item, data, type.DataSize());
    const TDEnumImpPtr names = type.GetEnum();
    // Item names are Pascal strings: name[0] is the length and the characters follow. An item
    // without a name adds nothing to the text.
    if (const ConstPStr name = names ? names->ItemName(item) : nullptr)
        m_text.append(reinterpret_cast<const char*>(name + 1), name[0]);
}

void ValueText::AppendFixedPoint(const TDImpPtr& type, const void* data) {
    // The format code rises with the number of bits but stops at 31 above its base: 16 bits add
    // 16, while 64 bits add 31. The same data then follow in hexadecimal, in brackets.
    AppendNumber(type, data, std::min<int32_t>(kEngineeringCode + type.NumBits(), kEngineeringCode + 31));
    m_text += " [0x";
    AppendNumber(type, data, kHexCode);
    m_text += ']';
}

void ValueText::AppendPath(Path path) {
    AutoDSHandle<LStrHandle> display;
    // A null path skips the conversion and is written as two quotes. A failed conversion ends the
    // whole text, not just this value.
    if (path && FPathToDSString(path, display.Var())) throw std::bad_alloc();
    // The display text ends in a NUL that its count leaves out.
    AppendQuoted(m_text, display.Get());
}

void ValueText::AppendRefnum(const TDImpPtr& type, const void* data) {
    if (type.IsUDClassInst()) {
        UDClassInterface* const classes = GetUDClassInterface();
        AutoDSHandle<LStrHandle> text;
        // If there is no class interface or it gives no text, this value is left out and the rest
        // of the text goes on.
        if (!classes || classes->AppendInstText(type, Load<const UDClassInst*>(data), text.Var()) || !text) return;
        m_text.append(reinterpret_cast<const char*>((*text)->str), (*text)->cnt);
        return;
    }
    if (type.IsTagRefnum()) {
        AutoDSHandle<LStrHandle> name;
        type.CopyDataConvert(GetStringTDR(), data, name.Var());
        return AppendQuoted(m_text, name.Get());
    }
    // The size decides the look: 31 becomes 0x1f for an 8-byte refnum, but 0000001f for the
    // others, which are read as 4 bytes.
    if (type.DataSize() == sizeof(uint64_t))
        AppendFormat(m_text, "0x%llx", Load<unsigned long long>(data));
    else
        AppendFormat(m_text, "%08x", Load<uint32_t>(data));
}

void ValueText::AppendCluster(const TDImpPtr& type, const void* data) {
    m_text += '{';
    // The dots stand for elements below the last level. The loop condition also tests m_inner, so
    // dots and elements exclude each other.
    if (!m_inner) m_text += "...";
    for (uint32_t i = 0; m_inner && i < type.NumElts(); i++) {
        if (i) m_text += ", ";
        AppendInner(GetEltTDR(type, i), At(data, type.EltOffset(i)));
    }
    m_text += '}';
}

void ValueText::AppendVariant(const QxVariant* variant) {
    if (!m_inner) return;
    // The content is written below with m_depth, not m_inner, so a variant uses up no level of its
    // own. Variants nested in variants are therefore not limited by the depth, and this check ends
    // the recursion before the stack does.
    if (IsStackShort()) throw std::bad_alloc();
    m_text += '<';
    if (!variant)
        m_text += "Empty";
    else if (variant->Type() && variant->Data())
        ValueText(m_text, m_depth, m_mode).Append(variant->Type(), variant->Data());
    m_text += '>';
}

// Arrays.

void ValueText::AppendArray(const TDImpPtr& type, UHandle array) {
    m_text += '[';
    for (uint32_t i = 0; i < type.NumDims(); i++) {
        if (i) m_text += 'x';
        // An array begins with one 32-bit size for each dimension. A null handle is an array whose
        // sizes are all 0, such as [0x0].
        m_text += std::to_string(array ? reinterpret_cast<const int32_t*>(*array)[i] : 0);
    }
    m_text += "]\n";
    if (!ShowsElements(type)) return;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    // A null array is passed on with a count of 0, so its element pointer isn't read.
    AppendElements(element, ArrayElts(type, array), array ? *reinterpret_cast<int32_t*>(*array) : 0,
                   element.DataSize());
}

void ValueText::AppendSubArray(const TDImpPtr& type, const SliceRec* view) {
    if (!view) {
        DbgMsg(kDWarn) << "Can't have empty data for subarray";
        return;
    }
    // When the elements are shown, the size is left out, unlike for a whole array.
    if (ShowsElements(type))
        return AppendElements(GetEltTDRFromContainer(type), view->data, view->dims[0].size, view->dims[0].stride);
    m_text += '[';
    // The sizes are written from the last entry of dims to the first: 4 in dims[0] and 3 in
    // dims[1] give [3x4].
    for (uint32_t i = type.NumDims(); i-- > 0;) {
        m_text += std::to_string(view->dims[i].size);
        if (i) m_text += 'x';
    }
    m_text += ']';
}

void ValueText::AppendElements(const TDImpPtr& element, const uint8_t* data, int64_t count, int64_t stride) {
    // With levels to spare, each element gets its own line and index. Otherwise they share one
    // line in parentheses, such as (1, 2, 3).
    const bool lines = m_inner > 1;
    const auto append = [&](int64_t i) {
        if (lines) AppendFormat(m_text, "[%2ld] -> ", static_cast<long>(i));
        AppendInner(element, data + i * stride);
    };
    if (!lines) m_text += '(';
    for (int64_t i = 0; i < std::min(count, kMostShown); i++) {
        if (i) m_text += lines ? "\n" : ", ";
        append(i);
    }
    // The last element is shown even if the array is too long. For 500 elements these are 0 to
    // 199, dots, and 499. For 201 nothing lies between 199 and 200, so there are no dots.
    if (count > kMostShown) {
        m_text += count > kMostShown + 1 ? " ... \n" : lines ? "\n" : ", ";
        append(count - 1);
    }
    if (!lines) m_text += ')';
}

// Sets and maps. True when the caller must write the elements.

bool ValueText::OpenCollection(int32_t word, uint64_t count, bool nested) {
    m_text += GetAppIndString(kWordTexts, word) + '{';
    // Elements that have parts of their own need a second level to be worth showing. In the other
    // case the count and the closing brace are written here, so the caller must add nothing. True
    // also implies a count above 0, hence a collection that isn't null.
    if (count && m_inner && !(m_inner == 1 && nested)) return true;
    AppendFormat(m_text, "<%llu>}", static_cast<unsigned long long>(count));
    return false;
}

void ValueText::AppendSet(const TDImpPtr& type, const GSet* set) {
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    if (!OpenCollection(kSetWord, set ? set->Size() : 0, IsAggregate(element))) return;
    const bool isShort = element.IsNumeric() || element.IsBoolean() || element.IsTimestamp();
    // Short elements share one line: 1 and 2 give "1, 2 }" after the opening brace. Others begin
    // on a new line each, the first included.
    const char separator = isShort ? ' ' : '\n';
    GIterator at;
    // The iterator belongs to the caller and is given back with DisposeIterator after the loop.
    if (set->NewIterator(&at)) throw std::bad_alloc();
    bool first = true;
    for (set->IterBegin(at); !set->IterAtEnd(at); set->IterNext(at), first = false) {
        if (!first) m_text += ',';
        if (!first || !isShort) m_text += separator;
        AppendInner(element, set->IterElement(at));
    }
    set->DisposeIterator(&at);
    m_text += separator;
    m_text += '}';
}

void ValueText::AppendMap(const TDImpPtr& type, const GMap* map) {
    const TDImpPtr &key = GetEltTDR(type, 0), &value = GetEltTDR(type, 1);
    if (!OpenCollection(kMapWord, map ? map->Size() : 0, IsAggregate(key) || IsAggregate(value))) return;
    GIterator at;
    if (map->NewIterator(&at)) throw std::bad_alloc();
    for (map->IterBegin(at); !map->IterAtEnd(at); map->IterNext(at)) {
        // Each entry starts its own line as key-->value, without commas. Element 0 of the map's
        // type is the key and element 1 the value.
        m_text += '\n';
        AppendInner(key, map->IterKey(at));
        m_text += "-->";
        AppendInner(value, map->IterValue(at));
    }
    map->DisposeIterator(&at);
    m_text += "\n}";
}

// Variants.

void AppendVariantValue(std::string& text, const TDImpPtr& type, const void* data, int32_t mode) {
    // The loop below takes over the outer level of a cluster, so its elements get depth 2 where
    // any other value gets 3.
    if (!type.IsCluster()) return AppendDataAsText(text, type, data, 3, mode);
    for (uint32_t i = 0; i < type.NumElts(); i++) {
        const TDImpPtr& element = GetEltTDR(type, i);
        if (i) text += '\n';
        std::string name;
        element.CopyName(&name);
        // An element without a name is labelled by its position, counted from 1.
        text += name.empty() ? WithNumber(GetAppIndString(kVariantTexts, kElementText), i + 1) : "'" + name + "' -> ";
        AppendDataAsText(text, element, At(data, type.EltOffset(i)), 2, mode);
    }
}

void AppendAttributes(std::string& text, const QxVariant& variant, int32_t mode) {
    const QxVariant::Attributes& attributes = variant.GetAttributes();
    text += WithNumber(GetAppIndString(kVariantTexts, kAttributesText), attributes.size());
    // This text spells out the range that kMostShown allows, so both must change together.
    if (attributes.size() > kMostShown) text += " (0..199)";
    int64_t shown = 0;
    for (const auto& [name, value] : attributes) {
        // The counter reaches the limit at the 201st attribute. Unlike for arrays, the last one
        // isn't added after the dots.
        if (shown++ == kMostShown) {
            text += "\n  ... -> ... ";
            break;
        }
        text += "\n   '" + name + "' -> ";
        // An attribute without data still has its name listed, with nothing behind the arrow.
        if (value && value->Data()) AppendDataAsText(text, value->Type(), value->Data(), 2, mode);
    }
}

std::string VariantText(const QxVariant* variant, int32_t mode) {
    std::string text;
    // For modes other than 1 and 3 the text is fully empty. For these two it ends in a newline
    // even if there is no value, and DbgPrintQxVariant depends on that.
    if (mode != 1 && mode != 3) return text;
    const TDImpPtr& type = *QxVariantGetType(variant);
    const void* data = QxVariantGetDataPtr(variant);
    if (data && !type.IsVoid()) AppendVariantValue(text, type, data, mode);
    if (variant && variant->GetAttributeCount()) {
        if (!text.empty()) text += "\n\n";
        AppendAttributes(text, *variant, mode);
    }
    return text += '\n';
}

class QXVariantStyleUnknownTDRHandler final : public TDP::AppendTDRDescribedDataToStringFunctor {
    MgErr Append(const TDImpPtr& type, const void* data, std::string& text) const override {
        return TryMgErr([&] {
            // The depth is 2, so elements of a cluster are shown, but clusters within it only as
            // {...}.
            AppendDataAsText(text, type, data, 2, 1);
            return kErrNone;
        });
    }
};

}  // namespace

void AppendDataAsText(std::string& text, const TDImpPtr& type, const void* data, int32_t depth, int32_t mode) {
    ValueText(text, depth, mode).Append(type, data);
}

const TDP::AppendTDRDescribedDataToStringFunctor& GetQXVariantStyleUnknownTDRHandler() {
    // The handler has no state, so one object, made at the first call, serves all callers.
    static const QXVariantStyleUnknownTDRHandler handler;
    return handler;
}

MgErr QxVariantGetContentsAsText(const QxVariant* variant, int32_t mode, LStrHandle* text) {
    if (!text) return kErrNone;
    return TryMgErr([&] {
        // The text is complete before the caller's string is touched, so an exception while
        // building it leaves that string as it was.
        const std::string contents = VariantText(variant, mode);
        // A string's count is a signed 32-bit number, so a longer text can't be stored.
        if (contents.size() > INT32_MAX) return MgErr{kErrNoMemory};
        if (const MgErr err = LStrFromPtr(text, 0, nullptr)) return err;
        *text = reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t)));
        if (!*text) return MgErr{kErrNoMemory};
        // The zeroed block is already a string with count 0. An empty text thus leaves a valid
        // handle, not a null one.
        return contents.empty() ? MgErr{kErrNone}
                                : LStrFromPtr(text, static_cast<int32_t>(contents.size()), contents.data());
    });
}

void DbgPrintQxVariant(const char* prefix, const QxVariant* variant) {
    try {
        const std::string start = std::string(prefix) + '\t';
        std::string text = start + VariantText(variant, 3);
        // Without the final newline removed, the replacement below would add a last line with
        // nothing but the prefix.
        text.pop_back();
        StdStringReplaceAll(&text, "\n", "\n" + start);
        DbgMsg(kDPrintf) << text.c_str();
    } catch (const std::bad_alloc&) {
        DbgMsg(kDPrintf) << prefix << "\t???";
    }
}

/*
 * Turns JSON text into data in memory, guided by a type descriptor. UnFlattenJSONDSTM parses the
 * text into a JSONTree, lets Walk follow an optional path to one node and passes that node to
 * JSONReadValue. There a Reader goes down the type and the node side by side: Read picks a handler
 * by type code, and the handlers for arrays and clusters call Read again for what they hold. A
 * null data pointer is passed all the way down, so that the JSON is checked but nothing is
 * written. Errors travel as exceptions and become error codes in UnFlattenJSONDSTM.
 */
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <unordered_map>

#include "data/ArrayRoutines.h"
#include "data/JSONText.h"
#include "data/PlainTypes.h"
#include "data/SavedNumbers.h"
#include "dataformats/JSONTree.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FloatingPointConstants.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Numerics.h"
#include "mgcore/X87.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDString.h"
#include "typedesc/DSTM.h"
#include "wuq_shared/CharsetConversion.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/Utf8Conversion.h"

using std::string_view;
using zd::json::JSONException;

// Converts UTF-8 into a string handle in the narrow character set. The handle is resized before
// the bytes are copied, so utf8 must not point into it. An invalid sequence is reported as
// kErrJSONDamaged.
void Utf8StrToLStr(string_view utf8, LStrHandle* text) {
    std::string converted;
    if (!std::all_of(utf8.begin(), utf8.end(), [](char c) { return static_cast<uint8_t>(c) < 0x80; })) {
        try {
            std::wstring wide(utf8.size(), 0);
            wide.resize(
                zd::pemso::Utf8ToWide(utf8.data(), utf8.data() + utf8.size(), wide.data(), wide.data() + wide.size()));
            converted.resize(8 * wide.size());
            char* end = converted.data() + converted.size();
            converted.resize(
                zd::pemso::ConvertToNarrow(wide.data(), wide.data() + wide.size(), "", converted.data(), &end));
            utf8 = converted;
        } catch (const zd::pemso::exception::InvalidSequence&) {
            throw JSONException(kErrJSONDamaged);
        } catch (...) {
            DbgMsg(kDWarnInternal) << "Unexpected exception caught in Utf8CStrToLStr() function.";
            throw;
        }
    }
    if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(text), sizeof(int32_t) + utf8.size()))
        throw JSONException(kJSONFailed);
    (**text)->cnt = static_cast<int32_t>(utf8.size());
    utf8.copy(reinterpret_cast<char*>((**text)->str), utf8.size());
}

namespace {

bool IsReal(string_view text) { return text.find_first_of(".eE") != string_view::npos; }

// Writes through memcpy, so data needs no alignment. A null data means that the value is checked
// but not kept.
template <class T>
void Store(void* data, T value) {
    if (data) std::memcpy(data, &value, sizeof value);
}

// Reads one value with everything in it. The tree is held by reference and the plans hold pointers
// into the type, so both must outlive the Reader.
class Reader {
public:
    Reader(const JSONReadOptions& options, const JSONTree& tree) : m_options(options), m_tree(tree) {}

    // Works in two steps: the first switch turns the type code into the kind of node it needs, and
    // the second reads the node. Thus the handlers can rely on the kind being right.
    void Read(const JSONNode& node, const TDImpPtr& type, void* data) {
        const uint16_t code = type.TypeCode();
        JSONNode::Kind wanted = JSONNode::kNumber;
        switch (code) {
            case kTCInt8:
            case kTCInt16:
            case kTCInt32:
            case kTCInt64:
            case kTCUInt8:
            case kTCUInt16:
            case kTCUInt32:
            case kTCUInt64:
            case kTCFloat32:
            case kTCFloat64:
            case kTCFloatExt:
            case kTCUnitFloat32:
            case kTCUnitFloat64:
            case kTCUnitFloatExt:
                break;
            case kTCBoolean: wanted = node.kind == JSONNode::kTrue ? JSONNode::kTrue : JSONNode::kFalse; break;
            case kTCString: wanted = JSONNode::kString; break;
            case kTCArray: wanted = JSONNode::kArray; break;
            case kTCCluster: wanted = JSONNode::kObject; break;
            default: throw JSONException(kErrJSONBadType);
        }
        if (node.kind != wanted) {
            // The data is left as it was, so the default is whatever the caller has put there.
            if (node.kind == JSONNode::kNull && m_options.nullAsDefault) return;
            throw JSONException(kErrJSONWrongKind);
        }
        const string_view text = m_tree.Text(node);
        switch (code) {
            case kTCInt8: return Integer<int8_t>(text, data);
            case kTCInt16: return Integer<int16_t>(text, data);
            case kTCInt32: return Integer<int32_t>(text, data);
            case kTCInt64: return Integer<int64_t>(text, data);
            case kTCUInt8: return Integer<uint8_t>(text, data);
            case kTCUInt16: return Integer<uint16_t>(text, data);
            case kTCUInt32: return Integer<uint32_t>(text, data);
            case kTCUInt64: return Integer<uint64_t>(text, data);
            case kTCFloat32: case kTCUnitFloat32: {
                const double value = Double(text);
                // A double may be finite and still too large for a float: 1e39 is refused here. An
                // infinity has been allowed by Special and passes.
                if (std::isfinite(value) && std::fabs(value) > std::numeric_limits<float>::max())
                    throw JSONException(kErrJSONOutOfRange);
                return Store(data, static_cast<float>(value));
            }
            case kTCFloat64: case kTCUnitFloat64: return Store(data, Double(text));
            case kTCFloatExt: case kTCUnitFloatExt: return Extended(text, data);
            case kTCBoolean: return Store<uint8_t>(data, node.kind == JSONNode::kTrue);
            case kTCString: return String(node, type, data);
            case kTCArray: return Array(node, type, static_cast<UHandle*>(data));
            default: return Cluster(node, type, data);
        }
    }

private:
    // Reads NaN or an infinity. False for any other text.
    bool Special(string_view text, double* value) const {
        // Ordinary numbers end in a digit, so the last character tells them from NaN, Infinity and
        // -Infinity. The text must not be empty, or back() is undefined.
        if (text.back() != 'N' && text.back() != 'y') return false;
        *value = text == "NaN" ? FPConstDoubleNaN() : text[0] == '-' ? FPConstDoubleNegInf() : FPConstDoublePosInf();
        if (!m_options.extendedValues) throw JSONException(std::isnan(*value) ? kErrJSONNaN : kErrJSONInfinity);
        return true;
    }

    // Tries the exact integer parse first and goes through long double only for what that leaves.
    // For a uint8_t, "255.9" stops at the point, is read again as a real and gives 255, while
    // "300" is out of range at once.
    template <class T>
    void Integer(string_view text, void* data) const {
        double special;
        if (Special(text, &special)) throw JSONException(std::isnan(special) ? kErrJSONWrongKind : kErrJSONOutOfRange);
        T value{};
        const char* const end = text.data() + text.size();
        const auto result = std::from_chars(text.data(), end, value);
        if (result.ec == std::errc() && result.ptr == end) return Store(data, value);
        // "-0" is valid for all numeric types. Integers lose a fraction.
        long double real;
        // from_chars takes no minus sign for unsigned types, so "-0" fails there and must be let
        // through. "-5" for an unsigned type has neither point nor exponent and ends here.
        if ((!IsReal(text) && text != "-0") || !ReadNumberText(text, kNumExtended, &real))
            throw JSONException(kErrJSONOutOfRange);
        real = std::trunc(real);
        if (real < static_cast<long double>(std::numeric_limits<T>::min()) ||
            real > static_cast<long double>(std::numeric_limits<T>::max()))
            throw JSONException(kErrJSONOutOfRange);
        Store(data, static_cast<T>(real));
    }

    double Double(string_view text) const {
        double value;
        if (!Special(text, &value) && !ReadNumberText(text, kNumDouble, &value))
            throw JSONException(kErrJSONOutOfRange);
        return value;
    }

    void Extended(string_view text, void* data) const {
        double special;
        long double value = 0;
        if (Special(text, &special))
            value = std::isnan(special) ? FPConstExtNaN() : special > 0 ? FPConstExtPosInf() : FPConstExtNegInf();
        else if (!ReadNumberText(text, kNumExtended, &value)) throw JSONException(kErrJSONOutOfRange);
        if (data) std::memcpy(data, &value, kExtendedSize);
    }

    // A variable-length string is written straight into its handle. Other kinds go through a
    // temporary handle and CopyDataConvert. With null data the temporary is still filled, so that
    // text with an invalid sequence is found in this case too.
    void String(const JSONNode& node, const TDImpPtr& type, void* data) {
        const string_view text = m_tree.String(node, &m_buffer);
        if (data && StringKind(type) == TDStringBaseImp::kVariable)
            return Utf8StrToLStr(text, static_cast<LStrHandle*>(data));
        AutoDSHandle<LStrHandle> whole;
        Utf8StrToLStr(text, whole.Var());
        if (data && GetStringTDR().CopyDataConvert(type, whole.Var(), data)) throw JSONException(kJSONFailed);
    }

    // ---- Arrays

    void Array(const JSONNode& node, const TDImpPtr& type, UHandle* array) {
        const uint32_t nDims = type.NumDims();
        if (!nDims) throw JSONException(kJSONFailed);
        std::vector<int32_t> sizes;
        // The sizes come from the first element at each level: "[[1,2],[3,4]]" gives 2 and 2.
        // CheckShape compares the other rows with them later.
        for (const JSONNode* at = &node; at->kind == JSONNode::kArray; at = m_tree.First(*at)) {
            sizes.push_back(static_cast<int32_t>(at->length));
            if (!at->length || at->isNumbers) break;
        }
        // An array with a size of 0 may end early: "[]" is written when it has no rows.
        if (!sizes.back() && sizes.size() < nDims) sizes.resize(nDims);
        if (sizes.size() != nDims) throw JSONException(kErrJSONWrongRank);
        // The shape is checked before the array is resized, so a ragged text leaves the old array
        // alone.
        CheckShape(node, sizes.data(), nDims);
        size_t count = 1;
        for (const int32_t size : sizes) count *= static_cast<size_t>(size);

        const TDImpPtr& element = GetEltTDRFromContainer(type);
        uint8_t* at = nullptr;
        if (array) {
            const MgErr err = SizeArrayToRead(type, array, sizes.data(), count, false);
            if (err) throw JSONException(err == kErrNoMemory ? kJSONFailed : kErrJSONOutOfRange);
            // The position is taken after the resize, because the block may have moved. It stays
            // null for an empty array, where Elements finds nothing to read.
            if (count) at = ArrayElts(type, *array);
        }
        Elements(node, nDims, element, element.DataSize(), &at);
    }
    // Every row must repeat the sizes found along the first one: in "[[1,2],[3]]" the second row
    // has length 1 instead of 2. An array of numbers above the last dimension is refused as well,
    // since Elements would read it at the wrong depth.
    void CheckShape(const JSONNode& node, const int32_t* sizes, uint32_t nDims) const {
        if (node.kind != JSONNode::kArray || node.length != static_cast<uint32_t>(*sizes))
            throw JSONException(kErrJSONNotRectangular);
        if (nDims == 1) return;
        if (node.isNumbers) throw JSONException(kErrJSONNotRectangular);
        const JSONNode* at = m_tree.First(node);
        for (uint32_t i = 0; i < node.length; i++, at = m_tree.Next(*at)) CheckShape(*at, sizes + 1, nDims - 1);
    }
    // All levels of the recursion share the write position behind "to". Each element moves it on
    // by step, so the rows end up one after another, with the last index changing fastest. A null
    // position stays null.
    void Elements(const JSONNode& node, uint32_t nDims, const TDImpPtr& element, uint32_t step, uint8_t** to) {
        if (node.isNumbers) {
            m_tree.ForEachNumber(node, [&](const JSONNode& number) {
                Read(number, element, *to);
                if (*to) *to += step;
                return true;
            });
            return;
        }
        const JSONNode* at = m_tree.First(node);
        for (uint32_t i = 0; i < node.length; i++, at = m_tree.Next(*at)) {
            if (nDims > 1) {
                Elements(*at, nDims - 1, element, step, to);
                continue;
            }
            Read(*at, element, *to);
            if (*to) *to += step;
        }
    }

    // ---- Clusters

    void Cluster(const JSONNode& node, const TDImpPtr& type, void* data) {
        const Plan& plan = PlanOf(type);
        const JSONKeys& keys = plan.keys;
        const auto count = static_cast<uint32_t>(plan.elements.size());
        // The members usually have the same order as the elements.
        const JSONNode* next = m_tree.First(node);
        // Two elements with equal keys would get separate members in this quick way, but the same
        // one from Member, so it is used only for different keys.
        bool inOrder = keys.AreDifferent();
        for (uint32_t i = 0; i < count; i++) {
            const JSONNode* value = nullptr;
            if (inOrder && i < node.length && m_tree.String(*next, &m_buffer) == keys[i]) {
                value = m_tree.Next(*next);
                next = m_tree.Next(*value);
            } else {
                // After one mismatch next is no longer moved on, so the remaining elements are all
                // looked up by name.
                inOrder = false;
                value = m_tree.Member(node, keys[i]);
                // The nullAsDefault option excuses a null but not a missing member.
                if (!value) throw JSONException(kErrJSONMissingMember);
            }
            Read(*value, *plan.elements[i].type,
                 data ? static_cast<uint8_t*>(data) + plan.elements[i].offset : nullptr);
        }
        // Each element has found its member by now, so just the counts are compared: 3 members for
        // 2 elements is an error.
        if (m_options.strict && node.length != count) throw JSONException(kErrJSONOtherMembers);
    }

    struct Plan {  // the data that all values of a cluster type share
        explicit Plan(const TDImpPtr& cluster) : keys(cluster, false) {
            for (uint32_t i = 0; i < cluster.NumElts(); i++)
                elements.push_back({&GetEltTDR(cluster, i), cluster.EltOffset(i)});
        }
        struct Element {
            const TDImpPtr* type;
            uint32_t offset;
        };
        JSONKeys keys;
        std::vector<Element> elements;
    };
    // A plan is made only for a new type. References to values in an unordered_map survive a
    // rehash, so Cluster can keep its plan while nested clusters add theirs.
    const Plan& PlanOf(const TDImpPtr& type) {
        if (type.Get() != m_lastType) {  // the elements of an array all have the same type
            m_lastPlan = &m_plans.try_emplace(type.Get(), type).first->second;
            m_lastType = type.Get();
        }
        return *m_lastPlan;
    }

    const JSONReadOptions m_options;
    const JSONTree& m_tree;
    std::string m_buffer;
    std::unordered_map<const TDImp*, Plan> m_plans;
    const TDImp* m_lastType = nullptr;
    const Plan* m_lastPlan = nullptr;
};

// Takes one step of a path: a member name in an object or an index in an array. Null means that
// there is no such value, as for any step into a plain value. The caller lends number as room for
// an element that ForEachNumber hands out.
const JSONNode* Walk(const JSONTree& tree, const JSONNode* node, LStrHandle step, JSONNode* number) {
    const string_view text = step && (*step)->cnt > 0
                                 ? string_view(reinterpret_cast<char*>((*step)->str), static_cast<size_t>((*step)->cnt))
                                 : string_view();
    std::string buffer;
    if (node->kind == JSONNode::kObject) return tree.Member(*node, AnsiStrToUtf8Str(text, &buffer));
    uint64_t index;
    if (node->kind != JSONNode::kArray || text.empty() || text.size() > 10) return nullptr;
    if (std::from_chars(text.data(), text.data() + text.size(), index).ec != std::errc() || index >= node->length)
        return nullptr;
    if (node->isNumbers) {
        tree.ForEachNumber(*node, [&](const JSONNode& element) {
            *number = element;
            // Counts down and stops at the wanted element. With index 2 the answers are true, true
            // and false, and number then holds the third element.
            return index-- > 0;
        });
        return number;
    }
    for (node = tree.First(*node); index--;) node = tree.Next(*node);
    return node;
}

}  // namespace

// A cluster counts only if all its elements do, so one without elements counts as well. A string
// makes the answer false, and UnFlattenJSONDSTM then copies the text before it writes.
bool HoldsOnlyNumbers(const TDImpPtr& type) {
    if (type.TypeCode() == kTCArray) return HoldsOnlyNumbers(GetEltTDRFromContainer(type));
    if (type.TypeCode() != kTCCluster) return type.IsNumeric() || type.TypeCode() == kTCBoolean;
    for (uint32_t i = 0; i < type.NumElts(); i++)
        if (!HoldsOnlyNumbers(GetEltTDR(type, i))) return false;
    return true;
}

void JSONReadValue(const JSONReadOptions& options, const JSONTree& tree, const JSONNode& node, const TDImpPtr& type,
                   void* data) {
    Reader(options, tree).Read(node, type, data);
}

// Takes flags that may be null: nullAsDefault and strict are then off, and extendedValues is on.
// Exceptions become error codes, and unexpected ones are also logged.
MgErr UnFlattenJSONDSTM(const DSTM* types, int32_t index, void* data, const LStrHandle* text, const UHandle* path,
                        const uint8_t* nullAsDefault, const uint8_t* strict, const uint8_t* extendedValues) {
    try {
        JSONReadOptions options;
        options.nullAsDefault = nullAsDefault && *nullAsDefault;
        options.strict = strict && *strict;
        options.extendedValues = !extendedValues || *extendedValues;
        if (!text || !*text || !**text || (**text)->cnt < 1) return kErrJSONDamaged;
        const TDImpPtr& type = DSTMGetTD(*types, static_cast<uint32_t>(index))->type;
        string_view source(reinterpret_cast<const char*>((**text)->str), static_cast<size_t>((**text)->cnt));
        std::string copy;
        // The text may be a part of the value that is being replaced.
        if (!HoldsOnlyNumbers(type)) source = copy = source;
        JSONTree tree;
        if (source.find('\0') != string_view::npos || !tree.Parse(source)) return kErrJSONDamaged;
        const JSONNode* node = tree.Root();
        JSONNode number;
        const auto* const steps = path && *path ? reinterpret_cast<const LStrArray*>(**path) : nullptr;
        for (int32_t i = 0; steps && i < steps->cnt; i++)
            if (!(node = Walk(tree, node, steps->elt[i], &number))) return kErrJSONNoValueAtPath;
        JSONReadValue(options, tree, *node, type, data);
        return kErrNone;
    } catch (const JSONException& caught) {
        return caught.Code();
    } catch (const std::exception&) {
        DbgMsg(kDWarnInternal) << "Uncaught std::exception in JSON UnFlatten.";
    } catch (...) {
        DbgMsg(kDWarn)
            << "Uncaught exception in JSON UnFlatten. Qarnix may be unstable. Please save your work and restart.";
    }
    return kJSONFailed;
}

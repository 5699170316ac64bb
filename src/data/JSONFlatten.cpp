#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <unordered_map>
#include <unordered_set>

#include "data/JSONText.h"
#include "dataformats/JSONGenerator.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/NumToText.h"
#include "mgcore/X87.h"
#include "qxrt/DataCopy.h"
#include "qxrt/Errors.h"
#include "tdcore/LoadValue.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "typedesc/DSTM.h"
#include "wuq_shared/CharsetConversion.h"
#include "wuq_shared/Utf8Conversion.h"

using zd::json::JSONException;

std::string_view AnsiStrToUtf8Str(std::string_view text, std::string* buffer) {
    if (std::all_of(text.begin(), text.end(), [](char c) { return static_cast<uint8_t>(c) < 0x80; })) return text;
    try {
        std::wstring wide(text.size(), 0);
        wchar_t* end = wide.data() + wide.size();
        wide.resize(zd::pemso::ConvertToWide(text.data(), text.data() + text.size(), "", wide.data(), &end));
        for (wchar_t& c : wide)
            if (c > 0x10FFFF) c = '?';  // the conversion also reads numbers beyond the last character
        buffer->resize(6 * wide.size());
        buffer->resize(zd::pemso::WideToUtf8(wide.data(), wide.data() + wide.size(), buffer->data(),
                                             buffer->data() + buffer->size()));
        return *buffer;
    } catch (...) {
        DbgMsg(kDWarnInternal) << "Unexpected exception caught in AnsiStrToUtf8Str() function.";
        throw;
    }
}

JSONKeys::JSONKeys(const TDImpPtr& cluster, bool refuseEqual) : m_different(true) {
    const uint32_t count = cluster.NumElts();
    const bool named = count && *GetEltTDR(cluster, 0).GetName();
    std::unordered_set<std::string_view> known;
    std::string buffer;
    m_keys.reserve(count);  // so that the views of earlier keys stay valid
    for (uint32_t i = 0; i < count; i++) {
        const ConstPStr name = GetEltTDR(cluster, i).GetName();
        if (named != (*name != 0)) throw JSONException(kErrJSONBadNames);
        m_keys.emplace_back(named ? AnsiStrToUtf8Str({reinterpret_cast<const char*>(name + 1), *name}, &buffer)
                                  : std::to_string(i));
        m_different &= known.insert(m_keys.back()).second;
        if (refuseEqual && !m_different) throw JSONException(kErrJSONBadNames);
    }
}

namespace {

class Writer {
public:
    Writer(bool extendedValues, JSONGenerator& generator) : m_extendedValues(extendedValues), m_generator(generator) {}

    void Write(const TDImpPtr& type, const void* data) {
        switch (type.TypeCode()) {
            case kTCInt8: return Integer<int8_t>(data);
            case kTCInt16: return Integer<int16_t>(data);
            case kTCInt32: return Integer<int32_t>(data);
            case kTCInt64: return Integer<int64_t>(data);
            case kTCUInt8: return Integer<uint8_t>(data);
            case kTCUInt16: return Integer<uint16_t>(data);
            case kTCUInt32: return Integer<uint32_t>(data);
            case kTCUInt64: {
                char text[24];
                return Check(
                    m_generator.Number({text, std::to_chars(text, text + sizeof text, Load<uint64_t>(data)).ptr}));
            }
            case kTCFloat32: case kTCUnitFloat32: return Double(Load<float>(data));
            case kTCFloat64: case kTCUnitFloat64: return Double(Load<double>(data));
            case kTCFloatExt: case kTCUnitFloatExt: return Extended(data);
            case kTCBoolean: return Check(m_generator.Bool(Load<uint8_t>(data) != 0));
            case kTCString: return String(Load<LStrHandle>(data));
            case kTCArray: return Array(type, Load<UHandle>(data));
            case kTCCluster: return Cluster(type, data);
            default: throw JSONException(kErrJSONBadType);
        }
    }

private:
    static void Check(int32_t status) {
        if (status) throw JSONException(kJSONFailed);
    }
    template <class T>
    void Integer(const void* data) {
        Check(m_generator.Integer(Load<T>(data)));
    }
    void Double(double value) {
        if (!m_extendedValues && !std::isfinite(value))
            throw JSONException(std::isnan(value) ? kErrJSONNaN : kErrJSONInfinity);
        Check(m_generator.Double(value));
    }
    void Extended(const void* data) {
        const int32_t kind = ClassifyFloatNumber(data, kNumExtended);
        constexpr double kInfinite = std::numeric_limits<double>::infinity();
        if (kind != kFloatFinite)
            return Double(kind == kFloatNaN ? std::nan("") : kind == kFloatPosInf ? kInfinite : -kInfinite);
        long double value = 0;
        std::memcpy(&value, data, kExtendedSize);
        const int32_t format = value == 0 ? FixedForm(0) : std::fabs(value) < 0.00001 ? ExponentForm(6) : FixedForm(5);
        char text[kNumTextSize];
        const int32_t length = NumToTextEx(data, kNumExtended, format, text, 255, '.', nullptr);
        Check(m_generator.Number({text, static_cast<size_t>(length)}));
    }
    void String(LStrHandle text) {
        if (!text || !*text || (*text)->cnt <= 0) return Check(m_generator.String({}));
        Check(m_generator.String(AnsiStrToUtf8Str(
            {reinterpret_cast<const char*>((*text)->str), static_cast<size_t>((*text)->cnt)}, &m_buffer)));
    }

    void Array(const TDImpPtr& type, UHandle array) {
        const uint32_t nDims = type.NumDims();
        if (!nDims) throw JSONException(kJSONFailed);
        if (array && *array) {
            const TDImpPtr& element = GetEltTDRFromContainer(type);
            const uint8_t* at = *array + element.AlignOffset(4 * nDims);
            return Dimension(element, reinterpret_cast<const int32_t*>(*array), nDims, element.DataSize(), &at);
        }
        for (uint32_t i = 0; i < nDims; i++) Check(m_generator.OpenArray());
        for (uint32_t i = 0; i < nDims; i++) Check(m_generator.CloseArray());
    }
    void Dimension(const TDImpPtr& element, const int32_t* sizes, uint32_t nDims, uint32_t step, const uint8_t** at) {
        Check(m_generator.OpenArray());
        for (int32_t i = 0; i < *sizes; i++) {
            if (nDims > 1) {
                Dimension(element, sizes + 1, nDims - 1, step, at);
            } else {
                Write(element, *at);
                *at += step;
            }
        }
        Check(m_generator.CloseArray());
    }

    void Cluster(const TDImpPtr& type, const void* data) {
        const std::vector<Element>& elements = ElementsOf(type);
        Check(m_generator.OpenMap());
        for (const Element& element : elements) {
            Check(m_generator.Key(element.quotedKey));
            Write(*element.type, static_cast<const uint8_t*>(data) + element.offset);
        }
        Check(m_generator.CloseMap());
    }

    struct Element {
        std::string quotedKey;
        const TDImpPtr* type;
        uint32_t offset;
    };
    const std::vector<Element>& ElementsOf(const TDImpPtr& type) {
        if (type.Get() == m_lastType) return *m_lastElements;  // elements of an array all have the same type
        const auto [place, isNew] = m_elements.try_emplace(type.Get());
        if (isNew) {
            const JSONKeys keys(type, true);
            place->second.resize(type.NumElts());
            for (uint32_t i = 0; i < type.NumElts(); i++) {
                Element& element = place->second[i];
                JSONGenerator::Quote(keys[i], &element.quotedKey);
                element.type = &GetEltTDR(type, i);
                element.offset = type.EltOffset(i);
            }
        }
        m_lastType = type.Get();
        m_lastElements = &place->second;
        return place->second;
    }

    const bool m_extendedValues;
    JSONGenerator& m_generator;
    std::string m_buffer;
    std::unordered_map<const TDImp*, std::vector<Element>> m_elements;  // by the type of their cluster
    const TDImp* m_lastType = nullptr;
    const std::vector<Element>* m_lastElements = nullptr;
};

}  // namespace

void JSONWriteValue(bool extendedValues, JSONGenerator& generator, const TDImpPtr& type, const void* data) {
    Writer(extendedValues, generator).Write(type, data);
}

MgErr FlattenJSONDSTM(const DSTM* types, LStrHandle* text, int32_t index, const void* data,
                      const uint8_t* extendedValues) {
    try {
        const TDImpPtr& type = DSTMGetTD(*types, static_cast<uint32_t>(index))->type;
        if (!type.IsCluster() && !type.IsArray()) return kErrJSONBadTopLevelType;
        const bool extended = !extendedValues || *extendedValues;
        JSONGenerator generator;
        generator.AllowExtendedValues(extended);
        JSONWriteValue(extended, generator, type, data);
        const std::string_view written = generator.Text();
        if (!text) return kErrNone;
        if (written.size() > INT32_MAX - sizeof(int32_t)) return kJSONFailed;
        if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(text), sizeof(int32_t) + written.size()))
            return kJSONFailed;
        (**text)->cnt = static_cast<int32_t>(written.size());
        written.copy(reinterpret_cast<char*>((**text)->str), written.size());
        return kErrNone;
    } catch (const JSONException& caught) {
        return caught.Code();
    } catch (const std::exception&) {
        DbgMsg(kDWarnInternal) << "Uncaught std::exception in JSON Flatten.";
    } catch (...) {
        DbgMsg(kDWarn)
            << "Uncaught exception in JSON Flatten. Qarnix may be unstable. Please save your work and restart.";
    }
    return kJSONFailed;
}

/*
 * Wraps the function table of the I/O run-time library, both for variables that are open and for
 * questions by URL. An IOVRuntimeImplementation goes through setURL, open, reads or writes, and
 * close. An error found before open is kept in the object and answered by later calls without
 * asking the library, until close clears it. The library is looked up anew for each operation, so
 * no object holds on to the function table.
 */
#include "variable/IndustrialRuntime.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFixedPoint.h"
#include "variable/EngineLibraries.h"
#include "variable/UtilityInterface.h"

namespace zd::variable {

static const IndustrialFunctions* Runtime() {  // null when there is no library
    const IndustrialFunctions* functions;
    GetIndustrialRuntime(&functions);
    return functions;
}

MgErr EnsureIndustrialRuntime() {
    return Runtime() && UtilityInterface::Instance().IsDeploymentTargetEndRunning() ? kErrNone
                                                                                    : MgErr{kErrNoControlEngine};
}

IOVRuntimeImplementation::IOVRuntimeImplementation() : m_error(Runtime() ? kErrNone : MgErr{kErrNoControlEngine}) {}
// Only warns and leaves the reference open in the library, so the owner has to call close first.
IOVRuntimeImplementation::~IOVRuntimeImplementation() {
    if (m_reference)
        DbgMsg(kDWarn) << "Somebody forgot to call close() before this IOVRuntimeImplementation was destructed.";
}

// Only stores the URL and checks that the target end runs; a wrong URL shows up in open. An error
// that is already set, such as one from setError, isn't replaced.
MgErr IOVRuntimeImplementation::setURL(const std::string& url, uint32_t* failed) {
    m_url = url;
    if (!m_error && !UtilityInterface::Instance().IsDeploymentTargetEndRunning()) m_error = kErrNoControlEngine;
    return m_error ? Fail(m_error, failed) : MgErr{kErrNone};
}

// failed is written only on an error, so callers set it to 0 beforehand. The error isn't kept in
// m_error, which lets a later open try again.
MgErr IOVRuntimeImplementation::open(const TDImpPtr& type, uint32_t* failed) {
    const MgErr err = m_error ? m_error : OpenReference(type);
    return err ? Fail(err, failed) : err;
}

MgErr IOVRuntimeImplementation::OpenReference(const TDImpPtr& type) {
    // Lets open be called on a variable that is already open, as after it has gone and come back,
    // without leaving the old reference behind.
    CloseReference();
    const IndustrialFunctions* const runtime = Runtime();
    if (!runtime) return kErrNoControlEngine;
    const bool isArray = type.IsArrayBase();
    const TDImpPtr& element = isArray ? GetEltTDRFromContainer(type) : type;
    uint64_t reference = 0;
    // A fixed-point type code doesn't tell the format, so sign and lengths go along: a signed type
    // of 16 bits with 4 integer bits passes true, 16 and 4. For an array these describe its
    // element.
    const MgErr err = element.TypeCode() == kTCFixedPoint
                          ? runtime->ICVGetFxpVariableReference(
                                m_url.c_str(), isArray, element.IsSigned(), static_cast<uint16_t>(element.NumBits()),
                                static_cast<int16_t>(element.IntegerWordLength()), &reference)
                          : runtime->ICVGetVariableReference(m_url.c_str(), isArray, element.TypeCode(), &reference);
    if (err) return err;
    m_reference = reference;
    // m_reference is set by now, so even if this call fails, close still gives the reference back.
    return runtime->ICVGetSessionSizeInElements(m_reference, &m_readElements, &m_writtenElements);
}

void IOVRuntimeImplementation::CloseReference() {
    // Zeroing the reference first makes a second close do nothing.
    const uint64_t reference = std::exchange(m_reference, 0);
    const IndustrialFunctions* const runtime = reference ? Runtime() : nullptr;
    uint32_t ignored;
    if (runtime) runtime->ICVCloseVariableReference(reference, &ignored);
}

void IOVRuntimeImplementation::close() {
    CloseReference();
    // Also drops an error from setError. The URL goes too, so setURL has to come before the next
    // open, but the mode stays.
    m_error = kErrNone;
    m_url.clear();
}

// Calls the library, unless there is an error already. If the variable couldn't be opened, the library itself tells
// why.
template <class Work>
static MgErr WithRuntimeOr(MgErr error, uint32_t* failed, Work work) {
    const IndustrialFunctions* const runtime = error ? nullptr : Runtime();
    // Starts at 1 so that whatever fails before the library is reached counts as an error. Each
    // work sets it to 0 just before its library call, and from then on the library decides between
    // error and warning.
    uint8_t flag = 1;
    const MgErr err = runtime ? work(*runtime, &flag) : error ? error : MgErr{kErrNoControlEngine};
    *failed = flag;
    return err;
}

MgErr IOVRuntimeImplementation::readVariable(void* value, ATime128* time, IOMode mode, uint32_t* failed) {
    return WithRuntimeOr(m_error, failed, [&](const IndustrialFunctions& runtime, uint8_t* flag) {
        *flag = 0;
        return runtime.ICVReadVariable(m_reference, value, time, static_cast<uint8_t>(mode), flag);
    });
}
MgErr IOVRuntimeImplementation::writeVariable(const void* value, IOMode mode, uint32_t* failed) {
    return WithRuntimeOr(m_error, failed, [&](const IndustrialFunctions& runtime, uint8_t* flag) {
        *flag = 0;
        return runtime.ICVWriteVariable(m_reference, value, static_cast<uint8_t>(mode), flag);
    });
}

MgErr IOVRuntimeImplementation::readContainer(const TDImpPtr& type, UHandle* array, ATime128* time, IOMode mode,
                                              uint32_t* failed) {
    // The most of any container so far: with room for these, later reads take no memory.
    static std::atomic<uint32_t> mostElements{64};
    return WithRuntimeOr(m_error, failed, [&](const IndustrialFunctions& runtime, uint8_t* flag) {
        uint32_t room = mostElements;
        // Raises the shared maximum without a lock. With 64 stored and 100 elements, the exchange
        // stores 100 but room stays 64, which the std::max below makes up for. If another thread
        // has stored 200 meanwhile, the failed exchange loads 200 into room and the loop ends.
        while (room < m_readElements && !mostElements.compare_exchange_weak(room, m_readElements)) {
        }
        if (type.NumDims() != 1) return MgErr{kErrBadArg};
        // Makes room for the largest container, then the length in front of the elements is set to
        // the real count: 10 elements may sit in room for 100.
        if (const MgErr err = SetArraySizeFromTDPtr(type, array, std::max(room, m_readElements))) return err;
        *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(m_readElements);
        *flag = 0;
        const MgErr err =
            runtime.ICVReadContainer(m_reference, ArrayElts(type, *array), static_cast<uint8_t>(mode), flag);
        // The library call for containers gives no time, so the caller gets a zero time instead of
        // an old one.
        if (time) *time = {};
        return err;
    });
}

MgErr IOVRuntimeImplementation::writeContainer(const TDImpPtr& type, UHandle array, IOMode mode, uint32_t* failed) {
    return WithRuntimeOr(m_error, failed, [&](const IndustrialFunctions& runtime, uint8_t* flag) {
        // A null handle or null array counts as no elements; otherwise the dimensions are
        // multiplied, so 2 by 3 gives 6. Unlike readContainer, this takes more than one dimension.
        size_t count = array && *array ? 1 : 0;
        for (uint32_t i = 0; count && i < type.NumDims(); i++)
            count *= static_cast<uint32_t>(reinterpret_cast<const int32_t*>(*array)[i]);
        // Has to come before the library call, which gets no element count and so couldn't notice
        // an array that is too short.
        if (count != m_writtenElements) return MgErr{kErrIOVariableCount};
        *flag = 0;
        return runtime.ICVWriteContainer(m_reference, count ? ArrayElts(type, array) : nullptr,
                                         static_cast<uint8_t>(mode), flag);
    });
}

template <class Work>
static MgErr WithRuntime(Work work) {
    const IndustrialFunctions* const runtime = Runtime();
    return runtime ? TryMgErr([&] { return work(*runtime); }) : MgErr{kErrNoControlEngine};
}

MgErr CheckIOVariableAccess(const std::wstring& url, bool* canRead, bool* canWrite) {
    return WithRuntime([&](const IndustrialFunctions& runtime) {
        uint8_t flags[2] = {};
        // The answers are copied out even when the call fails; flags the library didn't write are
        // then false.
        const MgErr err = runtime.ICVCheckReadWriteAccess(url.c_str(), &flags[0], &flags[1]);
        *canRead = flags[0];
        *canWrite = flags[1];
        return err;
    });
}

MgErr ResolveIOVariableURL(const std::wstring& url, const std::string& requestedClass, std::string* resolved,
                           std::string* className) {
    // Also demands a running target end, while the other questions by URL need only the library.
    if (const MgErr err = EnsureIndustrialRuntime()) return err;
    return WithRuntime([&](const IndustrialFunctions& runtime) {
        std::wstring texts[2];
        const std::wstring requested = StdStringToWString(requestedClass, 0);
        const MgErr err =
            runtime.ICVResolveURLAndGetLeafClassName(url.c_str(), requested.c_str(), &texts[0], &texts[1]);
        *resolved = WStringToStdString(texts[0]);
        *className = WStringToStdString(texts[1]);
        return err;
    });
}

MgErr GetIOVariableDataType(const std::wstring& url, TDImpPtr* type) {
    return WithRuntime([&](const IndustrialFunctions& runtime) -> MgErr {
        uint16_t code = 0, wordLength = 0;
        uint8_t isSigned = 0;
        int32_t integerWordLength = 0;
        if (const MgErr err = runtime.ICVGetVarDatatype(url.c_str(), &code, &isSigned, &wordLength, &integerWordLength))
            return err;
        // The type code is enough for other types, but a fixed-point type has to be built from its
        // sign and lengths. A code that yields no type ends in kErrGeneric below.
        if (code == kTCFixedPoint) {
            const TDWFixedPoint made = MakeFixedPointTD();
            made->SetEncoding(isSigned, wordLength, integerWordLength);
            *type = made.Canonical();
        } else {
            *type = GetScalarTDRByTypeCode(code);
        }
        return *type ? kErrNone : kErrGeneric;
    });
}

MgErr GetIOVariableChildren(const std::wstring& url, std::vector<IOVariableChild>* children) {
    return WithRuntime([&](const IndustrialFunctions& runtime) -> MgErr {
        std::vector<std::wstring> urls, classes;
        const MgErr err = runtime.ICVGetChildren(url.c_str(), &urls, &classes);
        if (err) return err;
        // Collected apart from the caller's list, so that a failure halfway leaves that list as it
        // was. Only complete pairs count: 3 URLs with 2 classes give 2 children.
        std::vector<IOVariableChild> found;
        for (size_t i = 0; i < std::min(urls.size(), classes.size()); i++)
            found.push_back({WStringToStdString(urls[i]), WStringToStdString(classes[i])});
        children->insert(children->end(), found.begin(), found.end());
        return kErrNone;
    });
}

}  // namespace zd::variable

// Refnums and names of real-time FIFOs, whose elements are kept by a library. Locks are taken in this order: the one
// for creating and deleting, then the one of descriptors. Reads and writes need neither, nor do they count references:
// they mark the descriptor that they use.
#include "sync/RTFIFO.h"

#include <dlfcn.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <new>
#include <string>

#include "execsupp/VesprilWaveformTranslator.h"
#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QuietLock.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ThMutex.h"
#include "mgcore/UseMarks.h"
#include "objmgr/RefnumPredicates.h"
#include "qxrt/Errors.h"
#include "qxrt/Execution.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"
#include "tdcore/TDOMIdImp.h"
#include "typedesc/DSTM.h"

namespace {

// Added to a slot's size only when timestamps are asked for, but the check for slots that are too
// large leaves room for it in any case.
constexpr uint32_t kTimestampBytes = 16;

// The library's functions. Missing ones are replaced by functions that do nothing.
struct Library {
    // Handle 0 means failure, so while no library is loaded a creation ends with gLibraryStatus as
    // its error.
    CreateCVESPRILProc* create = [](uint32_t, uint32_t, uint16_t, uint16_t) { return FIFOHandle{0}; };
    CreateCVESPRILInstanceProc* createInstance = [](FIFOHandle) { return FIFOInstance{0}; };
    CVESPRILInstanceProc* destroyInstance = [](FIFOInstance) {};
    CVESPRILInstanceProc* destroyHint = [](FIFOInstance) {};
    DestroyCVESPRILProc* destroy = [](FIFOHandle, LStrHandle) {};
    CVESPRILCallbackProc* reset = [](uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t) {};
    CVESPRILCallbackProc* unreserve = reset;
    ReadCVESPRILProc* readTimed = [](FIFOInstance, void*, uint32_t*, int32_t, uint8_t*, uint64_t, uint64_t, uint64_t) {
        return MgErr{kErrNoFIFOLibrary};
    };
    WriteCVESPRILProc* write = [](FIFOInstance, const void*, uint32_t, int32_t, uint8_t*, uint64_t, uint64_t,
                                  uint64_t) { return MgErr{kErrNoFIFOLibrary}; };
    ReadCVESPRILProc* read = readTimed;
    // Callers test it before use and fall back to create, which takes no name.
    CreateCVESPRILWithNameProc* createWithName = nullptr;  // the only one that may be null
};
const Library kNoLibrary;
Library gLoaded;
// Callers load this pointer for each call, so starting and ending the engine switches all
// functions at once. It is never null, which spares the callers a test.
std::atomic<const Library*> gLibrary{&kNoLibrary};
void* gLibraryHandle;
// Kept so that a later call of LoadFIFOLibrary can repeat the result without loading again.
MgErr gLoadResult;
// The error of creating a FIFO while the library isn't ready.
std::atomic<MgErr> gLibraryStatus{kErrFIFONotInitialised};

// One FIFO, shared by the descriptors of all refnums that were opened on it. The destructor of the
// last descriptor deletes it, and until a first descriptor exists its creator owns it. Delete it
// under gDescriptorMutex, since the destructor changes gNames.
class FIFOID {
public:
    FIFOID(uint32_t kind, uint32_t elementsPerSlot, uint32_t elementBytes, uint32_t arrayOffset, uint16_t option1,
           uint16_t option2)
        : kind(kind), elementsPerSlot(elementsPerSlot), elementBytes(elementBytes), arrayOffset(arrayOffset),
          options{option1, option2} {}
    virtual ~FIFOID();
    FIFOID(const FIFOID&) = delete;
    FIFOID& operator=(const FIFOID&) = delete;
    // An empty name leaves the handle null, which tells the destructor that gNames has no entry to
    // erase.
    virtual MgErr Init(const std::string& itsName) {
        return itsName.empty() ? MgErr{kErrNone} : StdStringToLStrHandleSafe(itsName, name.Var());
    }
    // The product fits in 32 bits, because RTFIFOCreateCore refuses larger slots before it makes a
    // FIFOID.
    uint32_t SlotBytes() const { return elementsPerSlot * elementBytes; }

    FIFOHandle handle = 0;
    AutoDSHandle<LStrHandle> name;  // null for none
    uint32_t references = 0;        // the number of descriptors
    const uint32_t kind, elementsPerSlot, elementBytes, arrayOffset;
    const uint16_t options[2];
};

// A FIFO whose elements are waveforms, which are converted to flat records in a scratch buffer on
// their way in and out. Call SetType before Init, which uses both translators.
class WaveformFIFOID final : public FIFOID {
public:
    using FIFOID::FIFOID;
    ~WaveformFIFOID() override {
        // Either mutex may be null here, as Init can fail before it has created both.
        for (const ThMutex mutex : {readMutex, writeMutex})
            if (mutex) ThMutexDestroy(mutex);
    }
    void SetType(const TDImpPtr& type, uint32_t bytesPerSample) {
        for (auto* translator : {&reader, &writer})
            *translator = std::make_unique<VesprilWaveformTranslator>(type, SlotBytes(), elementsPerSlot,
                                                                      bytesPerSample, arrayOffset != 0);
    }
    MgErr Init(const std::string& itsName) override {
        MgErr err = FIFOID::Init(itsName);
        if (err || !reader->Initialise(&err) || !writer->Initialise(&err)) return err;
        err = ThMutexCreate(&readMutex, "FIFO waveform reader");
        return err ? err : ThMutexCreate(&writeMutex, "FIFO waveform writer");
    }

    // There is one translator for each direction, so a read and a write can convert at the same
    // time.
    std::unique_ptr<VesprilWaveformTranslator> reader, writer;
    ThMutex readMutex = nullptr, writeMutex = nullptr;  // each guards the buffer of its translator
};

// These mutexes and the jar exist from the first start on, since threads of libraries may use FIFOs while the engine
// ends.
ThMutex gCreateDeleteMutex, gDescriptorMutex;  // gDescriptorMutex guards the names and the reference counts
// The map doesn't own the FIFOs. Each named one removes its own entry when it is destroyed, so a
// found pointer is valid as long as gDescriptorMutex is held.
std::map<std::string, FIFOID*> gNames;

FIFOID::~FIFOID() {
    // If Init fails after setting the name, there is no entry yet and the erase does nothing. No
    // other FIFO can have the name then, as creation looked it up under the same lock.
    if (name.Get()) gNames.erase(LStrHandleToStdString(name.Get()));
    if (handle) gLibrary.load()->destroy(handle, name.Get());
}

}  // namespace

struct FIFODescriptor {  // belongs to a refnum
    FIFODescriptor() { s_count++; }
    ~FIFODescriptor() {  // call it with the lock of descriptors
        // The instance goes before the FIFO that it was made from, whose handle may be destroyed
        // in the next step.
        if (instance) gLibrary.load()->destroyInstance(instance);
        // With two refnums on one name, the first to go lowers the count from 2 to 1 and the FIFO
        // stays. The second lowers it to 0 and deletes it.
        if (fifo && !--fifo->references) delete fifo;
        // This comes last, because Uninitialize takes a count of 0 as the sign that no descriptor
        // needs the library any more.
        s_count--;
    }
    static inline std::atomic<int32_t> s_count{0};
    std::atomic<uint32_t> deleted{0};  // set by the thread that drops the creation's reference
    FIFOID* fifo = nullptr;
    FIFOInstance instance = 0;
};

namespace {

RefCountedCookieJar<FIFODescriptor*> gJar;
std::atomic<bool> gRuns{false}, gHasJar{false};  // gRuns: the service has started; gHasJar: FIFOs can be made

// Keeps a descriptor alive while it is needed.
class Use {
public:
    explicit Use(uint32_t refnum) : m_refnum(refnum) {
        // A refnum that is 0, unknown or already gone gives a null descriptor, so test IsOpen
        // before using the arrow.
        if (!refnum || !gHasJar || !gJar.AcquireCookie(refnum, &m_descriptor)) m_descriptor = nullptr;
    }
    ~Use() {
        if (m_descriptor) Drop();
    }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;
    FIFODescriptor* operator->() const { return m_descriptor; }
    // A descriptor can outlive the closing of its refnum while others still hold references, so
    // having one isn't enough: the flag must be clear too.
    bool IsOpen() const { return m_descriptor && !m_descriptor->deleted; }
    // Drops the creation's reference, once. Threads that wait for the FIFO through this refnum continue.
    bool End() const {
        // The exchange lets exactly one of several closing threads go on. Without it the
        // creation's reference could be dropped twice, under the feet of another user.
        if (!m_descriptor || m_descriptor->deleted.exchange(1)) return false;
        gLibrary.load()->destroyHint(m_descriptor->instance);
        // This can't be the last reference, since this object still holds its own. With no other
        // users the count goes from 2 to 1 here, and the destructor drops the last one and
        // disposes of the descriptor.
        Drop();
        return true;
    }

private:
    void Drop() const {
        // A result of 1 marks the last reference, so one thread alone disposes of the descriptor.
        if (gJar.ReleaseCookie(m_refnum) == 1) DisposeFIFODescriptor(m_descriptor);
    }
    const uint32_t m_refnum;
    FIFODescriptor* m_descriptor = nullptr;
};

// Registering and removing a cleanup must pass the same pointer value, so both get it here.
void* ArgumentOf(uint32_t refnum) {
    return reinterpret_cast<void*>(uintptr_t{refnum});
}
void FIFORefnumCleanup(void* refnum) {
    // If the refnum was closed before, End finds nothing to drop and the cleanup has no effect.
    Use(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(refnum))).End();
}

int64_t IsValidFIFORefnum(int64_t, int64_t refnum, int64_t) {
    return Use(static_cast<uint32_t>(refnum)).IsOpen();
}

// The list is taken before the first visit, so a visit may end refnums. One that ended in the
// meantime is still visited, so visits have to look it up again through Use.
template <class Visit>
void ForEachRefnum(Visit visit) {
    CookieList open = {};
    gJar.GetCookieList(&open);
    for (int32_t i = 0; i < CookieListCount(&open); i++) visit(CookieListGetAt(&open, i));
    CookieListDispose(&open);
}

class RealTimeFIFOsService final : public RefcountedServiceObject_T<RealTimeFIFOsService> {
    const char* GetName() const override { return "RealTimeFIFOs"; }
    MgErr Initialize() override {
        // Until RTFIFOSysInit registers the real test, every FIFO refnum counts as invalid. A
        // failure here is only logged and doesn't stop the start.
        if (RegisterIsARefnumFunction(kRefnumFIFO, [](int64_t, int64_t, int64_t) { return int64_t{0}; }))
            DbgMsg(kDWarn) << "Failed in call to RegisterIsARefnumFunction";
        // After a restart the mutexes of the first start are still there and are used again.
        MgErr err = gCreateDeleteMutex ? MgErr{kErrNone} : ThMutexCreate(&gCreateDeleteMutex, "FIFO create and delete");
        if (err) DbgMsg(kDWarn) << "Can't create FIFO Create/Delete Mutex";
        if (!err && !gDescriptorMutex && (err = ThMutexCreate(&gDescriptorMutex, "FIFO descriptors")))
            DbgMsg(kDWarn) << "Can't create FIFODescriptor Mutex";
        gRuns = !err;
        return err;
    }
    MgErr Uninitialize() override {
        gRuns = false;
        if (gHasJar) {
            // This lock keeps creations out while the refnums are ended. A creation that waits for
            // it checks gHasJar again and gives up. The block ends before the wait below, so that
            // wait doesn't hold the lock.
            const ThMutexScope lock(gCreateDeleteMutex);
            ForEachRefnum([](uint32_t refnum) { Use(refnum).End(); });
            gHasJar = false;
        }
        // Threads that still read or write a FIFO have been woken, and need the library to return.
        const uint32_t start = MilliSecs();
        while (FIFODescriptor::s_count && MilliSecs() - start < 1000) ThSleep(1);
        // The wait for descriptors lasts about a second at most. Calls that load the table from
        // now on, destructors of late descriptors included, get the functions that do nothing.
        gLibrary = &kNoLibrary;
        gLibraryStatus = kErrFIFONotInitialised;
        gLibraryHandle = nullptr;  // the library stays in memory, since it may have threads of its own
        return kErrNone;
    }
};

// Replaces one entry of the table if the library has the function. Otherwise the entry keeps its
// default, and a missing required function makes the whole load count as failed.
template <class Entry>
void Find(Entry*& entry, const char* name, bool isRequired = true) {
    if (void* const found = dlsym(gLibraryHandle, name))
        entry = reinterpret_cast<Entry*>(found);
    else if (isRequired)
        gLoadResult = kErrNotFound;
}

// RTFIFOSysInit calls it with gCreateDeleteMutex held, which guards the handle, the result and the
// filling of gLoaded. If the library can't be opened the handle stays null, so the next call tries
// again.
MgErr LoadFIFOLibrary() {
    if (gLibraryHandle) return gLoadResult;
    gLibraryStatus = kErrNoFIFOLibrary;
    std::string path = MGGetAppPath();
    const size_t slash = path.rfind('/');
    if (slash == std::string::npos) {
        DbgMsg(kDWarn) << "Unable to resolve FIFO library path";
        return kErrNotFound;
    }
    // The library is looked for beside the application: "/opt/app/run" becomes
    // "/opt/app/libvespril.so".
    path.replace(slash + 1, std::string::npos, "libvespril.so");
    // RTLD_NOW resolves the library's symbols here, so an unresolved one fails the load and not
    // some later read or write.
    gLibraryHandle = dlopen(path.c_str(), RTLD_NOW);
    gLoadResult = gLibraryHandle ? MgErr{kErrNone} : MgErr{kErrNotFound};
    if (gLibraryHandle) {
        // Starts from the defaults again, so that no entry of an earlier load remains.
        gLoaded = {};
        Find(gLoaded.create, "CreateCVESPRIL");
        Find(gLoaded.createInstance, "CreateCVESPRILInstance");
        Find(gLoaded.destroyInstance, "DestroyCVESPRILInstance");
        Find(gLoaded.destroyHint, "DestroyHintCVESPRILInstance");
        Find(gLoaded.destroy, "DestroyCVESPRIL");
        Find(gLoaded.reset, "ResetCallbackCVESPRIL");
        Find(gLoaded.unreserve, "UnreserveCallbackCVESPRIL");
        Find(gLoaded.readTimed, "ReadCVESPRILWithTimestamp");
        Find(gLoaded.write, "WriteCVESPRILWithTimestamp");
        Find(gLoaded.read, "ReadCVESPRIL");
        Find(gLoaded.createWithName, "CreateCVESPRILWithName", false);
        // The table is published only once it is filled, as other threads may use it at once and
        // without a lock.
        gLibrary = &gLoaded;
    }
    // Once all required functions are there, a creation that yields no handle is reported as lack
    // of memory.
    if (gLoadResult)
        DbgMsg(kDPrintf) << "Couldn't load the required RT FIFO library functions";
    else
        gLibraryStatus = kErrNoMemory;
    return gLoadResult;
}

// Call it under both locks. After a failure the refnum is 0, and a FIFO without other users has gone.
MgErr OpenFIFO(FIFOID* fifo, uint32_t* refnum) {
    std::unique_ptr<FIFODescriptor> descriptor(new (std::nothrow) FIFODescriptor);
    if (!descriptor) {
        // Without references the FIFO is a new one that nobody else knows, so it has to go here. A
        // FIFO found by name has at least one.
        if (!fifo->references) delete fifo;
        return kErrNoMemory;
    }
    descriptor->fifo = fifo;
    // From here on the destructor of the descriptor takes the reference back, so the early return
    // below needs no cleanup of its own. That destructor needs gDescriptorMutex, which the caller
    // holds.
    fifo->references++;
    descriptor->instance = gLibrary.load()->createInstance(fifo->handle);
    *refnum = descriptor->instance ? gJar.NewCookie(descriptor.get()) : 0;
    if (!*refnum) return gLibraryStatus;
    descriptor.release();  // the cookie owns it now
    return kErrNone;
}

}  // namespace

IServiceObject* GetRealTimeFIFOsService() {
    return RealTimeFIFOsService::Instance();
}

MgErr RTFIFOSysInit() {
    // The service must have started, since it creates the mutex that is locked next.
    if (!gRuns) return kErrGeneric;
    const QuietLock lock(gCreateDeleteMutex);
    if (!gHasJar) {
        // The jar outlives the end of the engine, so a restart finds it valid and only sets the
        // flag again.
        if (!gJar.IsValid() && gJar.Create()) {
            DbgMsg(kDWarn) << "Can't create FIFO Refnum Cookie Jar";
            return kErrNoMemory;
        }
        gHasJar = true;
    }
    if (const MgErr err = RegisterIsARefnumFunction(kRefnumFIFO, IsValidFIFORefnum)) {
        DbgMsg(kDWarn) << "Failed in call to RegisterIsARefnumFunction";
        return err;
    }
    // If this fails, the jar and the validity test stay in place.
    return LoadFIFOLibrary();
}
MgErr RTFIFOReset(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e, uint64_t f) {
    gLibrary.load()->reset(a, b, c, d, e, f);
    return kErrNone;
}
MgErr RTFIFOUnreserve(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e, uint64_t f) {
    gLibrary.load()->unreserve(a, b, c, d, e, f);
    return kErrNone;
}
// These are the functions of the table in use at the moment of the call. Copies that the caller
// keeps don't follow when the library is loaded or dropped later.
void RTFIFOGetLibraryReadWrite(ReadCVESPRILProc** read, WriteCVESPRILProc** write) {
    *read = gLibrary.load()->read;
    *write = gLibrary.load()->write;
}

// The counted reference keeps the instance alive until work returns, even if the refnum is closed
// meanwhile. No lock is held during work.
MgErr WithRTFIFOInstance(uint32_t refnum, MgErr (*work)(FIFOInstance instance, void* argument), void* argument) {
    const Use use(refnum);
    return use.IsOpen() ? work(use->instance, argument) : kErrNoFIFORefnum;
}

void DisposeFIFODescriptor(FIFODescriptor* descriptor) {
    // Dropping the last reference isn't enough to delete, since reads and writes hold only a mark.
    // The lock is taken because the destructor changes the reference count and perhaps the names.
    DisposeWhenUnused(descriptor, [](void* unused) {
        const ThMutexScope lock(gDescriptorMutex);
        delete static_cast<FIFODescriptor*>(unused);
    });
}

MgErr RTFIFOCreate(DSHeader* dataSpace, uint32_t type, int32_t depth, int32_t elementsPerSlot, int32_t samples,
                   const LStrHandle* name, uint32_t kind, int32_t elementBytes, int32_t bytesPerSample,
                   uint32_t arrayOffset, int32_t create, uint8_t* created, uint32_t* refnum, const uint16_t* options) {
    // Without a data space or type map the null type is used.
    const TDImpPtr& elementType = dataSpace && dataSpace->typeMap ? dataSpace->typeMap->Get(type).type : GetNullTDR();
    return RTFIFOCreateCore(elementType, depth, elementsPerSlot, samples, name, kind, elementBytes, bytesPerSample,
                            arrayOffset, create != 0, false, created, refnum, options, true);
}

MgErr RTFIFOCreateCore(const TDImpPtr& type, int32_t depth, int32_t elementsPerSlot, int32_t samples,
                       const LStrHandle* nameVar, uint32_t kind, int32_t fixedBytes, int32_t bytesPerSample,
                       uint32_t arrayOffset, bool create, bool hasTimestamps, uint8_t* created, uint32_t* refnum,
                       const uint16_t* options, bool cleanup) try {
    // The outputs are cleared first, so that they are defined after an early return too.
    if (created) *created = 0;
    if (!refnum) return kErrBadArg;
    *refnum = 0;
    // This check also protects the lock below: gHasJar is set only after the mutexes have been
    // created.
    if (!gHasJar) return kErrFIFONotInitialised;
    // A waveform has a fixed part and its samples: 16 bytes and 100 samples of 8 bytes make 816.
    // The sum is formed in 64 bits, where no 32-bit inputs can overflow it.
    const int64_t elementBytes = fixedBytes + (bytesPerSample > 0 ? int64_t{samples} * bytesPerSample : 0);
    int64_t slotBytes;
    // The product can exceed even 64 bits, so it is checked as it is formed. The largest slot is
    // 2147483647 - 16 = 2147483631 bytes, which leaves room for a timestamp.
    const bool isTooLarge = __builtin_mul_overflow(elementBytes, int64_t{elementsPerSlot}, &slotBytes) ||
                            slotBytes > INT32_MAX - int64_t{kTimestampBytes};
    const uint16_t option1 = options ? options[0] : 0, option2 = options ? options[1] : 0;
    const std::string name = nameVar && *nameVar ? LStrHandleToStdString(*nameVar) : std::string();

    const ThMutexScope lock(gCreateDeleteMutex);
    if (!gHasJar) return kErrFIFONotInitialised;  // the engine has just ended
    const ThMutexScope descriptors(gDescriptorMutex);
    // A FIFO without a name is never found, so each such request makes a new one.
    const auto known = name.empty() ? gNames.end() : gNames.find(name);
    if (known != gNames.end()) {
        FIFOID* const fifo = known->second;
        if (fifo->kind != kind) return create ? kErrOtherFIFO : kErrFIFOOtherKind;
        // isTooLarge is tested first, because slotBytes is meaningless after an overflow. The
        // depth isn't compared: an existing FIFO keeps the one it was created with.
        if (isTooLarge || fifo->SlotBytes() != slotBytes) return kErrOtherFIFO;
        if (fifo->options[0] != option1 || fifo->options[1] != option2) return kErrFIFOOtherOptions;
        if (const MgErr err = OpenFIFO(fifo, refnum)) return err;
    } else {
        if (!create) return nameVar ? kErrNoFIFOOfName : kErrNoFIFO;
        // These limits are checked before the casts to unsigned below, which would turn negative
        // values into huge ones.
        if (elementBytes < 1 || depth < 1 || elementsPerSlot < 1) return kErrBadArg;
        if (isTooLarge) return kErrNoMemory;
        // The argument is a null pointer that only tells which class to make; it is never read.
        const auto make = [&](auto* fifo) {
            return std::unique_ptr<std::remove_pointer_t<decltype(fifo)>>(new std::remove_pointer_t<decltype(fifo)>(
                kind, static_cast<uint32_t>(elementsPerSlot), static_cast<uint32_t>(elementBytes), arrayOffset, option1,
                option2));
        };
        std::unique_ptr<FIFOID> fifo;
        if (bytesPerSample > 0) {
            auto ofWaveforms = make(static_cast<WaveformFIFOID*>(nullptr));
            ofWaveforms->SetType(type, static_cast<uint32_t>(bytesPerSample));
            fifo = std::move(ofWaveforms);
        } else {
            fifo = make(static_cast<FIFOID*>(nullptr));
        }
        const Library& library = *gLibrary.load();
        const auto size = static_cast<uint32_t>(slotBytes) + (hasTimestamps ? kTimestampBytes : 0);
        fifo->handle = library.createWithName
                           ? library.createWithName(static_cast<uint32_t>(depth), size, option1, option2, name.c_str())
                           : library.create(static_cast<uint32_t>(depth), size, option1, option2);
        // On failure the unique_ptr destroys the FIFO, and its handle if it has one, while both
        // locks are still held. The caller gets gLibraryStatus and not the error of Init.
        if (!fifo->handle || fifo->Init(name)) return gLibraryStatus;
        if (!name.empty()) gNames[name] = fifo.get();  // the name stays until the FIFO goes
        // OpenFIFO takes the FIFO over even when it fails, hence the release. Keeping it here as
        // well would delete it twice.
        if (const MgErr err = OpenFIFO(fifo.release(), refnum)) return err;
        if (created) *created = 1;
    }
    // This covers refnums to new and to existing FIFOs alike, but only if an element of a program
    // is running in this thread.
    if (cleanup && GetCurrentQE()) RTSetCleanupProc(FIFORefnumCleanup, ArgumentOf(*refnum), kCleanOnIdle);
    return kErrNone;
} catch (const std::bad_alloc&) {
    // By now the locals have been destroyed, so both locks are free and a FIFO that wasn't handed
    // over has gone.
    return kErrNoMemory;
}

MgErr RTFIFODelete(const uint32_t* refnum, int32_t all, int32_t removeCleanup) {
    if (!refnum || !gHasJar) return kErrNoFIFORefnum;
    const ThMutexScope lock(gCreateDeleteMutex);
    const FIFOID* fifo = nullptr;
    const auto end = [&fifo, removeCleanup](uint32_t one) -> MgErr {
        // If no cleanup was registered for the refnum, the call fails here and leaves the refnum
        // open.
        if (removeCleanup && !RTSetCleanupProc(FIFORefnumCleanup, ArgumentOf(one), kCleanRemove))
            return kErrNoFIFORefnum;
        const Use use(one);
        // Remembered while the reference is held, for the comparison with the other refnums.
        if (use.IsOpen()) fifo = use->fifo;
        // End returns false if another thread, such as one running a cleanup, closed the refnum
        // first.
        return use.End() ? MgErr{kErrNone} : kErrNoFIFORefnum;
    };
    MgErr err = end(*refnum);
    if (err || !all) return err;
    const FIFOID* const first = fifo;  // only compared: it may have gone, but no other FIFO can be made meanwhile
    ForEachRefnum([&](uint32_t one) {
        // end takes a second reference to the same descriptor, which is fine as references are
        // counted.
        const Use use(one);
        if (!use.IsOpen() || use->fifo != first) return;
        const MgErr failed = end(one);
        // The first error is returned, but the remaining refnums are still ended.
        if (!err) err = failed;
    });
    return err;
}

// Reading and writing.

namespace {

// Runs a transfer on the FIFO of a refnum without locks or counting. The local flag stands in for
// the caller's, which may be null, and is copied back after errors too: a read that fails on a bad
// refnum reports 1, nothing transferred.
template <class Transfer>
MgErr With(const uint32_t* refnum, uint8_t* noTransfer, bool initially, Transfer transfer) {
    uint8_t flag = initially;
    const UseMark<FIFODescriptor> use([refnum] {
        FIFODescriptor* found = nullptr;
        return refnum && *refnum && gHasJar && !gJar.GetCookieInfo(*refnum, &found) ? found : nullptr;
    });
    // deleted is tested once the mark is set, so a closed refnum is refused although its
    // descriptor may still exist.
    const MgErr err = use && !use->deleted ? transfer(*use->fifo, use->instance, &flag) : kErrNoFIFORefnum;
    if (noTransfer) *noTransfer = flag != 0;
    return err;
}
// For writes the caller's flag is also an input. A null pointer counts as set.
bool LosesOldest(const uint8_t* noTransfer) {
    return !noTransfer || *noTransfer;
}

// The library doesn't hear of aborts. So an element of a program waits in parts, and looks between them.
template <class Part>
MgErr InParts(int32_t waitMs, const uint8_t* noTransfer, Part transfer) {
    constexpr int32_t kPartMs = 100;
    // Waits of 0 to 100 ms, and those outside a program's element, skip the loop and pass the
    // whole time to the library in one call.
    const QE* const element = waitMs < 0 || waitMs > kPartMs ? GetCurrentQE() : nullptr;
    const uint32_t start = element ? MilliSecs() : 0;
    int64_t leftMs = waitMs;
    // A wait of 250 ms becomes parts of 100, 100 and about 50 ms, the last one after the loop. A
    // negative wait has no end, so only a return inside the loop finishes it.
    while (element && (waitMs < 0 || leftMs > kPartMs)) {
        const MgErr err = transfer(kPartMs, false);
        // It stops on an error, on a completed transfer or on an abort. After an abort the flag is
        // still set, and the error is none.
        if (err || !*noTransfer || element->rAction) return err;
        // The rest is computed from the start time and not by subtracting 100, so delays between
        // the parts don't add up.
        leftMs = std::max(int64_t{waitMs} - (MilliSecs() - start), int64_t{0});
    }
    return transfer(static_cast<int32_t>(leftMs), true);
}
MgErr Read(FIFOInstance instance, void* data, uint32_t* bytes, int32_t waitMs, uint8_t* noTransfer, uint64_t a,
           uint64_t b, uint64_t c) {
    // The library may change the count in each part, so every part starts again from the full
    // room.
    const uint32_t room = *bytes;
    return InParts(waitMs, noTransfer, [&](int32_t partMs, bool) {
        *bytes = room;
        *noTransfer = 1;
        return gLibrary.load()->readTimed(instance, data, bytes, partMs, noTransfer, a, b, c);
    });
}
MgErr Write(FIFOInstance instance, const void* data, uint32_t bytes, int32_t waitMs, uint8_t* noTransfer, uint64_t a,
            uint64_t b, uint64_t c) {
    // Saved because each part overwrites the flag. Earlier parts pass 0, so nothing is given up
    // while there is time left. In an endless wait of an element no part is the last, so the wish
    // is never passed on.
    const bool losesOldest = *noTransfer;  // at the end of the whole time
    return InParts(waitMs, noTransfer, [&](int32_t partMs, bool isLast) {
        *noTransfer = losesOldest && isLast;
        return gLibrary.load()->write(instance, data, bytes, partMs, noTransfer, a, b, c);
    });
}

}  // namespace

MgErr RTFIFORead(const uint32_t* refnum, void* data, uint64_t c, uint8_t* noTransfer, int32_t waitMs, uint64_t a,
                 uint64_t b) {
    return With(refnum, noTransfer, true, [&](const FIFOID& fifo, FIFOInstance instance, uint8_t* flag) {
        uint32_t bytes = fifo.elementBytes;
        return Read(instance, data, &bytes, waitMs, flag, a, b, c);
    });
}

MgErr RTFIFOWrite(const uint32_t* refnum, const void* data, uint64_t c, uint8_t* noTransfer, int32_t waitMs, uint64_t a,
                  uint64_t b) {
    return With(refnum, noTransfer, LosesOldest(noTransfer),
                [&](const FIFOID& fifo, FIFOInstance instance, uint8_t* flag) {
                    return Write(instance, data, fifo.elementBytes, waitMs, flag, a, b, c);
                });
}

MgErr RTFIFOReadArray(const uint32_t* refnum, UHandle* array, uint64_t c, uint8_t* noTransfer, int32_t waitMs,
                      uint64_t a, uint64_t b) {
    return With(refnum, noTransfer, true, [&](const FIFOID& fifo, FIFOInstance instance, uint8_t* flag) -> MgErr {
        // The number of elements is an int32_t at the start of the array, so the elements can't
        // begin before byte 4.
        if (!array || fifo.arrayOffset < sizeof(int32_t)) return kErrBadArg;
        // Ten elements of 8 bytes at offset 8 need 88 bytes. The sum is formed in 64 bits, as a
        // large slot plus the offset may not fit in 32.
        const int64_t size = int64_t{fifo.SlotBytes()} + fifo.arrayOffset;
        // The handle only grows. One that is large enough is reused, so repeated reads into the
        // same array don't allocate.
        if ((!*array || DSGetHandleSize(*array) < size) && DSSetHSzOrNewHClr(array, static_cast<size_t>(size)))
            return kErrNoMemory;
        uint32_t bytes = fifo.SlotBytes();
        // The data pointer is taken after the resizing, which may have moved the block.
        const MgErr err = Read(instance, **array + fifo.arrayOffset, &bytes, waitMs, flag, a, b, c);
        // 24 bytes of 8-byte elements set the count to 3. After an error or a timeout the count
        // isn't touched.
        if (!err && !*flag) *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(bytes / fifo.elementBytes);
        return err;
    });
}

MgErr RTFIFOWriteArray(const uint32_t* refnum, UHandle array, uint64_t c, uint8_t* noTransfer, int32_t waitMs,
                       uint64_t a, uint64_t b) {
    return With(refnum, noTransfer, LosesOldest(noTransfer),
                [&](const FIFOID& fifo, FIFOInstance instance, uint8_t* flag) -> MgErr {
                    if (fifo.arrayOffset < sizeof(int32_t)) return kErrBadArg;
                    // A null array or a negative count is written as an empty array.
                    const int64_t count = array ? std::max(*reinterpret_cast<const int32_t*>(*array), 0) : 0;
                    // More elements than a slot holds are refused. This also keeps the byte count
                    // below within SlotBytes, and so within 32 bits.
                    if (count > fifo.elementsPerSlot) return kErrBadArg;
                    return Write(instance, array ? *array + fifo.arrayOffset : nullptr,
                                 static_cast<uint32_t>(count) * fifo.elementBytes, waitMs, flag, a, b, c);
                });
}

MgErr RTFIFOReadWaveform(const uint32_t* refnum, void* waveform, uint64_t c, uint8_t* noTransfer, int32_t waitMs,
                         uint64_t a, uint64_t b) {
    return With(refnum, noTransfer, true, [&](FIFOID& any, FIFOInstance instance, uint8_t* flag) -> MgErr {
        auto* const fifo = dynamic_cast<WaveformFIFOID*>(&any);
        if (!fifo) return kErrNoFIFORefnum;
        // Held during the wait as well, since the library fills the shared buffer. A second reader
        // of this FIFO therefore waits for the first, and that time isn't part of its waitMs.
        const ThMutexScope lock(fifo->readMutex);
        uint32_t bytes = fifo->SlotBytes();
        const MgErr err = Read(instance, fifo->reader->ScratchBuffer(), &bytes, waitMs, flag, a, b, c);
        // Converts only if a record arrived, and still under the mutex, before another reader can
        // overwrite the buffer.
        return err || *flag ? err : fifo->reader->RecordsToWaveform(waveform, bytes);
    });
}

MgErr RTFIFOWriteWaveform(const uint32_t* refnum, const void* waveform, uint64_t c, uint8_t* noTransfer, int32_t waitMs,
                          uint64_t a, uint64_t b) {
    return With(refnum, noTransfer, LosesOldest(noTransfer),
                [&](FIFOID& any, FIFOInstance instance, uint8_t* flag) -> MgErr {
                    auto* const fifo = dynamic_cast<WaveformFIFOID*>(&any);
                    if (!fifo) return kErrNoFIFORefnum;
                    const ThMutexScope lock(fifo->writeMutex);
                    uint8_t* const buffer = fifo->writer->ScratchBuffer();
                    uint32_t bytes;
                    // The waveform is converted before the wait begins, so one that can't be
                    // converted fails without touching the FIFO. Otherwise bytes is the size of
                    // the records to write.
                    const MgErr err = fifo->writer->WaveformToRecords(buffer, waveform, &bytes);
                    return err ? err : Write(instance, buffer, bytes, waitMs, flag, a, b, c);
                });
}

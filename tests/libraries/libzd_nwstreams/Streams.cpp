// Network streams for tests: between the ends that one process has made and linked. Elements go through the engine's
// converters, as bytes in big-endian order where the type has such a format.
#include <algorithm>
#include <cstring>
#include <cwchar>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "variable/EngineLibraries.h"
#include "variable/StreamConverters.h"

// Passes elements from a writing end to a reading end through a queue that the reader owns. A
// write converts its elements first, then pushes them under gMutex into the peer's queue; a read
// pops them under the lock and converts them after it. Callbacks are collected while locked and
// called once the lock is free, since they may call straight back into these functions. The
// factory has to be set before streams are created, and two streams must be linked before anything
// can be written.
#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

using namespace zd::nwstreams;
using zd::variable::StreamCallback;

// Negative codes are final, while the two positive ones come together with mustWait and mean that
// the same call may succeed later.
constexpr MgErr kNoSuchStream = -314004, kOtherEndIsGone = -314340, kNothingToRead = 314000, kNoRoom = 314001;

class Buffer final : public ElementBuffer {
public:
    uint32_t GetSize() const override { return static_cast<uint32_t>(bytes.size()); }
    MgErr Resize(uint32_t size) override {
        bytes.resize(size);
        return kErrNone;
    }
    uint8_t* GetWritableData() override { return reinterpret_cast<uint8_t*>(bytes.data()); }
    const uint8_t* GetData() const override { return reinterpret_cast<const uint8_t*>(bytes.data()); }
    std::string bytes;  // which allocates nothing for a number
};
class Writing final : public WritingSequence {
public:
    ElementBuffer* Next() override { return &m_next; }
    // Copies, because Next gives out the same buffer for each element. What was put there without
    // a Commit is overwritten by the next one.
    void Commit() override { done.push_back(m_next); }
    std::vector<Buffer> done;

private:
    Buffer m_next;
};
class Reading final : public ReadingSequence {
public:
    explicit Reading(std::vector<Buffer> buffers) : m_buffers(std::move(buffers)) {}
    // There is no check for the end, so a converter must not ask for more elements than Count
    // tells.
    ElementBuffer* Next() override { return &m_buffers[m_at++]; }
    void Rewind() override { m_at = 0; }
    uint32_t Count() const override { return static_cast<uint32_t>(m_buffers.size()); }

private:
    std::vector<Buffer> m_buffers;
    size_t m_at = 0;
};

// A ring, which needs no more memory once it has been as full as it gets.
class Queue {
public:
    size_t Size() const { return m_count; }
    void Push(Buffer&& element) {
        if (m_count == m_ring.size()) {
            // Turns the oldest element to index 0 before the ring grows. With 16 elements and
            // m_first at 5, the newest five lie at 0 to 4; without the turn, the new space would
            // open up in the middle of the order. Afterwards the next element goes to index 16 of
            // 32.
            std::rotate(m_ring.begin(), m_ring.begin() + static_cast<ptrdiff_t>(m_first), m_ring.end());
            m_first = 0;
            m_ring.resize(std::max<size_t>(16, m_count * 2));
        }
        m_ring[(m_first + m_count++) % m_ring.size()] = std::move(element);
    }
    // The queue must not be empty. Read checks the size before it pops.
    Buffer Pop() {
        Buffer element = std::move(m_ring[m_first]);
        m_first = (m_first + 1) % m_ring.size();
        m_count--;
        return element;
    }

private:
    std::vector<Buffer> m_ring;
    size_t m_first = 0, m_count = 0;
};

struct Stream {
    std::wstring url;
    std::string type;
    // The peer is kept as a number and looked up at each use, so an end that was removed is simply
    // not found. 0 means not linked.
    uint32_t readerSize = 0, writerSize = 0, peer = 0;
    StreamCallback linked = nullptr, canRead = nullptr, canWrite = nullptr, everyN = nullptr;
    uint32_t n = 0;  // of everyN
    IDataConverter* converter = nullptr;
    Queue queue;  // of a reader
    // Elements written or read through this end; the getters for written and for read elements
    // both return it.
    uint64_t count = 0;
    bool isOrphan = false, isWaiting = false;  // isWaiting: since its last transfer found nothing, or no room
};

std::mutex gMutex;  // guards what follows; free when the engine is called back
std::map<uint32_t, Stream> gStreams;
// Numbers start at 1 and are not given again, which leaves 0 free to mean no stream.
uint32_t gLast;
IDataConverterFactory* gFactory;

// The caller must hold gMutex for as long as it uses the result, because another thread could
// otherwise erase the stream. Adding other streams does not move it, as a map keeps its nodes in
// place.
Stream* At(uint32_t number) {
    const auto found = gStreams.find(number);
    return found == gStreams.end() ? nullptr : &found->second;
}
uint32_t Find(const wchar_t* url) {
    for (const auto& [number, stream] : gStreams)
        if (stream.url == url) return number;
    return 0;
}
// To be called without gMutex: it is not recursive, and a callback that reads or writes would
// block forever.
void Call(StreamCallback callback, uint32_t stream) {
    if (callback) callback(stream, 0, 0);
}

}  // namespace

EXPORT void zd_nwstreams_initStreamManager(MgErr* error, IDataConverterFactory* factory) {
    gFactory = factory;
    *error = kErrNone;
}
EXPORT void zd_nwstreams_uninitStreamManager(MgErr*) {
    // No lock is taken here, so all other calls must have ended by now. Streams do not release
    // their converters themselves, hence the loop before the clear.
    for (auto& [number, stream] : gStreams) stream.converter->Release();
    gStreams.clear();
}

EXPORT void zd_nwstreams_createRemoteBidirectionalStream(uint64_t, const wchar_t* url, uint32_t readerSize,
                                                         uint32_t writerSize, uint32_t, const void* type,
                                                         uint32_t typeBytes, StreamCallback linked,
                                                         StreamCallback canRead, StreamCallback canWrite,
                                                         uint32_t* number, MgErr* error, uint32_t,
                                                         uint64_t* identifier) {
    const std::lock_guard lock(gMutex);
    uint8_t formats[IDataConverterFactory::kFormats];
    uint32_t count = 0;
    Stream stream;
    *error = gFactory->GetSupportedFormats(type, typeBytes, formats, &count);
    // Takes the second format when there are several, and the first if it is the only one: a count
    // of 3 gives index 1, a count of 1 gives index 0.
    if (!*error)
        *error = gFactory->CreateConverter(formats[std::min(count - 1, 1u)], type, typeBytes, &stream.converter);
    // On an error nothing has been stored yet, and the caller's number stays as it was.
    if (*error) return;
    stream.url = url;
    stream.type.assign(static_cast<const char*>(type), typeBytes);
    stream.readerSize = readerSize;
    stream.writerSize = writerSize;
    stream.linked = linked;
    stream.canRead = canRead;
    stream.canWrite = canWrite;
    *number = ++gLast;
    if (identifier) *identifier = gLast;
    gStreams.emplace(gLast, std::move(stream));
}

EXPORT void zd_nwstreams_linkStream(const wchar_t* a, const wchar_t* b, MgErr* error) {
    uint32_t first, second;
    StreamCallback callback = nullptr;
    {
        const std::lock_guard lock(gMutex);
        first = Find(a);
        second = Find(b);
        *error = first && second ? kErrNone : kNoSuchStream;
        if (*error) return;
        gStreams[first].peer = second;
        gStreams[second].peer = first;
        // Read while still locked, as the stream may be gone once the lock is free. This one
        // callback is called for both ends, which it can tell apart by the number.
        callback = gStreams[first].linked;
    }
    Call(callback, first);
    Call(callback, second);
}
EXPORT void zd_nwstreams_isStreamLinked(uint32_t number, uint8_t, uint8_t* linked, uint32_t, MgErr* error) {
    const std::lock_guard lock(gMutex);
    const Stream* const stream = At(number);
    *linked = stream && stream->peer;
    *error = stream ? kErrNone : kNoSuchStream;
}

// The other end lives on as an orphan. What is already in its queue can still be read, and an
// error comes only when it asks for more than is left.
EXPORT void zd_nwstreams_removeStream(uint32_t number, MgErr* error) {
    uint32_t peer = 0;
    StreamCallback linked = nullptr, canRead = nullptr;
    {
        const std::lock_guard lock(gMutex);
        Stream* const stream = At(number);
        *error = stream ? kErrNone : kNoSuchStream;
        if (!stream) return;
        if (Stream* const other = At(stream->peer)) {
            // All that the calls below need is copied here, because neither stream may be touched
            // after unlocking.
            peer = stream->peer;
            other->peer = 0;
            other->isOrphan = true;
            linked = other->linked;
            canRead = other->canRead;
        }
        stream->converter->Release();
        gStreams.erase(number);
    }
    // Without a peer there is nobody to tell.
    if (!peer) return;
    Call(linked, peer);
    Call(canRead, peer);  // there is nothing more to wait for
}
EXPORT void zd_nwstreams_getStreamRefnum(const wchar_t* url, uint32_t* number, MgErr* error) {
    const std::lock_guard lock(gMutex);
    *number = Find(url);
    *error = *number ? kErrNone : kNoSuchStream;
}

// What is written goes at once into the other end's queue, which holds what both buffers do.
static void Write(uint32_t number, Buffer* elements, size_t count, MgErr* error, uint8_t* mustWait) {
    uint32_t peer;
    StreamCallback canRead, everyN = nullptr;
    uint64_t written;
    {
        // Covers the check for room and the push together, so two writers cannot both take the
        // last free place.
        const std::lock_guard lock(gMutex);
        Stream* const stream = At(number);
        Stream* const other = stream ? At(stream->peer) : nullptr;
        *error = !stream ? kNoSuchStream : stream->isOrphan ? kOtherEndIsGone : MgErr{kErrNone};
        if (*error) return;
        *mustWait = !other || other->queue.Size() + count > size_t{other->readerSize} + stream->writerSize;
        // Set on each attempt, so a write that succeeds also clears it and the reader stops
        // calling canWrite.
        stream->isWaiting = *mustWait;
        // A write goes in whole or not at all. With sizes of 10 and 5 and 12 elements queued, 3
        // more fit, but of 4 none is taken. An end that is not linked yet has to wait as well.
        if (*mustWait) {
            *error = kNoRoom;
            return;
        }
        for (size_t i = 0; i < count; i++) other->queue.Push(std::move(elements[i]));
        stream->count += count;
        written = stream->count;
        // An n of 0 means no callback, and testing it first avoids a division by zero. The total
        // is checked once a write: with n at 4 and single elements, the calls come at 4, 8 and 12.
        if (stream->n && !(written % stream->n)) everyN = stream->everyN;
        peer = stream->peer;
        // A reader is told only if its last read came away empty-handed. The flag stays set until
        // it reads again, so further writes before that call it too.
        canRead = other->isWaiting ? other->canRead : nullptr;
    }
    Call(canRead, peer);
    if (everyN) everyN(number, static_cast<uint32_t>(written), 0);
}
// Gives each element to take, and returns what converts them; null with an error. count: -1 for all that there are.
template <class Take>
static IDataConverter* Read(uint32_t number, int32_t count, MgErr* error, uint8_t* mustWait, Take take) {
    uint32_t peer;
    StreamCallback canWrite = nullptr;
    IDataConverter* converter;
    {
        const std::lock_guard lock(gMutex);
        Stream* const stream = At(number);
        *error = stream ? kErrNone : kNoSuchStream;
        if (!stream) return nullptr;
        // For "all", at least one is wanted, so an empty queue makes the caller wait and does not
        // count as a successful read of nothing.
        const size_t wanted = count < 0 ? std::max<size_t>(stream->queue.Size(), 1) : static_cast<size_t>(count);
        // Fewer than wanted means that none is taken: with 3 queued, a read of 5 leaves all 3 in
        // place.
        stream->isWaiting = stream->queue.Size() < wanted;
        if (stream->isWaiting) {
            *mustWait = !stream->isOrphan;
            *error = stream->isOrphan ? kOtherEndIsGone : kNothingToRead;
            return nullptr;
        }
        // Take runs under the lock, so it should only store the element and never call the engine.
        for (size_t i = 0; i < wanted; i++) take(stream->queue.Pop());
        stream->count += wanted;
        // Handed back so that the caller can convert without holding up the other streams.
        converter = stream->converter;
        peer = stream->peer;
        // A writer is called only if its last write found no room. The peer may be missing, as the
        // rest of an orphan's queue is read this way too.
        if (const Stream* const other = At(peer); other && other->isWaiting) canWrite = other->canWrite;
    }
    Call(canWrite, peer);
    return converter;
}
static IDataConverter* ConverterOf(uint32_t number) {
    const std::lock_guard lock(gMutex);
    const Stream* const stream = At(number);
    return stream ? stream->converter : nullptr;
}

EXPORT void zd_nwstreams_readStream(uint32_t number, void* data, MgErr* error, uint8_t* mustWait) {
    Buffer element;
    IDataConverter* const converter =
        Read(number, 1, error, mustWait, [&](Buffer&& next) { element = std::move(next); });
    // The element has already left the queue, so it is not there to read again if the conversion
    // fails.
    if (converter) *error = converter->DeserializeElement(&element, data);
}
EXPORT void zd_nwstreams_writeStream(uint32_t number, const void* data, MgErr* error, uint8_t* mustWait) {
    Buffer element;
    IDataConverter* const converter = ConverterOf(number);
    *error = converter ? converter->SerializeElement(data, &element) : kNoSuchStream;
    // Conversion comes first, so an element that cannot be converted never reaches the queue and
    // does not count as written.
    if (!*error) Write(number, &element, 1, error, mustWait);
}
EXPORT void zd_nwstreams_multiReadStream(uint32_t number, uint32_t count, void* data, MgErr* error, uint8_t* mustWait) {
    std::vector<Buffer> elements;
    // The cast makes 0xFFFFFFFF the -1 that asks Read for all elements.
    IDataConverter* const converter = Read(number, static_cast<int32_t>(count), error, mustWait,
                                           [&](Buffer&& next) { elements.push_back(std::move(next)); });
    if (!converter) return;
    Reading sequence(std::move(elements));
    *error = converter->DeserializeElements(&sequence, static_cast<UHandle*>(data));
}
EXPORT void zd_nwstreams_multiWriteStream(uint32_t number, uint32_t count, const void* data, MgErr* error,
                                          uint8_t* mustWait) {
    Writing sequence;
    IDataConverter* const converter = ConverterOf(number);
    *error =
        converter ? converter->SerializeElements(count, static_cast<const UHandle*>(data), &sequence) : kNoSuchStream;
    // The number of elements is taken from what the converter committed, not from count.
    if (!*error) Write(number, sequence.done.data(), sequence.done.size(), error, mustWait);
}

EXPORT void zd_nwstreams_getAllowedAccess(uint32_t number, uint32_t* access, MgErr* error) {
    const std::lock_guard lock(gMutex);
    const Stream* const stream = At(number);
    *error = stream ? kErrNone : kNoSuchStream;
    *access = !stream ? 0 : stream->readerSize ? 1 : 2;
}
EXPORT void zd_nwstreams_getDataType(uint32_t number, void* data, uint32_t* bytes, MgErr* error) {
    const std::lock_guard lock(gMutex);
    const Stream* const stream = At(number);
    *error = stream ? kErrNone : kNoSuchStream;
    if (!stream) return;
    const auto size = static_cast<uint32_t>(stream->type.size());
    // With null data only the size is returned, so a caller can ask first and then make room.
    // Otherwise bytes must hold the room on entry, and a type that is longer is cut off there.
    if (data) std::memcpy(data, stream->type.data(), std::min(*bytes, size));
    *bytes = size;
}

// The values are expressions that use the local variable stream, so they are evaluated under the
// lock and only if it exists. For an unknown number the outputs are not written.
#define TWO_VALUES(name, first, second)                                                        \
    EXPORT void zd_nwstreams_##name(uint32_t number, uint64_t* a, uint64_t* b, MgErr* error) { \
        const std::lock_guard lock(gMutex);                                                    \
        const Stream* const stream = At(number);                                               \
        *error = stream ? kErrNone : kNoSuchStream;                                            \
        if (stream) *a = first, *b = second;                                                   \
    }
#define ONE_VALUE(name, Type, value)                                          \
    EXPORT void zd_nwstreams_##name(uint32_t number, Type* a, MgErr* error) { \
        const std::lock_guard lock(gMutex);                                   \
        const Stream* const stream = At(number);                              \
        *error = stream ? kErrNone : kNoSuchStream;                           \
        if (stream) *a = value;                                               \
    }
// The zeros are fixed answers, as nothing is held back for a flush or in a remote buffer: Write
// puts elements directly into the peer's queue.
TWO_VALUES(getFlushBufferInfo, 0, 0)
TWO_VALUES(getBufferSize, stream->readerSize, stream->writerSize)
TWO_VALUES(getRemoteBufferInfo, 0, 0)
TWO_VALUES(getConnectionInfo, stream->peer != 0, stream->peer)
ONE_VALUE(getElementsAvailableForWriting, uint64_t, stream->writerSize)
ONE_VALUE(getElementsAvailableForReading, uint64_t, stream->queue.Size())
ONE_VALUE(getWrittenElementsCount, uint64_t, stream->count)
ONE_VALUE(getReadElementsCount, uint64_t, stream->count)
ONE_VALUE(isStreamOrphan, uint8_t, stream->isOrphan)

EXPORT void zd_nwstreams_activateStream(uint32_t, MgErr* error) {
    *error = kErrNone;
}
EXPORT void zd_nwstreams_linkTimedOutStream(uint32_t, MgErr* error) {
    *error = kErrNone;
}
EXPORT void zd_nwstreams_setFlushStream(uint32_t, int32_t, MgErr* error) {
    *error = kErrNone;
}
EXPORT void zd_nwstreams_registerEveryNCallback(uint32_t number, uint32_t n, StreamCallback callback, uint32_t,
                                                MgErr* error) {
    const std::lock_guard lock(gMutex);
    Stream* const stream = At(number);
    *error = stream ? kErrNone : kNoSuchStream;
    // A later registration replaces the earlier one, and an n of 0 ends the calls.
    if (stream) stream->everyN = callback, stream->n = n;
}
// The callback is not kept. Ends learn of linking and unlinking through the linked callback that
// was given when they were created.
EXPORT void zd_nwstreams_registerConnectionCallback(uint32_t, StreamCallback, uint32_t, MgErr* error) {
    *error = kErrNone;
}
EXPORT void zd_nwstreams_registerEventCallbackComplete(uint32_t, uint32_t, MgErr* error) {
    *error = kErrNone;
}
EXPORT void zd_nwstreams_unregisterEventCallback(uint32_t, uint32_t, MgErr* error) {
    *error = kErrNone;
}

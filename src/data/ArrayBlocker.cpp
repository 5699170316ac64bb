/*
 * Feeds a vectorised loop block by block. PrepareBlocks lays out a header and one state per
 * operand in the caller's block memory, lets each operand use its own array or a buffer behind the
 * states, and sets the outputPtr that the loop works on. IterateBlocks copies finished results
 * from buffers to their arrays, moves the operands on and refills the buffers until nothing is
 * left. The memory holds pointers into itself, so it must stay unchanged and in place between the
 * calls. Preparation has a fixed order: measure the buffers, count the inputs, compute the
 * padding, then place the operands.
 */
#include "data/ArrayBlocker.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "qxrt/Arrays.h"

namespace {

// The state of an operand from one block to the next.
struct BlockArrayState {
    uint8_t* current;  // the first element of the block, in the operand's own array
    // For a writeable, aligned handle this is the room in the handle rather than its number of
    // elements. PlaceInPlace compares it with the padded total.
    uint64_t count;
    int64_t stride;
    // A buffer for the last elements and their padding, when the array is used in place; otherwise null.
    uint8_t* tailBuffer;
    uint8_t* last;  // the last element of the array: the padding consists of copies of it
    uint32_t elementSize;
    bool direct;  // the loop works in the array itself, up to its end
    bool aligned;
    bool contiguous;
};
// The block memory contains this header, a state for each operand, and from the next aligned address on the buffers
// with room for elementsPerBlock elements each.
struct BlockMemoryHeader {
    BlockArrayState* states;
    uint64_t elementsPerBlock;
    // This still counts the block that the loop is working on; NextBlock subtracts lastCount when
    // that block is done.
    uint64_t remaining;  // elements, including the padding
    uint64_t padding;
    // The size of the block handed out last, including any padding in it.
    uint64_t lastCount;
    // When false, IterateBlocks answers 0 without touching an operand.
    bool workNeeded;
};
// The states start directly behind the header. As both sizes are multiples of 8, the pointers in
// them are aligned whenever the block memory is.
static_assert(sizeof(BlockArrayState) == 48 && sizeof(BlockMemoryHeader) == 48);

bool IsVerbose() {
    return GetSetting("beVerboseInBlocker");
}

bool IsAligned(const void* address, uint32_t alignment) {
    return reinterpret_cast<uintptr_t>(address) % alignment == 0;
}
// The count at the start of a handle takes 4 bytes. Elements of 8 bytes or more begin at offset 8,
// smaller ones right behind the count.
uint32_t HeaderSize(const ArrayParameter& parameter) {
    return parameter.elementSize >= 8 ? 8 : 4;
}
UHandle* HandleOf(const ArrayParameter& parameter) {
    return static_cast<UHandle*>(parameter.inputArrayPtr);
}
StridedArray* StridedOf(const ArrayParameter& parameter) {
    return static_cast<StridedArray*>(parameter.inputArrayPtr);
}
bool IsScratch(const ArrayParameter& parameter) {
    return !parameter.is_input && !parameter.is_output;
}

// A null handle stays null and stands for an empty array. For a strided array the count is written
// into the caller's own record.
void SetCount(const ArrayParameter& parameter, uint64_t count) {
    if (!parameter.is_arrayHandle)
        StridedOf(parameter)->count = count;
    else if (const UHandle array = *HandleOf(parameter))
        *reinterpret_cast<int32_t*>(*array) = static_cast<int32_t>(count);
}

// Only logs: a null or misaligned block is still handed to the loop.
void CheckBlock(const ArrayParameter& parameter, uint32_t alignment) {
    if (!parameter.outputPtr || !IsAligned(parameter.outputPtr, alignment))
        DbgMsg(kDPrintf) << "STOP!!, this should never be happening";
}

// The size is a template argument so that each memcpy has a constant length. Strides are in bytes.
template <size_t size>
void CopyStrided(uint8_t* to, int64_t toStride, const uint8_t* from, int64_t fromStride, uint64_t count) {
    for (; count; count--, to += toStride, from += fromStride) std::memcpy(to, from, size);
}
// Copies elements. False when their size is only supported without gaps between them.
bool CopyElements(uint8_t* to, int64_t toStride, const uint8_t* from, int64_t fromStride, uint64_t count,
                  uint32_t size) {
    // Dense data of any element size go in one copy. With gaps on either side, only the sizes
    // listed below work.
    if (toStride == size && fromStride == size) {
        if (count) std::memcpy(to, from, count * size);
        return true;
    }
    switch (size) {
        case 1:
            CopyStrided<1>(to, toStride, from, fromStride, count);
            return true;
        case 2:
            CopyStrided<2>(to, toStride, from, fromStride, count);
            return true;
        case 4:
            CopyStrided<4>(to, toStride, from, fromStride, count);
            return true;
        case 8:
            CopyStrided<8>(to, toStride, from, fromStride, count);
            return true;
        case 16:
            CopyStrided<16>(to, toStride, from, fromStride, count);
            return true;
    }
    DbgMsg(kDWarn) << "nonsense parameter, size not 1,2,4,8 or 16";
    return false;
}

// Fills the buffer with the next elements of the array, and the padding behind them.
bool FillBuffer(uint8_t* buffer, const BlockArrayState& state, uint64_t count, uint64_t padding) {
    if (!CopyElements(buffer, state.elementSize, state.current, state.stride, count, state.elementSize)) return false;
    // The padding directly follows the copied elements: with 2 elements of 8 bytes and a padding
    // of 2, the copies go to offsets 16 and 24. Callers pass a padding other than 0 only for the
    // last block, where it still fits into the buffer.
    PaddingFill(state.last, state.elementSize, buffer + count * state.elementSize, static_cast<uint32_t>(padding));
    return true;
}

// A null handle leaves the state zeroed and the count 0, which makes the whole run empty, since
// the shortest input decides.
BlockArrayState StateOfInput(const ArrayParameter& parameter, uint32_t alignment, uint64_t* arrayCount) {
    BlockArrayState state = {};
    state.elementSize = parameter.elementSize;
    *arrayCount = 0;
    if (!parameter.is_arrayHandle) {
        const StridedArray& array = *StridedOf(parameter);
        state.current = array.first;
        state.stride = array.stride;
        state.count = *arrayCount = array.count;
    } else if (const UHandle array = *HandleOf(parameter)) {
        const uint32_t header = HeaderSize(parameter);
        state.current = *array + header;
        state.stride = parameter.elementSize;
        // A negative count is taken as 0.
        state.count = *arrayCount = static_cast<uint64_t>(std::max(*reinterpret_cast<const int32_t*>(*array), 0));
        // Here the room replaces the count: a handle of 88 bytes with 8-byte elements has room for
        // (88 - 8) / 8 = 10, even if it holds just 6. The true count still goes out through
        // arrayCount.
        if (parameter.is_writeable && IsAligned(state.current, alignment))
            state.count = (static_cast<uint64_t>(DSGetHandleSize(array)) - header) / parameter.elementSize;
    }
    state.aligned = IsAligned(state.current, alignment);
    state.contiguous = state.stride == parameter.elementSize;
    return state;
}

class Preparation {
public:
    explicit Preparation(BlockingParameters* parameters) : m_parameters(*parameters) {}
    uint32_t Run(int32_t mostElements);

private:
    ArrayParameter& Parameter(uint32_t i) const { return m_parameters.arrayParameters[i]; }
    // The answer 0 means that there is no block; prepareError tells a failure from an empty run.
    uint32_t Fail(MgErr err) {
        m_parameters.prepareError = err;
        return 0;
    }
    void Classify();
    bool MeasureBlocks();
    MgErr Place(ArrayParameter& parameter, BlockArrayState& state);
    MgErr MakeOutput(ArrayParameter& parameter, BlockArrayState& state);
    MgErr PlaceInPlace(ArrayParameter& parameter, BlockArrayState& state);
    uint8_t* NewBuffer(uint32_t elementSize);
    uint64_t FirstCount() const;
    uint64_t Total() const { return m_count + m_header->padding; }
    // A count equal to elementsPerBlock is a multiple of elementsPerIteration and so has no
    // padding. That is why "less than" is enough where padding is concerned.
    bool FitsOneBlock() const { return m_count < m_header->elementsPerBlock; }

    BlockingParameters& m_parameters;
    BlockMemoryHeader* m_header = nullptr;
    uint8_t* m_buffers = nullptr;
    uint64_t m_count = 0;                                                // the number of elements in the shortest input
    bool m_inBuffers = false, m_tails = false, m_paddedInPlace = false;  // true if there is any such operand
};

void Preparation::Classify() {
    for (uint32_t i = 0; i < m_parameters.numberOfParameters; i++) {
        const ArrayParameter& parameter = Parameter(i);
        BlockArrayState& state = m_header->states[i];
        if (parameter.is_input) {
            uint64_t count;
            state = StateOfInput(parameter, m_parameters.alignment, &count);
            // m_count starts as the caller's limit and shrinks to the shortest input: with a limit
            // of 100 and inputs of 80 and 96 elements it ends at 80.
            m_count = std::min(m_count, count);
        } else {
            // Outputs that are made are dense by nature. Their address is still null here and is
            // set by MakeOutput; scratch operands get only an outputPtr.
            state = {};
            state.elementSize = parameter.elementSize;
            state.stride = parameter.elementSize;
            state.aligned = state.contiguous = true;
        }
    }
}

// Computes how many elements fit into the buffers, if every operand needs one except for outputs that are made. False
// when there isn't even room for one iteration.
bool Preparation::MeasureBlocks() {
    const uint32_t perIteration = m_parameters.elementsPerIteration, alignment = m_parameters.alignment;
    uint64_t bytesPerElement = 0, lost = 0;
    for (uint32_t i = 0; i < m_parameters.numberOfParameters; i++) {
        const ArrayParameter& parameter = Parameter(i);
        if (parameter.elementSize == 0) return false;
        // MakeOutput gives such an operand a handle that is aligned and has room for the padding,
        // so it never takes a buffer.
        if (!parameter.is_input && parameter.is_output) continue;
        bytesPerElement += parameter.elementSize;
        // The next buffer must be aligned.
        if (uint64_t{parameter.elementSize} * perIteration % alignment) lost += alignment - 1;
    }
    const auto memory = static_cast<uint8_t*>(m_parameters.blockMemory);
    // NewBuffer rounds each buffer up, which costs at most alignment - 1 bytes. This is reserved
    // here, since NewBuffer itself doesn't check for the end of the memory.
    const uint64_t used = static_cast<uint64_t>(m_buffers - memory) + lost;
    if (!bytesPerElement || used >= kBlockMemoryBytes) return false;
    // Dividing and multiplying by perIteration rounds down to whole iterations. With two 8-byte
    // inputs, one made output, 4 elements per iteration and an alignment of 32, the header and
    // states take 192 bytes; in aligned memory (32768 - 192) / 16 = 2036 elements remain, which is
    // already a multiple of 4.
    m_header->elementsPerBlock = (kBlockMemoryBytes - used) / bytesPerElement / perIteration * perIteration;
    return m_header->elementsPerBlock != 0;
}

uint8_t* Preparation::NewBuffer(uint32_t elementSize) {
    uint8_t* const buffer = m_buffers;
    // The mask works because the alignment is a power of two: 100 bytes at an alignment of 32
    // become (100 + 31) & ~31 = 128, and the next buffer starts aligned as well.
    const uint64_t bytes = elementSize * m_header->elementsPerBlock, mask = m_parameters.alignment - 1;
    m_buffers += (bytes + mask) & ~mask;
    return buffer;
}

MgErr Preparation::MakeOutput(ArrayParameter& parameter, BlockArrayState& state) {
    if (!parameter.is_arrayHandle) {
        DbgMsg(kDWarn) << "nonsense parameter, output only but not arrayHandle";
        return kErrBadArg;
    }
    UHandle& array = *HandleOf(parameter);
    const uint32_t header = HeaderSize(parameter);
    // Room for the padding is included, so the loop can write whole iterations straight into the
    // handle. For 10 elements of 8 bytes and a padding of 2 this is 8 + 12 * 8 = 104 bytes; Place
    // then stores the count 10.
    const size_t size = header + Total() * parameter.elementSize;
    if (array) {
        if (const MgErr err = DSSetAlignedHandleSize(array, size, m_parameters.alignment, header)) return err;
    } else {
        array = DSNewAlignedHandle(size, m_parameters.alignment, header);
        if (!array) return kErrNoMemory;
    }
    parameter.outputPtr = state.current = *array + header;
    state.direct = true;
    return kErrNone;
}

// Uses an array in place, since the loop only lacks the padding. Padding may overwrite the memory behind the elements,
// unless this contains further elements of an array that keeps them.
MgErr Preparation::PlaceInPlace(ArrayParameter& parameter, BlockArrayState& state) {
    const uint64_t padding = m_header->padding;
    parameter.outputPtr = state.current;
    // Without padding the array already has whole iterations, and the loop can run to its end.
    state.direct = padding == 0;
    if (state.direct) return kErrNone;
    // With 6 elements and 4 per iteration the padding is 2, so the handle needs room for 8. An
    // output may lose elements behind m_count, as its count is set to m_count anyway. A pure input
    // may not: if its own count is larger, the padding would overwrite elements that it keeps.
    const bool mayPad = parameter.is_writeable && parameter.is_arrayHandle && state.count >= Total() &&
                        (parameter.is_output ||
                         *reinterpret_cast<const int32_t*>(**HandleOf(parameter)) <= static_cast<int64_t>(m_count));
    if (mayPad) {
        PaddingFill(state.last, state.elementSize, state.last + state.elementSize, static_cast<uint32_t>(padding));
        state.direct = m_paddedInPlace = true;
        return kErrNone;
    }
    state.tailBuffer = NewBuffer(state.elementSize);
    // A long array is used in place for all blocks but the last, and only that one goes through
    // the tail buffer. A short one goes through the buffer as a whole from the start.
    if (!FitsOneBlock()) {
        m_tails = true;
        return kErrNone;
    }
    m_inBuffers = true;
    parameter.outputPtr = state.tailBuffer;
    return FillBuffer(state.tailBuffer, state, m_count, padding) ? kErrNone : kErrBadArg;
}

// Gives one operand its first block. It needs the final m_count and padding, and an m_count of at
// least 1, because the last element is addressed through m_count - 1.
MgErr Preparation::Place(ArrayParameter& parameter, BlockArrayState& state) {
    MgErr err = kErrNone;
    if (IsScratch(parameter)) {
        parameter.outputPtr = NewBuffer(parameter.elementSize);
        // Scratch memory holds only elementsPerBlock elements, so it limits the block size just as
        // a copied operand does.
        m_inBuffers = true;
        return kErrNone;
    }
    if (!parameter.is_input) {
        err = MakeOutput(parameter, state);
    } else {
        state.last = state.current + static_cast<int64_t>(m_count - 1) * state.stride;
        if (state.aligned && state.contiguous) {
            err = PlaceInPlace(parameter, state);
        } else {
            parameter.outputPtr = NewBuffer(parameter.elementSize);
            m_inBuffers = true;
            // If there are more elements than fit, the first block carries no padding; NextBlock
            // adds it to the last one.
            const uint64_t first = std::min(m_count, m_header->elementsPerBlock);
            if (!FillBuffer(parameter.outputPtr, state, first, FitsOneBlock() ? m_header->padding : 0))
                err = kErrBadArg;
        }
    }
    // Comes after placing, since a made output has no handle to store the count in before. An
    // array that is both input and output is shortened to m_count here.
    if (!err && parameter.is_output) SetCount(parameter, m_count);
    return err;
}

// Chooses the size of the first block, padding included; NextBlock works out the later ones.
uint64_t Preparation::FirstCount() const {
    const uint64_t total = Total(), perIteration = m_parameters.elementsPerIteration,
                   perBlock = m_header->elementsPerBlock;
    // With no operand in a buffer and no limit, the loop gets everything at once. If there are
    // tails, the last iteration is held back, so that it can run in the tail buffers.
    if (!m_parameters.limitIterationsToCache && !m_inBuffers) return m_tails ? total - perIteration : total;
    if (perBlock < m_count) return perBlock;
    // Even when all fits one block, the last iteration is split off if nothing is buffered or some
    // array was padded in place. For 10 elements, 4 per iteration and nothing buffered, the total
    // is 12: the first block has 8 elements and the second 4.
    if (perIteration < m_count && !(m_inBuffers && !m_paddedInPlace)) return total - perIteration;
    return total;
}

uint32_t Preparation::Run(int32_t mostElements) {
    m_parameters.prepareError = kErrNone;
    if (!m_parameters.arrayParameters) return 0;
    const uint32_t alignment = m_parameters.alignment, perIteration = m_parameters.elementsPerIteration;
    // The second test refuses alignments that aren't powers of two, on which the masks here and in
    // NewBuffer rely.
    if (!alignment || alignment & (alignment - 1) || !m_parameters.blockMemory || !perIteration)
        return Fail(kErrBadArg);
    const size_t states = sizeof(BlockArrayState) * m_parameters.numberOfParameters;
    // The states may take at most half of the memory: 16384 / 48 allows 341 operands. A call
    // without operands is an error as well.
    if (states > kBlockMemoryBytes / 2 || !states) return Fail(kErrBadArg);

    const auto memory = static_cast<uint8_t*>(m_parameters.blockMemory);
    // The header starts zeroed, so workNeeded is false on every return before the end of this
    // method.
    m_header = new (memory) BlockMemoryHeader{};
    m_header->states = reinterpret_cast<BlockArrayState*>(memory + sizeof(BlockMemoryHeader));
    const uintptr_t behind = reinterpret_cast<uintptr_t>(m_header->states) + states;
    // The negated address, masked, is the distance to the next aligned one: an address that is 16
    // above a multiple of 32 needs 16 more bytes.
    m_buffers = memory + sizeof(BlockMemoryHeader) + states + (-behind & (alignment - 1));
    if (!MeasureBlocks()) return Fail(kErrBadArg);
    m_count = static_cast<uint64_t>(std::max(mostElements, 0));
    Classify();
    // Outputs become empty, but no handle is made for them. prepareError stays 0, as having no
    // elements isn't an error.
    if (m_count == 0) {
        for (uint32_t i = 0; i < m_parameters.numberOfParameters; i++)
            if (Parameter(i).is_output) SetCount(Parameter(i), 0);
        return 0;
    }
    // The outer remainder turns a full iteration of padding into none. With 4 per iteration, 10
    // elements give (4 - 2) % 4 = 2, and 12 give 4 % 4 = 0.
    m_header->padding = (perIteration - m_count % perIteration) % perIteration;
    for (uint32_t i = 0; i < m_parameters.numberOfParameters; i++) {
        if (const MgErr err = Place(Parameter(i), m_header->states[i])) return Fail(err);
        CheckBlock(Parameter(i), alignment);
    }
    m_header->remaining = Total();
    m_header->lastCount = FirstCount();
    // Without buffers all results are in their arrays when the loop has run.
    m_header->workNeeded = m_inBuffers || m_header->lastCount != Total();
    if (IsVerbose()) {
        uint32_t made = 0;
        for (uint32_t i = 0; i < m_parameters.numberOfParameters; i++)
            made += Parameter(i).is_output && !Parameter(i).is_input;
        DbgMsg(kDPrintf) << "VVVVV VectorAST Prepare:       numberOfArrays = " << m_parameters.numberOfParameters
                         << " inputs " << m_parameters.numberOfParameters - made << "  outputs  " << made
                         << " minArraySize " << m_count;
        DbgMsg(kDPrintf) << "total size in elements with padding " << Total();
        DbgMsg(kDPrintf) << "actual size  in elements (no padding) " << m_count;
        if (!m_header->workNeeded) DbgMsg(kDPrintf) << "PrepareBlocks() NO WORK NEEDED in Iterate";
    }
    return static_cast<uint32_t>(m_header->lastCount);
}

// ---- The next block

struct Pass {
    uint64_t finished;  // elements of the last block that belong to the arrays
    // Elements that follow the finished block, including the padding; 0 when the loop is done.
    uint64_t left;
    uint64_t next;     // elements of the next block, including the padding
    uint64_t padding;  // elements of padding in the next block
    bool fitsOneBlock;
};

// Saves the results of the finished block, then moves the operand to the next one. The order
// matters, because refilling the buffer destroys the results in it.
bool AdvanceOperand(ArrayParameter& parameter, BlockArrayState& state, const Pass& pass) {
    const int64_t advance = static_cast<int64_t>(pass.finished) * state.stride;
    if (state.direct) {
        if (pass.left) parameter.outputPtr = state.current += advance;
        return true;
    }
    // An operand that isn't direct has either a tail buffer or a buffer that it has used from the
    // start; in the second case outputPtr still points to it.
    uint8_t* const buffer = state.tailBuffer ? state.tailBuffer : parameter.outputPtr;
    // While an array with a tail buffer is used in place, outputPtr differs from the buffer and
    // there is nothing to copy back.
    if (parameter.outputPtr == buffer && parameter.is_output &&
        !CopyElements(state.current, state.stride, buffer, state.elementSize, pass.finished, state.elementSize))
        return false;
    if (!pass.left) return true;
    state.current += advance;
    // The tail buffer is used only for the last block, and only if that has padding.
    const bool inPlace = state.tailBuffer && !(pass.fitsOneBlock && pass.padding);
    parameter.outputPtr = inPlace ? state.current : buffer;
    return inPlace || FillBuffer(buffer, state, pass.next - pass.padding, pass.padding);
}

// For 10 elements, 4 per iteration and blocks of 4, remaining starts at 12. The first call finds 8
// left and hands out 4; the second finds 4 left and hands out 2 elements with 2 of padding; the
// third finds none left, copies back the 2 real elements and answers 0.
uint64_t NextBlock(BlockingParameters& parameters, BlockMemoryHeader& header) {
    Pass pass = {};
    pass.left = header.remaining - header.lastCount;
    pass.next = std::min(pass.left, header.elementsPerBlock);
    pass.fitsOneBlock = pass.next == pass.left;
    pass.padding = pass.left && pass.fitsOneBlock ? header.padding : 0;
    // The padding lies in the last block alone, so it is subtracted only when nothing is left.
    // Otherwise copies of the last element would be written behind the end of the arrays.
    pass.finished = header.lastCount - (pass.left ? 0 : header.padding);
    for (uint32_t i = 0; i < parameters.numberOfParameters; i++) {
        ArrayParameter& parameter = parameters.arrayParameters[i];
        // Scratch operands keep the same memory for all blocks, and nothing is copied into it or
        // out of it.
        if (IsScratch(parameter)) continue;
        if (!AdvanceOperand(parameter, header.states[i], pass)) {
            parameters.prepareError = kErrBadArg;
            // Later calls then answer 0 at once. A failure looks like the normal end to the loop;
            // only prepareError shows the difference.
            header.workNeeded = false;
            return 0;
        }
        CheckBlock(parameter, parameters.alignment);
    }
    header.remaining = pass.left;
    header.lastCount = pass.next;
    header.workNeeded = pass.next != 0;
    return pass.next;
}

}  // namespace

void PaddingFill(const void* element, uint32_t elementSize, void* destination, uint32_t count) {
    FillArrayElts(element, static_cast<int32_t>(elementSize), destination, count);
}

uint32_t PrepareBlocks(BlockingParameters* parameters, int32_t mostElements) {
    // Read once, so that the messages at the beginning and the end come in pairs.
    const bool verbose = IsVerbose();
    if (verbose) {
        DbgMsg(kDPrintf) << "PrepareBlocks() begin";
        DumpBlockingParameters(parameters);
    }
    const uint32_t count = Preparation(parameters).Run(mostElements);
    if (verbose) {
        DbgMsg(kDPrintf) << "PrepareBlocks() end";
        DumpBlockingParameters(parameters);
        DbgMsg(kDPrintf) << "PrepareBlocks() returns interation Count: " << count;
    }
    return count;
}

// May be called only after PrepareBlocks has set up the header in the block memory. The call that
// answers 0 still does work: it copies the last results out of the buffers.
uint32_t IterateBlocks(BlockingParameters* parameters) {
    BlockMemoryHeader& header = *static_cast<BlockMemoryHeader*>(parameters->blockMemory);
    if (!header.workNeeded) return 0;
    const auto count = static_cast<uint32_t>(NextBlock(*parameters, header));
    if (IsVerbose()) {
        DbgMsg(kDPrintf) << "InterateBlocks() end";
        DbgMsg(kDPrintf) << "IterateBlocks() returns interation Count: " << count;
        DSHeapCheck(0);
    }
    return count;
}

void DumpBlockingParameters(const BlockingParameters* parameters) {
    const BlockingParameters& p = *parameters;
    const auto flag = [](uint8_t value) { return value ? "true" : "false"; };
    DbgMsg(kDPrintf) << "\nBlockingParameters       " << static_cast<const void*>(parameters);
    DbgMsg(kDPrintf) << "    arrayParameters        " << static_cast<const void*>(p.arrayParameters);
    DbgMsg(kDPrintf) << "    blockMemory            " << static_cast<const void*>(p.blockMemory);
    DbgMsg(kDPrintf) << "    elementsPerIteration   " << p.elementsPerIteration;
    DbgMsg(kDPrintf) << "    alignment              " << p.alignment;
    DbgMsg(kDPrintf) << "    numberOfParameters     " << p.numberOfParameters;
    DbgMsg(kDPrintf) << "    prepareError           " << p.prepareError;
    DbgMsg(kDPrintf) << "    limitIterationsToCache " << p.limitIterationsToCache;
    DbgMsg(kDPrintf) << "    unused1                " << p.unused1;
    DbgMsg(kDPrintf) << "    unused2                " << p.unused2;
    DbgMsg(kDPrintf) << "    unused3                " << p.unused3;
    // The operands are skipped when there is no parameter array, so this can be called before the
    // parameters are checked.
    for (uint32_t i = 0; p.arrayParameters && i < p.numberOfParameters; i++) {
        const ArrayParameter& array = p.arrayParameters[i];
        DbgMsg(kDPrintf) << "    arrayParameters[" << i << "]:";
        DbgMsg(kDPrintf) << "        outputPtr       " << static_cast<const void*>(array.outputPtr);
        DbgMsg(kDPrintf) << "        inputArrayPtr   " << static_cast<const void*>(array.inputArrayPtr);
        DbgMsg(kDPrintf) << "        elementSize     " << array.elementSize;
        DbgMsg(kDPrintf) << "        is_arrayHandle  " << flag(array.is_arrayHandle);
        DbgMsg(kDPrintf) << "        is_input        " << flag(array.is_input);
        DbgMsg(kDPrintf) << "        is_output       " << flag(array.is_output);
        DbgMsg(kDPrintf) << "        is_writeable    " << flag(array.is_writeable);
    }
}

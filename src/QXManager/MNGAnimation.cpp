#include "QXManager/MNGAnimation.h"

#include <libmng.h>

#include <algorithm>
#include <csetjmp>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <new>
#include <unordered_map>
#include <utility>

#include "QXManager/AnimationPriv.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "qxrt/Time.h"

namespace {

constexpr uint32_t kLongestSide = INT16_MAX;
constexpr uint64_t kMostPixels = uint64_t{1} << 27;  // pixels of a frame; files can claim any size
constexpr size_t kMostMemory = size_t{1} << 30;      // bytes for one animation
// Most time for drawing a frame or reading a file, beside that for its pixels: loops in a file need not have delays.
constexpr uint32_t kMostMs = 1000, kPixelsPerMs = 10000;

bool IsSize(uint32_t width, uint32_t height) {
    return width && height && width <= kLongestSide && height <= kLongestSide &&
           uint64_t{width} * height <= kMostPixels;
}
uint32_t NumberAt(const char* bytes) {
    uint32_t number;
    std::memcpy(&number, bytes, sizeof number);
    return __builtin_bswap32(number);
}
struct Chunk {
    const char* type;  // four letters, and then the data
    uint32_t length;   // of the data

    bool Is(const char* name) const { return !std::memcmp(type, name, 4); }
    template <size_t N>
    bool IsOneOf(const char (&names)[N][5]) const {
        return std::any_of(names, names + N, [this](const char* name) { return Is(name); });
    }
    uint32_t Id(size_t index) const {  // 0 behind the end of the data
        const auto byte = [&](size_t at) { return at < length ? static_cast<uint8_t>(type[4 + at]) : 0u; };
        return byte(2 * index) << 8 | byte(2 * index + 1);
    }
};

// Editors save a moving GIF with frames that are kept, and shown again in front of the next one:
//
//     SHOW first last   any number of them; a last one that is missing is the first
//     DEFI id           ids rise, from 1
//     IHDR ... IEND
//     DISC id           unless the frame stays
//
// The library reads freed memory over damaged files that have these chunks in any other order.
class KeptFrames {
public:
    bool IsNext(const Chunk& chunk) {  // whether a chunk stands where such a file has it
        static constexpr char kAnywhere[][5] = {"MHDR", "TERM", "BACK", "PLTE", "FRAM", "tRNS", "IDAT", "MEND"};
        if (chunk.Is("DEFI")) {
            const uint32_t before = std::exchange(m_id, chunk.Id(0));
            return Moves(kBetween, kDefined) && m_id > before;
        }
        if (chunk.Is("IHDR")) return Moves(kDefined, kInFrame);
        if (chunk.Is("IEND")) return Moves(kInFrame, kBetween);
        if (chunk.Is("DISC")) return m_place == kBetween && chunk.length == 2 && m_id && chunk.Id(0) == m_id;
        if (!chunk.Is("SHOW")) return chunk.IsOneOf(kAnywhere);
        const uint32_t first = chunk.Id(0), last = chunk.length == 2 ? first : chunk.Id(1);
        return m_place == kBetween && (chunk.length == 2 || chunk.length == 4) && first && first <= last &&
               last <= m_id;
    }

private:
    enum Place { kBetween, kDefined, kInFrame };
    bool Moves(Place from, Place to) { return std::exchange(m_place, to) == from; }
    Place m_place = kBetween;
    uint32_t m_id = 0;  // of the latest frame
};

// Takes over what the library may read of a file: frames that follow each other. Chunks that it doesn't know, and that
// needn't be understood, are left out. No other files are read: the library crashes over damaged ones that keep images,
// copy them and change them later, which few files do. It also crashes over frames without height or width, and over
// some whose bytes don't count in 32 bits.
bool TakeFrames(const std::string& file, std::string* frames, uint64_t* pixels) {
    static constexpr char kKnown[][5] = {"MHDR", "MEND", "LOOP", "ENDL", "DEFI", "BACK", "FRAM", "TERM", "SAVE",
                                         "SEEK", "nEED", "pHYg", "IHDR", "PLTE", "IDAT", "IEND", "JHDR", "JDAT",
                                         "JDAA", "JSEP", "tRNS", "gAMA", "cHRM", "sRGB", "iCCP", "tEXt", "zTXt",
                                         "iTXt", "bKGD", "pHYs", "sBIT", "sPLT", "hIST", "tIME"};
    static constexpr char kKeeps[][5] = {"SHOW", "DISC"};
    constexpr size_t kSignature = 8, kAround = 12;  // kAround: bytes of length, type and checksum
    KeptFrames kept;
    bool keeps = false, isInOrder = true;
    frames->assign(file, 0, kSignature);
    for (size_t at = kSignature; at < file.size();) {
        if (file.size() - at < kAround) return false;
        const Chunk chunk = {&file[at + 4], NumberAt(&file[at])};
        if (chunk.length > file.size() - at - kAround) return false;
        const size_t size = kAround + chunk.length;
        const bool isKnown = chunk.IsOneOf(kKnown) || chunk.IsOneOf(kKeeps), canBeLeftOut = chunk.type[0] & 0x20;
        if (!isKnown && !canBeLeftOut) return false;
        if (chunk.Is("IHDR") || chunk.Is("JHDR")) {
            if (chunk.length < 8) return false;
            const uint32_t width = NumberAt(chunk.type + 4), height = NumberAt(chunk.type + 8);
            if (!IsSize(width, height)) return false;
            *pixels += uint64_t{width} * height;
        }
        if (isKnown) {
            keeps |= chunk.IsOneOf(kKeeps);
            isInOrder &= kept.IsNext(chunk);
            frames->append(file, at, size);
        }
        at += size;
    }
    return isInOrder || !keeps;
}

class MNGAnimation final : public CanvasAnimation {
public:
    explicit MNGAnimation(std::string file) : m_file(std::move(file)) {}
    ~MNGAnimation() override {
        s_current = this;
        if (m_mng) mng_cleanup(&m_mng);
        for (const auto& [block, size] : m_blocks) std::free(block);  // memory of a drawing that took too long
        s_current = nullptr;
    }
    MNGAnimation(const MNGAnimation&) = delete;
    MNGAnimation& operator=(const MNGAnimation&) = delete;

    MgErr Read() {
        uint64_t pixels = 0;  // of all frames, since each may show the earlier ones again
        if (!TakeFrames(m_file, &m_frames, &pixels)) return kErrIO;
        m_mostMs = kMostMs + static_cast<uint32_t>(std::min(pixels, kMostPixels) / kPixelsPerMs);
        s_current = this;
        m_mng = mng_initialize(this, Allocate, Free, nullptr);
        if (!m_mng) return kErrCannotDraw;
        const bool isReady = !mng_setcb_openstream(m_mng, Accept) && !mng_setcb_closestream(m_mng, Accept) &&
                             !mng_setcb_readdata(m_mng, ReadData) && !mng_setcb_errorproc(m_mng, Report) &&
                             !mng_setcb_gettickcount(m_mng, Now) && !mng_setcb_getcanvasline(m_mng, Line) &&
                             !mng_setcb_refresh(m_mng, Refresh) && !mng_setcb_processheader(m_mng, Header) &&
                             !mng_setcb_settimer(m_mng, SetTimer);
        if (!isReady) return kErrCannotDraw;
        const bool isRead = !Work(mng_read);
        std::string().swap(m_frames);
        if (!isRead || m_canvas.empty()) return kErrIO;
        Show(mng_display);  // draws the first frame
        return kErrNone;
    }

private:
    static MNGAnimation& Of(mng_handle mng) { return *static_cast<MNGAnimation*>(mng_get_userdata(mng)); }
    static mng_ptr MNG_DECL Allocate(mng_size_t size) {
        MNGAnimation& self = *s_current;
        self.LeaveWhenLate();
        void* const block = size > kMostMemory - self.m_used ? nullptr : std::calloc(1, size);
        if (!block) return nullptr;
        try {
            self.m_blocks.emplace(block, size);
        } catch (const std::bad_alloc&) {
            std::free(block);
            return nullptr;
        }
        self.m_used += size;
        return block;
    }
    // The library may free a block twice after a drawing that took too long.
    static void MNG_DECL Free(mng_ptr block, mng_size_t) {
        MNGAnimation& self = *s_current;
        const auto found = self.m_blocks.find(block);
        if (found == self.m_blocks.end()) return;
        self.m_used -= found->second;
        self.m_blocks.erase(found);
        std::free(block);
    }
    static mng_bool MNG_DECL Accept(mng_handle) { return MNG_TRUE; }
    static mng_uint32 MNG_DECL Now(mng_handle) { return MilliSecs(); }
    static mng_bool MNG_DECL ReadData(mng_handle mng, mng_ptr to, mng_uint32 length, mng_uint32p count) {
        MNGAnimation& self = Of(mng);
        *count = static_cast<mng_uint32>(self.m_frames.copy(static_cast<char*>(to), length, self.m_next));
        self.m_next += *count;
        return *count || !length ? MNG_TRUE : MNG_FALSE;
    }
    static mng_bool MNG_DECL Report(mng_handle, mng_int32 code, mng_int8 severity, mng_chunkid, mng_uint32 chunk,
                                    mng_int32, mng_int32, mng_pchar text) {
        DbgMsg(kDPrintf) << "error " << code << " in mng, severity " << int32_t{severity} << ", chunk " << chunk << ": "
                         << (text ? text : "");
        return MNG_TRUE;
    }
    static mng_bool MNG_DECL Header(mng_handle mng, mng_uint32 width, mng_uint32 height) {
        MNGAnimation& self = Of(mng);
        if (!IsSize(width, height)) return MNG_FALSE;
        try {
            self.m_canvas.assign(size_t{width} * height, 0);
        } catch (const std::bad_alloc&) {
            return MNG_FALSE;
        }
        self.m_width = static_cast<int32_t>(width);
        self.m_height = static_cast<int32_t>(height);
        return mng_set_canvasstyle(mng, MNG_CANVAS_BGRA8) ? MNG_FALSE : MNG_TRUE;
    }
    static mng_ptr MNG_DECL Line(mng_handle mng, mng_uint32 line) {
        MNGAnimation& self = Of(mng);
        self.LeaveWhenLate();
        return &self.m_canvas[size_t{std::min(line, uint32_t(self.m_height) - 1)} * size_t(self.m_width)];
    }
    static mng_bool MNG_DECL Refresh(mng_handle, mng_uint32, mng_uint32, mng_uint32, mng_uint32) { return MNG_TRUE; }
    static mng_bool MNG_DECL SetTimer(mng_handle mng, mng_uint32 delayMs) {
        Of(mng).m_delay = static_cast<int32_t>(std::min(delayMs, uint32_t{kForever}));
        return MNG_TRUE;
    }

    int32_t Delay() const override { return m_delay == kForever ? kForever : std::max(m_delay, LeastFrameDelay()); }
    void Advance() override { Show(mng_display_resume); }
    size_t CountFrames() const override { return mng_get_framecount(m_mng); }
    std::unique_ptr<CanvasAnimation> CopyFromStart() const override {
        auto copy = std::make_unique<MNGAnimation>(m_file);
        return copy->Read() ? nullptr : std::move(copy);
    }
    MgErr MakeMNG(std::string* file) const override {
        *file = m_file;
        return kErrNone;
    }
    static uint32_t WorkMs() {  // the time that this thread has worked, however busy the machine is
        timespec now = {};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
        return static_cast<uint32_t>(now.tv_sec * 1000 + now.tv_nsec / 1000000);
    }
    void LeaveWhenLate() {
        if (m_isAtWork && WorkMs() - m_worksSince > m_mostMs) std::longjmp(m_out, 1);
    }
    // Runs a function of the library. A loop without delays can only be left from the callbacks; the result is -1 then.
    mng_retcode Work(mng_retcode(MNG_DECL* work)(mng_handle)) {
        s_current = this;
        m_worksSince = WorkMs();
        m_isAtWork = true;
        if (setjmp(m_out)) {
            m_isAtWork = false;
            return mng_retcode(-1);
        }
        const mng_retcode result = work(m_mng);
        m_isAtWork = false;
        return result;
    }
    // Draws until the library waits for its timer. If it doesn't, this was the last frame, or the file can't be drawn
    // any further.
    void Show(mng_retcode(MNG_DECL* draw)(mng_handle)) {
        if (Work(draw) != MNG_NEEDTIMERWAIT) m_delay = kForever;
        m_shownSince = MilliSecs();
    }

    // The animation that the library works for; all belong to the UI thread.
    static inline MNGAnimation* s_current;
    std::unordered_map<void*, size_t> m_blocks;  // memory of the library, with sizes
    size_t m_used = 0;                           // bytes of these blocks
    const std::string m_file;
    std::string m_frames;  // what the library reads of the file; empty afterwards
    size_t m_next = 0;     // the next byte to read
    mng_handle m_mng = nullptr;
    int32_t m_delay = kForever;  // how long the present frame shows
    uint32_t m_worksSince = 0, m_mostMs = kMostMs;
    bool m_isAtWork = false;
    std::jmp_buf m_out;
};

}  // namespace

bool IsMNG(const uint8_t* start) {
    return !memcmp(start, "\x8AMNG", 4) || !memcmp(start, "\x8BJNG", 4);
}

MgErr NewMNGAnimation(std::string file, AnimatedImage** animation) try {
    *animation = nullptr;
    auto made = std::make_unique<MNGAnimation>(std::move(file));
    if (const MgErr err = made->Read()) return err;
    *animation = made.release();
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Formatting into files and scanning from them.
#include <algorithm>
#include <string>

#include "execsupp/FileText.h"
#include "execsupp/FormatLanguage.h"
#include "mgcore/FileBuffers.h"
#include "mgcore/QXExcept.h"

namespace {

constexpr size_t kFirstPiece = 4096;
constexpr size_t kLookAhead = 64;  // more is read when fewer bytes are left behind a value, whose end may be missing

// Results that name a value, or a problem of the file, are negative.
MgErr NodeResult(MgErr err) {
    return err == kErrNoMemory ? err : -err;
}

// Appends a piece of the file. Of a device it reads no more than a line, so that nobody waits for what may never come.
MgErr ReadMore(File file, bool isDevice, size_t piece, std::string* text) {
    if (isDevice) {
        std::string line;
        const MgErr err = ReadTextLine(file, &line);
        *text += line;
        return err;
    }
    size_t got;
    const size_t before = text->size();
    text->resize(before + piece);
    const MgErr err = ReadFromFile(file, text->data() + before, piece, &got);
    text->resize(before + got);
    return err;
}

// Scanning sees only what was read of the file. When it comes near the end of that, more is read and scanning starts
// again. A device can't take back the next line, which is read only when the scan lacks text, or its last value may go
// on there.
ScanResult ScanFile(File file, std::string_view format, const FormatValuesList& values, const void* const* defaults) {
    const bool isDevice = BytesLeftInFile(file) == kUnknownFileSize;
    std::string text;
    for (size_t piece = kFirstPiece;; piece *= 2) {
        const MgErr err = ReadMore(file, isDevice, piece, &text);
        if (err && err != kErrEOF) return {err, 0};
        std::string_view rest = text;
        const ScanResult result = ScanValues(format, values, defaults, true, &rest);
        const bool isCutOff = isDevice ? rest.empty() && (result.status || result.tookAll) : rest.size() < kLookAhead;
        if (!err && isCutOff) continue;
        if (rest.empty()) return result;
        const MgErr back = FMSeek64(file, -static_cast<int64_t>(rest.size()), kFromCurrent);
        return back && !isDevice ? ScanResult{back, 0} : result;
    }
}

}  // namespace

MgErr DoFilPrintfNode(LStrHandle format, uint64_t file, int32_t isPath, MagicCookie* refnum, int32_t count,
                      int32_t* badArg, const FormatArg* args, const DSTM* types) {
    return TryMgErr([&]() -> MgErr {
        const FormatValuesList values{args, std::max(count, 0), types, nullptr, nullptr};
        std::string chosen, text;
        if (const MgErr err = ChooseFormat(format, values, badArg, &chosen)) return -err;
        FileArgument target(file, isPath, kFileOpenOrCreate, kOpenReadWrite, refnum);
        if (target.Error()) return -target.Error();
        MgErr err = FormatValues(chosen, values, true, &text);
        if (!err) {
            const OpenFile open(target.Refnum());
            const uint64_t start = open ? open.Position() : 0;
            err = open ? WriteToFile(open.Get(), text.data(), text.size()) : MgErr{kErrBadArg};
            if (open) err = open.Written(err, start);
        }
        return NodeResult(target.Finish(err));
    });
}

MgErr DoFilScanfNode(LStrHandle format, uint64_t file, int32_t isPath, MagicCookie* refnum, int32_t count,
                     int32_t* badArg, const void* const* defaults, const FormatArg* args, const DSTM* types) {
    return TryMgErr([&]() -> MgErr {
        if (count < 1) return -kErrBadArg;
        const FormatValuesList values{args, count, types, nullptr, nullptr};
        std::string chosen;
        if (const MgErr err = ChooseFormat(format, values, badArg, &chosen)) return -err;
        FileArgument source(file, isPath, kFileOpen, kOpenReadOnly, refnum);
        if (source.Error()) return -source.Error();
        ScanResult result{kErrBadArg, 0};
        if (const OpenFile open(source.Refnum()); open) result = ScanFile(open.Get(), chosen, values, defaults);
        if (badArg) *badArg = result.badArg;
        const MgErr closed = source.Finish(kErrNone);
        return result.status ? result.ForNode() : NodeResult(closed);
    });
}

// Damages resource files at random: whatever their bytes say, they are refused, or can be read, changed and saved to a
// file that opens.
#include "Fuzz.h"
#include "ResFiles.h"
#include "mgcore/Endianizer.h"
#include "mgcore/ResList.h"

using namespace std::string_literals;

namespace {

// Makes an undamaged file with lists of all three kinds, so that damage can hit counts and lengths
// within the data too. The seven Data resources are 0 to 18 bytes long and share one name, so a
// search by name has several candidates.
std::string SoundFile() {
    OpenResFile res;
    res.Add("STR#", 1, "\0\3\3one\3two\5three"s, "strings");
    res.Add("LST#", 1, "\0\0\0\2\0\0\0\3one\0\0\0\0\5three\0\0\0"s, "long");
    res.Add("PTH#", 1, "\0\0\0\2PTH0\0\0\0\4\0\0\0\0PTH0\0\0\0\6\0\0\0\1\1a\0\0"s);
    for (int32_t id = -3; id < 4; ++id) res.Add("Data", id, std::string(static_cast<size_t>(id + 3) * 3, 'd'), "same");
    res.Add("Code", 0, std::string(300, 'c'), "code");
    return res.Image();
}

// Makes one to four random changes to a copy of the bytes. It stops early once a cut leaves 40
// bytes or fewer, which also keeps the divisors below from being zero.
std::string Damage(std::string bytes, FuzzRandom& random) {
    // Values at which sums and signed comparisons tip over, next to a few small ones.
    static constexpr uint32_t kTelling[] = {0,          1,          4,          31,         32,        52,
                                            0x7FFFFFFC, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFC, 0xFFFFFFFF};
    for (uint32_t times = random() % 4 + 1; times && bytes.size() > 40; --times) {
        // Most of what can go wrong stands in the map, behind the data.
        const size_t place = random() % 4 ? bytes.size() - 1 - random() % (bytes.size() / 2) : random() % bytes.size();
        uint32_t word = 0;
        // Rounds down to a multiple of 4, so that a change replaces one whole word instead of
        // parts of two.
        const size_t aligned = place & ~size_t{3};
        switch (random() % 5) {
            case 0:
                bytes[place] = static_cast<char>(random());
                break;
            case 1:  // another offset, size or count
                if (aligned + 4 > bytes.size()) break;
                std::memcpy(&word, &bytes[aligned], 4);
                // The words are stored with the high byte first. The inner call gives the number,
                // which moves by -32 to 31, and the outer one puts it back in file order.
                word = ReverseBytes(ReverseBytes(word) + static_cast<uint32_t>(random() % 64) - 32);
                std::memcpy(&bytes[aligned], &word, 4);
                break;
            case 2:
                if (aligned + 4 > bytes.size()) break;
                word = ReverseBytes(kTelling[random() % std::size(kTelling)]);
                std::memcpy(&bytes[aligned], &word, 4);
                break;
            case 3:  // a copy of some bytes in another place
                // The source starts at a multiple of 4, the target anywhere. Near the end either
                // range can be shorter than 20 bytes, so this can also change the length of the
                // file.
                bytes.replace(place, 20, bytes, random() % bytes.size() / 4 * 4, 20);
                break;
            case 4:
                // Cuts the file behind the chosen place, but only one time in eight, since much of
                // a cut file is lost to the later changes.
                if (random() % 8 == 0) bytes.resize(place + 1);
        }
    }
    return bytes;
}

// Reads all that can be reached by index. Errors are fine here; what counts is that a resource
// that is handed out has a consistent size and that its bytes can be read.
void ReadAll(OpenResFile& res) {
    int32_t types = 0, count = 0;
    res->CountTypes(&types);
    for (int32_t t = 1; t <= types; ++t) {
        uint32_t type = 0;
        res->GetIndType(&type, t);
        res->Count(type, &count);
        for (int32_t i = 1; i <= count; ++i) {
            Resource *resource = nullptr, *named = nullptr;
            if (res->GetInd(type, i, &resource)) continue;
            ShortText name;
            int32_t id;
            ASSERT_EQ(kErrNone, resource->GetInfo(&id, nullptr, name));
            res->GetNamed(type, name, &named);  // the first of that name may be damaged
            ASSERT_EQ(resource->DataSize(), BytesOf(resource->GetHandle()).size());
            // Every resource is tried as each kind of list, whatever its type, since the finders
            // must cope with data that are no list. Copying the result touches all its bytes, so a
            // length that reaches too far shows up under a memory checker.
            for (int32_t index = 0; index < 4; ++index) {
                const uint8_t* text = nullptr;
                uint32_t length = 0;
                std::string copy;
                if (!FindPStrInList(resource->DataPtr(), resource->DataSize(), index, &text)) copy = StrOf(text);
                if (!FindLongStringInList(resource->DataPtr(), resource->DataSize(), index, &text, &length))
                    copy.assign(reinterpret_cast<const char*>(text), length);
                if (!FindPathInList(resource->DataPtr(), resource->DataSize(), index, &text, &length))
                    copy.assign(reinterpret_cast<const char*>(text), length);
            }
        }
    }
}

// Removes and replaces some resources, adds one, saves the file and opens the result. The single
// changes may fail on damaged data, but an image that was saved must open.
void ChangeAndSave(OpenResFile& res, FuzzRandom& random) {
    for (const char* type : {"Data", "Code", "STR#"}) {
        uint32_t code;
        std::memcpy(&code, type, 4);
        Resource* resource = nullptr;
        if (random() % 2 && !res->GetInd(code, 1, &resource)) res->Remove(resource);
        if (random() % 4 == 0) res->ReplaceFromPtr("replaced", 8, code, 1);
    }
    const MgErr added = res.Add("Data", 9, "added", "name");  // the damage may have made such an id
    if (res->RUpdateFile()) return;                           // some resource's data are damaged
    UHandle image = nullptr;
    ASSERT_EQ(kErrNone, res->TakeMemImage(&image));
    // The image now belongs to this test and is disposed of here. The file opened next gets its
    // own copy of the bytes.
    AutoDSHandle<> owned(image);
    OpenResFile saved(BytesOf(image), OpenResFile::kReadOnly);
    ASSERT_EQ(kErrNone, saved.result);
    if (!added) {
        ASSERT_EQ("added", saved.Get("Data", 9));
    }
    ReadAll(saved);
}

TEST(ResFileFuzzTest, NoFileDoesHarm) {
    const std::string sound = SoundFile();
    uint32_t opened = 0;
    const uint32_t files = Fuzz(3000, [&](FuzzRandom& random) {
        const std::string bytes = Damage(sound, random);
        // Tries both ways of checking. The switch is global, so it is set back at the end of the
        // round, lest later tests run with it.
        gUseWeakRsrcFileValidation = random() % 2;
        const AutoFile file = random() % 4 ? nullptr : TempFile(bytes);  // a file is mapped
        OpenResFile read =
            file ? OpenResFile(file.get(), OpenResFile::kReadOnly) : OpenResFile(bytes, OpenResFile::kReadOnly);
        // Opened from the bytes once more, so that the changes can't disturb what is read through
        // the other object.
        OpenResFile changed(bytes, OpenResFile::kReadWrite);
        opened += !read.result;
        if (!read.result) ReadAll(read);
        if (!changed.result) ChangeAndSave(changed, random);
        gUseWeakRsrcFileValidation = false;
    });
    EXPECT_GT(opened, files / 10) << "most files are refused at once: nothing is tested";
}

}  // namespace

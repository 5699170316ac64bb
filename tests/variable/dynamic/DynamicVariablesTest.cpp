/*
 * Drives variables through their refnums as a program does: a URL is resolved to its most special
 * class, opened as a refnum, and then read, written, searched or asked for attributes until it is
 * closed. The fixture starts the services and builds the type map that the read and write
 * callbacks need. Files can be used at once, whereas a network variable is opened in steps: the
 * first call begins, SharedVariableDynamicOpenForNode completes, and the call is made again.
 * Further tests cover URL helpers, comparison of refnum configurations, and closing while other
 * threads are at work.
 */
#include "qxrt/DynamicVariables.h"

#include <filesystem>
#include <fstream>
#include <thread>

#include "AppTexts.h"
#include "ConfigFixture.h"
#include "Texts.h"
#include "data/StartWaveforms.h"
#include "execsys/DSHeader.h"
#include "mgcore/FilesForTests.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ThThread.h"
#include "objmgr/SessionKinds.h"
#include "tdcore/QxVariant.h"
#include "tdcore/Slices.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/Values.h"
#include "tdutils/TDHeapCheck.h"
#include "typedesc/DSTM.h"
#include "variable/Status.h"
#include "variable/TaggerForTests.h"
#include "variable/VariableManager.h"
#include "variable/dynamic/ClassNames.h"
#include "variable/dynamic/DynamicRoutines.h"
#include "variable/dynamic/ObjectRefnums.h"
#include "variable/dynamic/RefnumConfiguration.h"

namespace {

using namespace zd::variable;
using namespace zd::variable::dynamic;
namespace fs = std::filesystem;

// "/a/b c" as zd.var.file:/a%3A/b c: the first name is a volume.
std::string URLOf(const fs::path& path) {
    std::string text = path.string();
    // The search starts at 1 to pass the leading slash, so the escaped colon lands behind the
    // first name: /tmp/x becomes /tmp%3A/x. The path needs a second slash, or insert would throw.
    text.insert(text.find('/', 1), "%3A");
    return "zd.var.file://localhost" + text;
}

std::vector<std::string> Texts(LStrArrayHandle array) {
    // A null handle counts as an empty array. The order is kept, so tests that compare it must
    // know it or sort.
    std::vector<std::string> texts;
    for (int32_t i = 0; array && i < (*array)->cnt; i++) texts.push_back(StrOf((*array)->elt[i]));
    return texts;
}

class DynamicVariablesThreadTest : public ConfigTest {
protected:
    DynamicVariablesThreadTest() {
        // The services are acquired in this order and released in the reverse one, so the
        // variables are gone before the occurrences and threads.
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        EXPECT_EQ(0, GetVariableService()->Acquire());
        uint32_t index;
        // The callbacks get types as indexes into this map: 0 is passed below for a whole text and
        // m_view for a part of one.
        EXPECT_EQ(0, m_map.AddTD(GetStringTDR(), 0, &index));
        EXPECT_EQ(0, m_map.AddTD(GetSliceTDR(GetStringTDR()), 0, &m_view));
        // The header has to lie on a 64 byte boundary. The extra 64 bytes leave room to move up to
        // one, and make_unique zeroes them all, so each field but typeMap starts as zero.
        m_program = std::make_unique<uint8_t[]>(sizeof(DSHeader) + 64);
        // std::align changes both place and room, so they are copies; m_program keeps the start of
        // the block, which is what must be freed.
        void* place = m_program.get();
        size_t room = sizeof(DSHeader) + 64;
        m_header = static_cast<DSHeader*>(std::align(64, sizeof(DSHeader), place, room));
        m_header->typeMap = &m_map;
    }
    ~DynamicVariablesThreadTest() override {
        GetVariableService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }

    // As the object manager does it; the code when it fails.
    MgErr Open(const std::string& url, const char* className, uint32_t* refnum) {
        // Two steps: the first finds the leaf class and the resolved URL, the second opens a
        // session with them. If the first fails, neither *refnum nor m_leaf is touched.
        LongText tag(url), leaf, resolved;
        uint32_t context = 0, isRemote = 7;
        MgErr err = zd_variable_dynamic_TagLeafClassForTag(tag.Var(), className, &context, leaf.Var(), resolved.Var(),
                                                           &isRemote, nullptr, nullptr);
        if (err) return err;
        m_leaf = leaf.Str();
        // Starts as 0, so an open that fails without setting it leaves a refnum of 0, which the
        // tests check.
        uint64_t session = 0;
        err = zd_variable_dynamic_VariableObject_TagOpen(nullptr, leaf.Get(), resolved.Get(), &session);
        *refnum = static_cast<uint32_t>(session);
        return err;
    }
    std::string Read(uint32_t refnum) {
        // A failure comes back as its code in brackets, such as "(4)", so that one comparison
        // serves for both outcomes. No place for a wait is handed over, so a caller that reads an
        // unopened network variable has to complete the opening itself.
        LongText text;
        ATime128 time;
        uint32_t failed = 0;
        const MgErr err = SharedVariableDynamicReadCallback(0, 23781, &refnum, m_header, 0, 0, 1, text.Var(), &time,
                                                            nullptr, nullptr, &failed, nullptr);
        return err ? "(" + std::to_string(err) + ")" : text.Str();
    }
    MgErr Write(uint32_t refnum, const std::string& text) {
        LongText written(text);
        uint32_t failed = 0;
        return SharedVariableDynamicWriteCallback(0, 23782, &refnum, m_header, 0, 0, written.Var(), nullptr, nullptr,
                                                  &failed, nullptr);
    }
    // As compiled code hands over a part of a text.
    MgErr WritePart(uint32_t refnum, const std::string& text, int32_t from, int32_t count) {
        const LongText whole(text);
        // The slice is first laid over the whole text and then narrowed: from 2 and count 4 turn
        // "a warm day" into "warm". It is a view, so whole must live until the call is over.
        SliceRec part;
        MakeSliceFromHandle(GetStringTDR(), &part, reinterpret_cast<UHandle>(whole.Get()));
        part.data += from;
        part.dims[0].size = count;
        uint32_t failed = 0;
        return SharedVariableDynamicWriteCallback(0, 23782, &refnum, m_header, m_view, 0, &part, nullptr, nullptr,
                                                  &failed, nullptr);
    }

    StartTypes m_types;
    StartWaveforms m_waveforms;
    DSTM m_map;
    uint32_t m_view = 0;
    std::unique_ptr<uint8_t[]> m_program;
    DSHeader* m_header;
    std::string m_leaf;
};

TEST_F(DynamicVariablesThreadTest, AProgramReadsAndWritesTheFilesOfAFolder) {
    const fs::path root = folder / "tree";
    fs::create_directories(root / "deep/er");
    for (const char* const name : {"log.txt", "deep/one.txt", "deep/er/two.txt"}) std::ofstream(root / name);
    // The search must not follow this link, or the same files would turn up again below deep/up
    // without end.
    fs::create_directory_symlink(root, root / "deep/up");  // a circle

    uint32_t top = 0;
    ASSERT_EQ(0, Open(URLOf(root), "VariableObject", &top));
    // The class asked for is the general one; the leaf class tells that the URL is a folder.
    EXPECT_EQ("VariableContainer", m_leaf);
    LongText name("");
    LStrArrayHandle found = nullptr;
    LongText className;
    int32_t error = 7;
    const VariableDescendantsRequest request = {&found, className.Var(), &error};
    ASSERT_EQ(0, zd_variable_dynamic_FindDescendants(top, 0, &request));
    std::vector<std::string> files = Texts(found);
    // A file system lists its entries in no fixed order. Sorted, log.txt comes last, and files[2]
    // below relies on that.
    std::sort(files.begin(), files.end());
    EXPECT_EQ((std::vector<std::string>{URLOf(root / "deep/er/two.txt"), URLOf(root / "deep/one.txt"),
                                        URLOf(root / "log.txt")}),
              files);
    // A link to nothing, in the very folder that is searched next; it must not be among the
    // results.
    fs::create_symlink("gone", root / "deep/link");
    // The pattern is matched against the path below top, with its leading slash. Both rounds find
    // deep/one.txt and deep/er/two.txt: the first has no class, the second a class that folders
    // belong to.
    const LongText pattern("^/deep"), anyClass("VariableObject");  // folders, too, but they can't be read
    const uint8_t access[] = {1, 0};
    for (const LStrHandle ofClass : {LStrHandle(), anyClass.Get()}) {
        const VariableSearchRequest search = {nullptr, pattern.Get(), ofClass, 0, access, &found, &error};
        EXPECT_EQ(0, zd_variable_dynamic_SharedVariableDynamicSearchMethod(top, 0, &search));
        EXPECT_EQ(2u, Texts(found).size());
    }

    uint32_t log = 0;
    ASSERT_EQ(0, Open(files[2], "Variable", &log));
    EXPECT_EQ("FileVariable", m_leaf);
    EXPECT_EQ(0, Write(log, "abc"));
    EXPECT_EQ(0, Write(log, "de"));
    // A read takes all that hasn't been read yet, here the text of two writes, and the next one
    // finds the end of the file, which is code 4. Writing goes on at the end, so after "f" only
    // that letter is new.
    EXPECT_EQ("abcde", Read(log));  // which widens the access
    EXPECT_EQ("(4)", Read(log));
    EXPECT_EQ(0, Write(log, "f"));
    EXPECT_EQ("f", Read(log));
    EXPECT_EQ(0, WritePart(log, "a warm day", 2, 4));
    EXPECT_EQ("warm", Read(log));
    // The file is now shorter than what has been read already, which must also end in code 4 and
    // not in old text.
    fs::resize_file(root / "log.txt", 1);
    EXPECT_EQ("(4)", Read(log));

    // By the values expected here, attribute 1 is the name, 2 the URL of the folder, and 4 is one
    // that a file doesn't offer.
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagGet(log, 1, name.Var()));
    EXPECT_EQ("log.txt", name.Str());
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagGet(log, 2, name.Var()));
    EXPECT_EQ(URLOf(root), name.Str());
    EXPECT_EQ(1, zd_variable_dynamic_VariableObject_TagGet(log, 4, name.Var()));
    uint32_t changed = 0;
    // Each result starts as 7, a mark for "not touched". The batch stops at its first failure: the
    // second request gets 1, the third keeps its 7, and so name still holds the class from the
    // first.
    VariableAttributeRequest batch[] = {
        {0, 8, 0, 0, name.Var(), 7, 0}, {0, 28, 0, 0, &changed, 7, 0}, {0, 9, 0, 0, name.Var(), 7, 0}};
    EXPECT_EQ(1, zd_variable_dynamic_VariableObject_TagBatch(log, 0, 0, 0, 3, batch));
    EXPECT_EQ((std::vector<int32_t>{0, 1, 7}),
              (std::vector<int32_t>{batch[0].result, batch[1].result, batch[2].result}));
    EXPECT_EQ("FileVariable", name.Str());
    EXPECT_EQ(0, zd_variable_dynamic_FileVariable_TagGet(log, 6, &changed));
    // Beyond what a signed 32 bit number can hold, so the time must be kept unsigned.
    EXPECT_GT(changed, 3000000000u);

    for (const uint32_t refnum : {log, top}) {
        EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagClose(refnum));
        // Closing twice is an error and not a crash, and a read of the closed refnum gets a code
        // of its own.
        EXPECT_EQ(1, zd_variable_dynamic_VariableObject_TagClose(refnum));
    }
    EXPECT_EQ("(1055)", Read(log));
    batch[2].result = 0;
    // On a closed refnum, and with the third argument 1, the failure reaches the last request too,
    // unlike in the batch above.
    EXPECT_EQ(1, zd_variable_dynamic_VariableObject_TagBatch(log, 0, 1, 0, 3, batch));
    EXPECT_EQ(1, batch[2].result);
    LStrArraySetSize(&found, 0);
}

TEST_F(DynamicVariablesThreadTest, ClosingTellsWhenTheDiskIsFull) {
    const SmallDisk disk(folder / "disk");
    if (!disk.IsMounted()) GTEST_SKIP() << "only root can mount a disk";
    folder.Write("disk/log.txt", "");
    // Uses up the space of the small disk. log.txt is made before it, while there is still room
    // for a new entry.
    folder.Write("disk/filler", std::string(100000, 'x'));
    uint32_t log = 0;
    ASSERT_EQ(0, Open(URLOf(folder / "disk/log.txt"), "Variable", &log));
    // The write itself reports success; that the text found no room comes out when the refnum is
    // closed, as code 9.
    EXPECT_EQ(0, Write(log, "abc"));
    EXPECT_EQ(9, zd_variable_dynamic_VariableObject_TagClose(log));
}

TEST_F(DynamicVariablesThreadTest, WhatCannotBeOpenedSaysWhy) {
    std::ofstream(folder / "plain.txt");
    std::ofstream(folder / "error");
    const std::string plain = URLOf(folder / "plain.txt");
    // A file exists in the first case but isn't a container. The two URLs with escaped dots would
    // lead to plain.txt if their names were decoded and simply joined to a path, so they must be
    // reported as not found. The codes are unsigned here because 0x8BBB0060 doesn't fit a signed
    // 32 bit number.
    const struct {
        std::string url;
        const char* className;
        uint32_t code;
    } kCases[] = {
        {plain, "VariableContainer", 0x8BBB0060},
        {plain + "x", "Variable", 1018},
        {URLOf(folder / "x") + "%2F..%2Fplain.txt", "Variable", 1018},  // a name that no file has
        {URLOf(folder / "x") + "/%2E%2E/plain.txt", "Variable", 1018},
        {"zd.var.file://192.0.2.1/a", "Variable", 1018},
        {"zd.var.sp:/Lib/x", "Variable", 1018},
        {"http://x/y", "Variable", 0x8BBB0069},
        {"zd.var.file:/a?", "Variable", 0x8BBB0055},
        {URLOf(folder / "error"), "Variable", 42},
    };
    for (const auto& one : kCases) {
        uint32_t refnum = 0;
        EXPECT_EQ(static_cast<MgErr>(one.code), Open(one.url, one.className, &refnum)) << one.url;
        // A failed open must leave no refnum that could be used by mistake.
        EXPECT_EQ(0u, refnum);
    }
    uint64_t engine = 0;
    // Without a path the URL stands for the engine itself, not for a container or a file.
    LongText root("zd.var.file://localhost"), leaf, resolved;
    ASSERT_EQ(0, zd_variable_dynamic_TagLeafClassForTag(root.Var(), "VariableEngine", nullptr, leaf.Var(),
                                                        resolved.Var(), nullptr, nullptr, nullptr));
    EXPECT_EQ("FileVariableEngine", leaf.Str());
    ASSERT_EQ(0, zd_variable_dynamic_FileVariableEngine_TagOpen(nullptr, leaf.Get(), resolved.Get(), &engine));
    int32_t error = 0;
    // The arguments of a method come as an array of addresses; this one has a single entry, where
    // the error goes.
    const uintptr_t request[] = {reinterpret_cast<uintptr_t>(&error)};
    // Forcing belongs to I/O engines, so an engine of files refuses it with an error of its own.
    EXPECT_EQ(kErrNotByVariable, zd_variable_dynamic_IOEngine_ClearForcing(static_cast<uint32_t>(engine), 0, request));
    EXPECT_EQ(0, zd_variable_dynamic_VariableEngine_TagClose(engine));
}

// Variables of the network, with a browser and a tagger that live in this process.
TEST_F(DynamicVariablesThreadTest, AProgramBrowsesAndUsesTheNetwork) {
    // Must be there before the first open and until the last close, as it keeps the library
    // loaded.
    const TaggerForTests tagger;
    uint32_t plant = 0, temperature = 0, writer = 0;
    ASSERT_EQ(0, Open("zd.var.vbx://localhost/Plant", "VariableObject", &plant));
    EXPECT_EQ("VBXVariableContainer", m_leaf);
    LStrArrayHandle found = nullptr;
    LongText className;
    int32_t error = 7;
    const VariableDescendantsRequest request = {&found, className.Var(), &error};
    EXPECT_EQ(0, zd_variable_dynamic_FindDescendants(plant, 0, &request));
    const std::string root = "zd.var.vbx://localhost/Plant";
    // Not sorted here: the order is part of what is expected, with a container ahead of its
    // contents. Line is listed because it has a value as well.
    EXPECT_EQ((std::vector<std::string>{root + "/Line", root + "/Line/Speed", root + "/Name", root + "/Temp"}),
              Texts(found));
    const LongText containers("VariableContainer");  // one that has a value, too
    LStrHandle wanted = containers.Get();
    const VariableDescendantsRequest ofContainers = {&found, &wanted, &error};
    EXPECT_EQ(0, zd_variable_dynamic_FindDescendants(plant, 0, &ofContainers));
    EXPECT_EQ(std::vector<std::string>{root + "/Line"}, Texts(found));
    LStrArraySetSize(&found, 0);
    uint32_t machine = 0;
    LongText name;
    ASSERT_EQ(0, Open("zd.var.vbx://localhost", "VariableObject", &machine));
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagGet(machine, 1, name.Var()));
    EXPECT_EQ("VBX Variable Engine", name.Str());
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagClose(machine));

    // This URL has no scheme, and the class asked for has to make up for it. Despite its name,
    // temperature refers to Plant/Name, which can't be written.
    ASSERT_EQ(0, Open("//localhost/Plant/Name", "VBXVariable", &temperature));
    ASSERT_EQ(0, Open(root + "/Temp", "Variable", &writer));
    QxVariant* type = nullptr;
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagGet(writer, 17, &type));
    EXPECT_EQ(GetFloat64TDR().Get(), QxVariantGetType(type)->Get());
    // The variant that comes back belongs to the caller.
    QxVariantDestroy(type);
    uint8_t isWritable = 7;
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagGet(temperature, 15, &isWritable));
    EXPECT_EQ(0, isWritable);

    // Opened by the first write, in steps: begun, and completed when the tagger says so.
    LongText text("warm");
    uint32_t failed = 0, wait = 0, timeoutMs = 0;
    // Takes writer and text by reference, so the swaps further down change what it writes and
    // where.
    const auto write = [&] {
        return SharedVariableDynamicWriteCallback(0, 23782, &writer, m_header, 0, 0, text.Var(), &wait, &timeoutMs,
                                                  &failed, nullptr);
    };
    // Nothing is written yet: a wait that isn't 0 says that the opening has only begun, and
    // timeoutMs how long to wait for it.
    EXPECT_EQ(0, write());
    EXPECT_NE(0u, wait);
    EXPECT_EQ(5000u, timeoutMs);
    EXPECT_EQ(0, SharedVariableDynamicOpenForNode(writer, m_header, 0, 0, kWrite, &failed));
    // The same call again, now on an open connection; a wait of 0 means that the text has been
    // written.
    EXPECT_EQ(0, write());
    EXPECT_EQ(0u, wait);
    uint32_t size = 7;
    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagGet(writer, 23, &size));
    EXPECT_EQ(0u, size);
    // So far writer is open for writing alone, so an attribute that needs reading is refused.
    EXPECT_EQ(kErrVariableNotReadable, zd_variable_dynamic_VariableObject_TagGet(writer, 24, &size));

    uint32_t reader = 0;
    const uint8_t access[] = {1, 2};
    ASSERT_EQ(0, Open(root + "/Temp", "Variable", &reader));
    // Opened ahead of use, so the very first read already gets the value that writer wrote.
    EXPECT_EQ(0, SharedVariableDynamicOpen(23791, &reader, m_header, 0, 0, access, 0, &wait, &timeoutMs, &failed));
    EXPECT_EQ("warm", Read(reader));
    EXPECT_EQ(0u, failed);
    std::atomic<bool> isDone{false};
    // Reads without a pause while the refnum is opened again 100 times below. No read may fail or
    // come back empty in between.
    std::thread other([&] {
        while (!isDone) EXPECT_EQ("warm", Read(reader));
    });
    for (int32_t i = 0; i < 100; i++)  // under the reads of the other
        EXPECT_EQ(0, SharedVariableDynamicOpen(23791, &reader, m_header, 0, 0, access, 0, &wait, &timeoutMs, &failed));
    // Must come before the join, as the thread ends on nothing else.
    isDone = true;
    other.join();

    // Two nodes that use one refnum at the same time both begin to open it.
    uint32_t both = 0;
    ASSERT_EQ(0, Open(root + "/Temp", "Variable", &both));
    // Only begins to open both for reading; the result is of no interest yet.
    Read(both);
    // text takes over "hot", and the temporary takes the old text with it when it goes.
    std::swap(*text.Var(), *LongText("hot").Var());
    // write() now works on the refnum whose opening for reading has just begun. Both variables
    // still hold a refnum, so the closing loop reaches the two of them.
    std::swap(both, writer);
    EXPECT_EQ(0, write());
    // Two openings are pending on this refnum, one from the read and one from the write. Each is
    // completed for its own access, and neither may undo the other.
    for (const Access one : {kRead, kWrite})
        EXPECT_EQ(0, SharedVariableDynamicOpenForNode(writer, m_header, 0, 0, one, &failed));
    EXPECT_EQ(0, write());
    EXPECT_EQ("hot", Read(writer));

    // The first write may be that of a part.
    uint32_t third = 0;
    ASSERT_EQ(0, Open(root + "/Temp", "Variable", &third));
    EXPECT_EQ(0, WritePart(third, "a cold day", 2, 4));
    // The type is that of the part, the same index that WritePart hands to the callback.
    EXPECT_EQ(0, SharedVariableDynamicOpenForNode(third, m_header, static_cast<int32_t>(m_view), 0, kWrite, &failed));
    EXPECT_EQ(0, WritePart(third, "a cold day", 2, 4));
    // The refnum is open for writing, and the read asks for more. As with the first write, this
    // call begins, the next completes and the last gets the value.
    Read(third);  // which begins to widen the access
    EXPECT_EQ(0, SharedVariableDynamicOpenForNode(third, m_header, 0, 0, kRead, &failed));
    EXPECT_EQ("cold", Read(third));

    for (const uint32_t refnum : {plant, temperature, writer, reader, both, third})
        EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagClose(refnum));
    // Every refnum opened above is closed by now, so a count above 0 would mean that a connection
    // has been left behind.
    EXPECT_EQ(0u, tagger.counts().connections);
    uint32_t none = 0;
    // An item that doesn't exist is reported by the open itself, not by the first read or write.
    EXPECT_EQ(kErrNoNetworkItem, Open(root + "/None", "Variable", &none));
}

TEST_F(DynamicVariablesThreadTest, URLsComeApartAndTogether) {
    LongText scheme, host, port, url;
    LStrArrayHandle segments = nullptr;
    zd_variable_dynamic_SplitURL("zd.var.vbx://localhost/Plant/a%2Fb", scheme.Var(), host.Var(), port.Var(), &segments);
    EXPECT_EQ("zd.var.vbx", scheme.Str());
    EXPECT_EQ("localhost", host.Str());
    EXPECT_EQ((std::vector<std::string>{"Plant", "a/b"}), Texts(segments));
    // A URL that is refused, here for its question mark, leaves the outputs as they were: host is
    // still localhost, and the old segments serve for the joins below.
    zd_variable_dynamic_SplitURL("zd.var.vbx://x?", scheme.Var(), host.Var(), port.Var(), &segments);
    EXPECT_EQ("localhost", host.Str());
    // The slash within the segment a/b is escaped again, so splitting and joining give back the
    // same URL.
    zd_variable_dynamic_JoinURL("zd.var.vbx", "localhost", "", segments, url.Var());
    EXPECT_EQ("zd.var.vbx://localhost/Plant/a%2Fb", url.Str());
    // A port means nothing without a host, so 2343 is dropped.
    zd_variable_dynamic_JoinURL("zd.var.vbx", "", "2343", segments, url.Var());
    EXPECT_EQ("zd.var.vbx:/Plant/a%2Fb", url.Str());
    zd_variable_dynamic_FindSchemeForClass("IOVariableContainer", scheme.Var());
    // With its colon, unlike the scheme that SplitURL gives.
    EXPECT_EQ("zd.var.io:", scheme.Str());
    LStrArraySetSize(&segments, 0);
    EXPECT_TRUE(IsKindOfClass("FileVariableSpecial", "Variable"));
    // The relation goes one way, from the special class to the general one.
    EXPECT_FALSE(IsKindOfClass("Variable", "FileVariable"));
}

TEST_F(DynamicVariablesThreadTest, ConfigurationsOfRefnumsAreCompared) {
    // Builds the settings that a refnum type carries: a data type, which may be null for none, the
    // access and whether the time stamp is read.
    const auto make = [](const TDImpPtr& type, uint32_t access, bool readsTime) {
        auto configuration = std::make_unique<QxVariant>();
        EXPECT_EQ(0, SetEmbeddedDataType(type, configuration.get()));
        EXPECT_EQ(0, configuration->SetAttribute("ZD_VAR_ACCESS", &access, GetUInt32TDR()));
        EXPECT_EQ(0, configuration->SetAttribute("ZD_VAR_READTIMESTAMP", &readsTime, GetBooleanTDR()));
        return configuration;
    };
    const TDImpPtr u32 = GetUInt32TDR(), i32 = GetInt32TDR(), none;
    // 0 means equal. Where A has more than B the result is 1, and where it has less 2: access 3
    // against 1 gives 1, and 1 against 3 gives 2. Two different types outweigh the access: u32 and
    // i32 with 1 and 3 give 1. For a stream, the time stamp doesn't count, and an access of 0
    // equals 0x3003.
    const struct {
        TDImpPtr typeA, typeB;
        uint32_t accessA, accessB;
        bool timeA, timeB, isStream;
        uint32_t result;
    } kCases[] = {
        {u32, u32, 3, 3, true, true, false, 0},      {u32, i32, 1, 3, true, true, false, 1},
        {none, i32, 3, 3, true, true, false, 2},     {u32, u32, 1, 3, true, true, false, 2},
        {u32, u32, 3, 1, true, true, false, 1},      {u32, u32, 3, 3, false, true, false, 2},
        {u32, u32, 3, 3, true, false, false, 1},     {u32, u32, 0, 0x3003, true, false, true, 0},
        {u32, u32, 0x3003, 0, true, false, true, 0}, {u32, u32, 1, 0, true, false, true, 2},
    };
    for (const auto& one : kCases) {
        uint32_t result = 0;
        // The configurations are temporaries that live until the call is over, so the result must
        // not refer to them.
        CompareVariableUserData(one.isStream, make(one.typeA, one.accessA, one.timeA).get(),
                                make(one.typeB, one.accessB, one.timeB).get(), &result);
        EXPECT_EQ(one.result, result) << one.accessA << ' ' << one.accessB;
    }
    // Turning a word into its three-state form and back must lose nothing, whether the "if
    // allowed" bits are set or not.
    for (const uint32_t access : {0x3003u, 0x1u, 0x2002u, 0x2003u})
        EXPECT_EQ(access, TriStateToAccessWord(AccessWordToTriState(access)));
    EXPECT_EQ(u32.Get(), GetEmbeddedDataType(make(u32, 3, true).get()).Get());
    EXPECT_FALSE(GetRefnumAccess(static_cast<const QxVariant*>(nullptr)).isSet);

    const AppTexts texts;
    // Cuts off all before the first comma, so that just the settings are compared. Bit 1 stands
    // for reading and 2 for writing; 0x3003 has both and adds "if allowed" to each.
    const auto line = [&](uint32_t access, bool readsTime) {
        const TDImpPtr refnum = MakeEphemeralRefnumTD(MakeSesnKindId(kRefnumUserDefinedTag, "Variable", "Variable"));
        EXPECT_EQ(0, TDWrite<TDRCRefnumImp>(refnum)->SetUserData(make(none, access, readsTime).get()));
        LongText text;
        EXPECT_EQ(0, GetHeapChkString(refnum, text.Var()));
        return text.Str().substr(text.Str().find(", "));
    };
    EXPECT_EQ(", read, if allowed, write, if allowed, time stamp", line(0x3003, true));
    EXPECT_EQ(", read, no writing", line(1, false));
    EXPECT_EQ(", no reading, write", line(2, false));
}

TEST_F(DynamicVariablesThreadTest, NothingIsClosedUnderACall) {
    struct Thing {
        std::atomic<int32_t> uses{0};
        std::atomic<bool> closed{false};
    };
    // Numbers start at 1, so 0 is never a thing, and a number that has been removed is given out
    // again.
    ObjectRefnums<Thing> things;
    EXPECT_EQ(1u, things.Add(std::make_shared<Thing>()));
    EXPECT_EQ(2u, things.Add(std::make_shared<Thing>()));
    things.Remove(1);
    EXPECT_EQ(1u, things.Add(std::make_shared<Thing>()));
    EXPECT_FALSE(things.Find(0) || things.Find(3) || things.Find(0xFFFFFFFF));
    std::atomic<bool> stop{false};
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < 3; i++) {
        threads.emplace_back([&] {
            while (!stop) {
                const auto thing = things.Find(1);
                // Nothing is there between Remove and the next Add, so a null result is normal
                // here.
                if (!thing) continue;
                // What Find returns holds the thing for this round; closed must not be seen before
                // it is let go.
                thing->uses++;
                EXPECT_FALSE(thing->closed);
                thing->uses--;
            }
        });
    }
    for (int32_t i = 0; i < 2000; i++) {
        // Remove may return only when no thread holds the thing any more. If it came back sooner,
        // a reader could see closed set, or uses would not be 0.
        const std::shared_ptr<Thing> thing = things.Remove(1);
        thing->closed = true;
        EXPECT_EQ(0, thing->uses);
        // Number 2 is still taken, so the freed 1 must come back, and the threads find the new
        // thing under it.
        EXPECT_EQ(1u, things.Add(std::make_shared<Thing>()));
    }
    // Set before the joins, since the threads run until they see it.
    stop = true;
    for (std::thread& thread : threads) thread.join();
}

}  // namespace

// Decides which data were written before a change, although releases were developed on several branches.
#include <iterator>

#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "tdcore/QXData.h"

namespace {

// A row's steps cut the change branch into ranges: each step covers the changes after the previous
// upTo and as far as its own.
struct Step {
    uint32_t upTo;  // changes up to this version of the change branch
    uint32_t from;  // are contained in the data branch from this version on
};
struct Branches {
    uint16_t change;  // the major and minor digits of the version word
    uint16_t data;
    Step steps[13];  // the first step whose upTo reaches the change counts; zeros end the list
};

// Data branch 0x110 has two rows, one for changes of 0x105 and one for changes of 0x100, so a data
// branch alone doesn't select a row. FindDataBranch answers the first row that fits, and so the
// order of rows matters to its callers.
constexpr Branches kBranches[] = {
    {0x210, 0x223, {{0x21008000, 0x22302000}}},
    {0x200, 0x210, {{0x20008000, 0x21002000}}},
    {0x190, 0x200, {{0x19008000, 0x20002000}}},
    {0x180, 0x190, {{0x18008000, 0x19002000}}},
    {0x170, 0x180, {{0x17008000, 0x18002000}}},
    {0x160, 0x170, {{0x16008000, 0x17002000}}},
    {0x150,
     0x160,
     {{0x15008000, 0x16002006}, {0x15006071, 0x16002004}, {0x15006063, 0x16002001}, {0x15006011, 0x16002000}}},
    {0x140, 0x150, {{0x14006084, 0x15002000}, {0x14006127, 0x15002010}, {0x14008000, 0x15002030}}},
    {0x130,
     0x140,
     {{0x13006012, 0x14002000},
      {0x13006055, 0x14002003},
      {0x13006067, 0x14002004},
      {0x13006096, 0x14002005},
      {0x13008000, 0x14002020},
      {0x13008027, 0x14002055},
      {0x13008096, 0x14004012}}},
    {0x120,
     0x130,
     {{0x12006014, 0x13002000},
      {0x12006072, 0x13002002},
      {0x12006081, 0x13002005},
      {0x12006116, 0x13002010},
      {0x12006134, 0x13002020},
      {0x12006140, 0x13002025},
      {0x12008004, 0x13002030},
      {0x12012017, 0x13002165}}},
    {0x110, 0x120, {{0x11006112, 0x12002000}, {0x11006116, 0x12002001}, {0x11008012, 0x12002012}}},
    {0x105, 0x110, {{0x10502001, 0x11002237}}},
    {0x100,
     0x110,
     {{0x10006022, 0x11002000},
      {0x10006062, 0x11002005},
      {0x10006080, 0x11002006},
      {0x10006086, 0x11002010},
      {0x10006109, 0x11002020},
      {0x10006120, 0x11002022},
      {0x10008000, 0x11002026},
      {0x10008009, 0x11002030},
      {0x10008023, 0x11002055},
      {0x10008029, 0x11002068},
      {0x10008033, 0x11002075}}},
    {0x090,
     0x100,
     {{0x09006068, 0x10002010},
      {0x09006049, 0x10002000},
      {0x09006128, 0x10002044},
      {0x09008002, 0x10002071},
      {0x09008011, 0x10002081},
      {0x09008019, 0x10002094},
      {0x09008023, 0x10002105}}},
    {0x086,
     0x090,
     {{0x08602021, 0x09002000},
      {0x08602027, 0x09002002},
      {0x08602034, 0x09002003},
      {0x08604001, 0x09002005},
      {0x08604013, 0x09002006},
      {0x08604020, 0x09002008},
      {0x08606000, 0x09002009},
      {0x08606004, 0x09002010},
      {0x08606012, 0x09002012},
      {0x08608000, 0x09002014},
      {0x08608001, 0x09002016},
      {0x08608002, 0x09002162}}},
};

// The upper twelve bits: 0x13006055 gives 0x130.
constexpr uint16_t BranchOf(uint32_t version) { return static_cast<uint16_t>(version >> 20); }

const Branches* FindDataBranch(uint16_t branch) {
    for (const Branches& row : kBranches)
        if (row.data == branch) return &row;
    return nullptr;
}

// Answers the version that the steps give, or otherwise.
uint32_t Equivalent(const Branches& row, uint32_t version, uint32_t otherwise) {
    // Steps are tried as written. In the row of 0x130 the change 0x13006060 lies behind 0x13006012
    // and 0x13006055, then 0x13006067 reaches it, and the answer is 0x14002004.
    for (const Step& step : row.steps) {
        if (!step.upTo) break;
        if (version <= step.upTo) return step.from;
    }
    return otherwise;
}

}  // namespace

uint32_t GetRunningVersion() {
    const uint32_t version = MGGetAppAPIVersion(nullptr);
    // A zero would belong to no branch in the table.
    return version ? version : kRunningVersion;
}

// True if the data lack the change. Numbers alone mislead across branches: with current
// 0x14002010, data 0x14002003 look newer than change 0x13006060, but the step asks for 0x14002004,
// so the answer is true.
bool VersionShouldMutate(uint32_t data, uint32_t change, uint32_t current) {
    // Without this, data of the current version would count as old for a change behind the last
    // step, where the limit is current + 1.
    if (data == current) return false;
    if (!FindDataBranch(BranchOf(current))) {
        DbgMsg(kDWarn) << "Version tables need to be updated for VersionShouldMutate for this branch: " << current;
        return data < change;
    }
    // Both branches must fit. A change behind the last step has reached no data yet, and current +
    // 1 makes all data up to the current version older than it.
    for (const Branches& row : kBranches)
        if (row.change == BranchOf(change) && row.data == BranchOf(data))
            return data < Equivalent(row, change, current + 1);
    // Within one branch, or between branches without a common row, the order of the numbers
    // decides.
    return data < change;
}

bool VersionShouldMutateToCurrent(uint32_t data, uint32_t change) {
    return VersionShouldMutate(data, change, GetRunningVersion());
}

// Translates a version of the neighbouring branch into the running one. With 0x14002010 running,
// 0x13006096 becomes 0x14002005, while 0x13009000 lies behind the last step and becomes
// 0x14002011, one more than what is running.
uint32_t GetBranchCompatibleVersion(uint32_t version) {
    const uint32_t running = GetRunningVersion();
    const Branches* row = FindDataBranch(BranchOf(running));
    if (!row) {
        DbgMsg(kDWarn) << "Version tables need to be updated for GetBranchCompatibleVersion for this branch: "
                       << running;
        return version;
    }
    return BranchOf(version) == row->change ? Equivalent(*row, version, running + 1) : version;
}

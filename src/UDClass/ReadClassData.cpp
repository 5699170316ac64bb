/*
 * Turns the flat data of saved values into instances of the classes that exist now. A value starts
 * with its number of levels; unless that is zero, a class name and one version per level follow,
 * from the value's own class upwards, and then the data blocks in the opposite order, the
 * root-most first. The versions are compared with the present classes, which gives a plan; by this
 * plan blocks are read straight into the value, converted through the mutation history, or passed
 * over. The class and its ancestors are kept from one value to the next, so values of the same
 * class in a row need one lookup.
 */
#include "UDClass/ReadClassData.h"

#include <algorithm>
#include <memory>

#include "UDClass/FlatClassData.h"
#include "UDClass/MutationHistory.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"
#include "tdcore/TDContainer.h"

namespace {

// How the saved blocks become data of today's classes. The steps follow the order of the blocks, the root-most class
// first.
struct Step {
    enum Kind {
        kMutate,   // the next block belongs to the next class, and has the form of the record's version
        kSkip,     // so many blocks belong to classes that aren't there any more
        kDefault,  // so many classes did not exist then
    } kind;
    uint32_t count;
    const OMUDClass* udClass = nullptr;
    // The record was found in this history, so the step holds both together, even after it has
    // left the plan.
    std::shared_ptr<const MutationHistory> history = {};
    const MutationRecord* record = nullptr;
};

// Use one reader for a whole array, as it remembers the class of the former value. When m_classes
// isn't empty, its first element is m_class, and that class has passed the check against
// m_expected. The short way at the start of Read relies on both.
class InstReader {
public:
    InstReader(UDClassReader& reader, OMUDClass& expected) : m_reader(reader), m_expected(expected) {}

    // With a null value the data are only passed over, and the class isn't looked up.
    MgErr Read(UDClassInst** value) {
        if (value && !m_classes.empty() && m_reader.TakeFlatHead(m_classes[0]->FlatHead())) {  // true for most values
            if (m_reader.ReadsForProgram())
                if (const MgErr err = m_class->CheckInstantiable()) return err;
            SetToClassDefault(value, *m_class);
            // A former value with older levels may have left a smaller number here. With all
            // levels direct, steps left from its plan aren't looked at.
            m_direct = m_classes.size();
            return ReadLevels(uint32_t(m_direct), value);
        }
        const uint32_t levels = m_reader.ReadNumLevels();
        if (const MgErr err = m_reader.Status()) return err;
        // No levels means an object of the root class itself, so neither name nor blocks follow.
        // It fits only where the root is expected, and the value then keeps the default that it
        // had before.
        if (!levels) return !value || m_expected.IsRoot() ? MgErr{kErrNone} : IsOther(OMUDClassMgr::Get()->Root());
        m_reader.ReadClassNameText(&m_name);
        if (const MgErr err = m_reader.Status()) return err;
        if (m_name.empty()) return kErrDamagedClassData;
        if (!value) return CopyFlatUDClassLevels(m_reader, nullptr, levels);
        if (const MgErr err = FindClass()) return err;
        if (m_class->IsPlaceholder()) return Keep(levels, value);
        if (m_class.Get() != &m_expected && !m_class->IsDescendantOf(m_expected)) return IsOther(*m_class);
        bool isDefault = false;
        // Takes all versions from the reader, which then stands at the first block. The value is
        // set to its class's default only afterwards, so a failed plan leaves it as it was.
        if (const MgErr err = PlanLevels(levels, &isDefault)) return err;
        SetToClassDefault(value, *m_class);
        return isDefault ? MgErr{kErrNone} : ReadLevels(levels, value);
    }

private:
    // Goes from the root-most class down to the value's own, as the blocks do. An error other than
    // kErrCancelled puts the value back to its default, so no half-read value remains, and is
    // reported as damaged data.
    MgErr ReadLevels(uint32_t levels, UDClassInst** value) {
        m_blocksLeft = levels;
        MgErr err = kErrNone;
        for (size_t i = m_classes.size(); i-- && !err;)
            err = i < m_direct ? ReadBlock(*m_classes[i], value) : ReadPlanned(*m_classes[i], value);
        if (!err) err = SkipBlocks(m_blocksLeft);
        if (!err || err == kErrCancelled) return err;
        SetToClassDefault(value, *m_class);
        return IsCorrupt();
    }

    MgErr IsOther(const OMUDClass& found) const {
        DbgMsg(kDWarn) << "a value of " << found.Identity() << " cannot be one of " << m_expected.Identity();
        return kErrDataOfOtherClass;
    }
    MgErr IsCorrupt() const {
        DbgMsg(kDWarn) << "the saved data of a value of " << m_class->Identity() << " are damaged";
        return kErrDamagedClassData;
    }

    // Values in a row mostly have the same class, which is then kept.
    MgErr FindClass() {
        const bool inProgram = m_reader.ReadsForProgram();
        if (!m_class || m_name != m_lastName) {
            QualifiedName name;
            // Forgets the former class before the lookup. If that fails, the null class forces a
            // new lookup for the next value, even under the same name.
            m_class = {};
            m_classes.clear();
            if (m_reader.ReadQualifiedName(m_name, &name)) return kErrDamagedClassData;
            // The reader's own context goes first, then that of the expected class. A context with
            // all bits set is passed on as 0, which means any.
            const uint64_t context = m_reader.Context() ? m_reader.Context() : m_expected.Context();
            const MgErr err =
                OMUDClassMgr::Get()->FindUDClassByName(name, context == ~uint64_t{0} ? 0 : context,
                                                       inProgram ? IUDClassMgr::kLoaded : IUDClassMgr::kLoad, &m_class);
            if (err) return err == kErrNotFound ? kErrNotInstantiable : err;
            m_lastName = m_name;
        }
        // Checked for each value of a program, also when the class was kept from the former one.
        return inProgram ? m_class->CheckInstantiable() : MgErr{kErrNone};
    }

    // Keeps the saved data of a placeholder's value in flat form. The number of levels and the
    // name have already been taken from the reader, so they are written again in front of the
    // copied levels.
    MgErr Keep(uint32_t levels, UDClassInst** value) {
        if (m_reader.RejectsPlaceholders()) return kErrNotInstantiable;
        LStrOutputBuf out(64);
        QXDataWriter writer(&out, m_reader.FormatVersion(), GetSwappingEndianizer());
        writer.WriteUInt32(levels);
        writer.WritePStrString(m_name, 4);
        if (const MgErr err = CopyFlatUDClassLevels(m_reader, &writer, levels)) return err;
        SetToClassDefault(value, *m_class);
        return SetPlaceholderFlatData(value, out.ReleaseHandle(true));
    }

    // Compares the saved levels with today's classes, from the value's own class upwards.
    MgErr PlanLevels(uint32_t levels, bool* isDefault) {
        if (m_classes.empty() || m_classes[0] != m_class.Get()) {
            m_classes.clear();
            for (OMUDClass* at = m_class.Get(); !at->IsRoot(); at = at->GetParentClass()) m_classes.push_back(at);
        }
        m_plan.clear();
        m_direct = 0;
        size_t at = 0;
        uint32_t skip = 0;
        uint8_t nameKey = 0;
        for (uint32_t left = levels; left--;) {
            const ClassVersion version = m_reader.ReadVersion();
            if (m_reader.Status()) return kErrDamagedClassData;
            if (skip) {
                skip--;
                continue;
            }
            *isDefault = levels == 1 && version.IsNone();
            if (*isDefault) return kErrNone;
            if (at == m_classes.size()) return IsCorrupt();
            const OMUDClass& udClass = *m_classes[at];
            // Direct levels exist only below the first changed one. After a planned step even a
            // level of the present version needs a record, because m_direct counts from the
            // value's own class without gaps.
            if (m_plan.empty() && !nameKey && version == udClass.Version()) {
                m_direct++;
                at++;
                continue;
            }
            Step step{Step::kMutate, 1, &udClass, udClass.GetHistory()};
            step.record = step.history ? step.history->Find(nameKey, version) : nullptr;
            if (!step.record) return IsUnknown(udClass, version, nameKey);
            // Refers to the record in the history, not to the step, and so stays valid when the
            // step is moved into the plan.
            const MutationRecord& record = *step.record;
            m_plan.push_back(std::move(step));
            if (record.levelsRemoved) {
                skip = record.levelsRemoved == MutationRecord::kAllLevels ? left : record.levelsRemoved;
                m_plan.push_back({Step::kSkip, skip});
            }
            // The increment passes the class of this record, so the limit is the number of classes
            // above it.
            const size_t added = std::min<size_t>(record.levelsAdded, m_classes.size() - ++at);
            if (added) m_plan.push_back({Step::kDefault, uint32_t(added)});
            at += added;
            // The next level is looked up under the name that the parent had at the time of this
            // record.
            nameKey = record.parentNameKey;
        }
        // If the top saved level was mutated, its parent in that version must have been the root;
        // otherwise levels are missing from the data.
        const bool endsAtRoot = m_plan.empty() || m_plan.back().kind != Step::kMutate ||
                                m_plan.back().record->parent.GetQualifiedName() == OMUDClassMgr::Get()->Root().Name();
        return skip || at < m_classes.size() || !endsAtRoot ? IsCorrupt() : MgErr{kErrNone};
    }

    static MgErr IsUnknown(const OMUDClass& udClass, const ClassVersion& version, uint8_t nameKey) {
        const std::shared_ptr<const MutationHistory> history = udClass.GetHistory();
        const bool isOlder = !history || version < udClass.Version();
        const std::string name = nameKey && history ? history->FormerName(nameKey) : std::string();
        DbgMsg(kDWarn) << "a value has data of version " << version.major << "." << version.minor << "." << version.fix
                       << "." << version.build << " of " << udClass.Identity() << (name.empty() ? "" : ", then ")
                       << name.c_str() << (isOlder ? ", which nobody knows any more" : ", which is newer");
        return isOlder ? kErrOlderClassData : kErrNewerClassData;
    }

    // The count is a copy, so a caller may pass m_blocksLeft itself although the loop changes it.
    MgErr SkipBlocks(uint32_t count) {
        for (; count; count--, m_blocksLeft--) {
            const int32_t size = m_reader.ReadLevelSize();
            if (size < 0) return kErrDamagedClassData;
            if (size) m_reader.ReadBytes(nullptr, size_t(size));
            if (const MgErr err = m_reader.Status()) return err;
        }
        return kErrNone;
    }

    MgErr ReadPlanned(const OMUDClass& udClass, UDClassInst** value) {
        // Blocks of removed classes lie in front of the block of the class below them, so they
        // must be passed over first.
        while (!m_plan.empty() && m_plan.back().kind == Step::kSkip) {
            if (const MgErr err = SkipBlocks(m_plan.back().count)) return err;
            m_plan.pop_back();
        }
        if (m_plan.empty()) return kErrDamagedClassData;
        if (m_plan.back().kind == Step::kDefault) {
            // One step serves several classes: each call uses up one of them and reads no block,
            // so that level keeps its default.
            if (!--m_plan.back().count) m_plan.pop_back();
            return kErrNone;
        }
        const Step step = std::move(m_plan.back());
        m_plan.pop_back();
        if (step.udClass != &udClass) return kErrDamagedClassData;
        return step.history->IsLikePresent(*step.record) ? ReadBlock(udClass, value) : ReadOldBlock(step, value);
    }

    // Reads the next block into the memory that room provides. *isThere stays false for an empty block.
    template <class Room>
    MgErr ReadNext(const TDImpPtr& type, bool* isThere, Room room) {
        m_blocksLeft--;
        const int32_t size = m_reader.ReadLevelSize();
        if (const MgErr err = m_reader.Status()) return err;
        // An empty block leaves the level at its default, and room isn't called for it.
        if (size <= 0) return size ? kErrDamagedClassData : MgErr{kErrNone};
        void* data = nullptr;
        if (const MgErr err = room(&data)) return err;
        const size_t taken = m_reader.ReadLevelData(type, data);
        *isThere = true;
        const MgErr err = m_reader.Status();
        // The type must use up exactly the size given: if 12 bytes are announced and 8 are taken,
        // the data are damaged.
        return err || taken == size_t(size) ? err : kErrDamagedClassData;
    }
    MgErr ReadBlock(const OMUDClass& udClass, UDClassInst** value) {
        bool isThere = false;
        return ReadNext(udClass.LevelTD(), &isThere, [&](void** data) { return LevelToWrite(udClass, value, data); });
    }
    static MgErr LevelToWrite(const OMUDClass& udClass, UDClassInst** value, void** data) {
        // Must come before the address is taken, as it may make the value point to another
        // instance.
        const MgErr err = SeparateFromDefaultDefault(value);
        if (!err) *data = ValueAt((*value)->data, size_t(std::max(udClass.LevelOffset(), 0)));
        return err;
    }

    // Reads the block in its former type into a local value and converts that into the present
    // level.
    MgErr ReadOldBlock(const Step& step, UDClassInst** value) {
        const OMUDClass& udClass = *step.udClass;
        const MutationRecord* const record = step.record;
        MgErr err;
        const QXLocalValue old(record->type, &err);
        if (err) return err;
        bool isThere = false;
        err = ReadNext(record->type, &isThere, [&](void** data) {
            *data = old.data;
            // XML contains only the elements that differ from the default.
            return record->type.CopyData(record->defaults.data, old.data);
        });
        // A class without a level of its own has nowhere to put the data, but the block had to be
        // read to reach the next one.
        if (err || !isThere || udClass.LevelIndex() < 0) return err;
        void* level = nullptr;
        err = LevelToWrite(udClass, value, &level);
        return err ? err : step.history->MutateToPresent(*record, old.data, udClass.LevelTD(), level);
    }

    UDClassReader& m_reader;
    OMUDClass& m_expected;
    OMUDClassRef m_class;  // the class of the last value
    std::string m_name, m_lastName;
    std::vector<OMUDClass*> m_classes;  // this class and its ancestors without the root
    size_t m_direct = 0;                // the first so many classes have the same data as the saved ones
    std::vector<Step> m_plan;           // the steps for the others, the last step first
    uint32_t m_blocksLeft = 0;
};

}  // namespace

// Stops at the first error; later values aren't touched. Without store the values only get the
// default of the expected class, while their data are still passed over.
MgErr UnflattenUDClassData(UDClassReader& reader, OMUDClass& expected, UDClassInst** values, size_t count, bool store) {
    InstReader each(reader, expected);
    for (size_t i = 0; i < count; i++) {
        if (values) SetToClassDefault(&values[i], expected);
        MgErr err = reader.Status();
        if (!err) err = TryMgErr([&] { return each.Read(values && store ? &values[i] : nullptr); });
        if (err) return err == kErrPastEnd ? kErrDamagedClassData : err;
    }
    return kErrNone;
}

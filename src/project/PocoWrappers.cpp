// The items, conflicts and choices of a copy as modules see them. These objects may outlive the copy.
#include "mgcore/QXExcept.h"
#include "project/PocoManager.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "qxrt/ImageData.h"

namespace {

// Counts as success, since only negative results are errors. A caller of a yes/no method must
// therefore compare the value with kHResultOK; testing for failure can't tell yes from no.
constexpr HResult kHResultNo = 1;

// Gives access to a part of a copy as long as the copy exists.
template <class Interface, const InterfaceId& id, class Object>
class PocoWrapper : public OneFace<Interface, id> {
protected:
    // The manager must already be owned by a shared_ptr. Otherwise weak_from_this gives an empty
    // pointer, and each later call through With or Ask ends in kHResultFail.
    PocoWrapper(Object& object, CPocoManager& manager) : m_object(&object), m_manager(manager.weak_from_this()) {}

    // Common path of the methods that take a pointer. A null pointer is refused before the copy is
    // looked at, then an ended copy gives kHResultFail. Otherwise the result of work is returned,
    // unless TryMgErr reports an error, which becomes kHResultNoMemory whatever its cause.
    template <class Work>
    HResult With(const void* out, Work work) {
        if (!out) return kHResultNullPointer;
        // The strong reference lasts until the call returns. If work makes the last outside owner
        // let go of the copy, m_object still stays valid for the rest of work.
        const std::shared_ptr<CPocoManager> keeps = m_manager.lock();
        if (!keeps) return kHResultFail;
        HResult result = kHResultOK;
        return TryMgErr([&] { result = work(*m_object); }) ? kHResultNoMemory : result;
    }
    // Narrows the value to 32 bits. An icon, which is 64 bits wide inside the copy, keeps only its
    // lower half here; GiveImage passes on the whole value.
    template <class Work>
    HResult GiveNumber(uint32_t* out, Work work) {
        return With(out, [&](Object& its) {
            *out = static_cast<uint32_t>(work(its));
            return kHResultOK;
        });
    }
    // For methods without an output pointer: true becomes kHResultOK, false becomes kHResultNo,
    // and an ended copy gives kHResultFail. Actions use it too and return true from their work, so
    // that they report kHResultOK.
    template <class Work>
    HResult Ask(Work work) {
        const std::shared_ptr<CPocoManager> keeps = m_manager.lock();
        return !keeps ? kHResultFail : work(*m_object) ? kHResultOK : kHResultNo;
    }
    template <class Work>
    HResult GiveImage(ImageData* out, Work work) {
        return With(out, [&](Object& its) {
            // This lock can't come back empty, because With holds its own strong reference while
            // the work runs.
            const std::shared_ptr<CPocoManager> keeps = m_manager.lock();
            keeps->ConvertIcon(work(its), out);
            return kHResultOK;
        });
    }

    // Points into data that belongs to the copy, so it may be used only while a strong reference
    // to the manager is held. After the copy has ended it dangles, and only the failed lock keeps
    // the methods away from it.
    Object* const m_object;

private:
    // Weak, so that a module that holds on to a wrapper doesn't keep the whole copy alive.
    const std::weak_ptr<CPocoManager> m_manager;
};

// Makes one wrapper for each entry, in the order of the list, and hands them over as an array. It
// runs inside With, so an error thrown halfway is turned into a result there.
template <class Interface, class List, class Make>
HResult GiveWrappers(const List& list, uint32_t* count, Interface*** out, Make make) {
    InterfaceList<Interface> wrappers;
    // The &* turns raw pointers and unique_ptr alike into a plain pointer, so lists of items and
    // the owned list of choices can share this function.
    for (const auto& one : list) wrappers.emplace_back(make(&*one));
    return GiveInterfaces(std::move(wrappers), count, out);
}

// An item of the tree. Related items and conflicts are wrapped anew at each call, so two wrappers
// of one item are different objects; compare the results of GetID, not the pointers.
class CPocoItemWrapper : public PocoWrapper<IqxPocoItemWrapper, kIqxPocoItemWrapperId, CPocoItem> {
public:
    explicit CPocoItemWrapper(CPocoItem& item) : PocoWrapper(item, item.GetManager()) {}
    HResult GetID(CZDIM* out) override {
        return With(out, [out](const CPocoItem& its) {
            *out = its.GetID();
            return kHResultOK;
        });
    }
    HResult GetName(wchar_t** out) override {
        return With(out, [out](const CPocoItem& its) { return GiveWideStr(its.GetName(), out); });
    }
    HResult GetImage(ImageData* out) override {
        return GiveImage(out, [](const CPocoItem& its) { return its.GetIcon(); });
    }
    HResult GetIcon(uint32_t* out) override {
        return GiveNumber(out, [](const CPocoItem& its) { return its.GetIcon(); });
    }
    HResult GetState(uint32_t* out) override {
        return GiveNumber(out, [](const CPocoItem& its) { return its.GetState(); });
    }
    HResult GetConflicts(uint32_t* count, IqxPocoConflictWrapper*** out) override {
        return With(
            out, [=](CPocoItem& its) { return GiveWrappers(its.GetConflicts(), count, out, NewPocoConflictWrapper); });
    }
    // An item without a parent gives kHResultOK and a null pointer, so the caller has to test the
    // pointer as well as the result.
    HResult GetParent(IqxPocoItemWrapper** out) override {
        return With(out, [out](const CPocoItem& its) {
            *out = NewPocoItemWrapper(its.GetParent());
            return kHResultOK;
        });
    }
    HResult GetChildren(uint32_t* count, IqxPocoItemWrapper*** out) override {
        return With(out,
                    [=](CPocoItem& its) { return GiveWrappers(its.GetChildren(), count, out, NewPocoItemWrapper); });
    }
};

// A choice has no link to its manager, unlike items and conflicts, so the constructor takes the
// manager as a separate argument.
class CPocoConflictChoiceWrapper
    : public PocoWrapper<IqxPocoConflictChoiceWrapper, kIqxPocoConflictChoiceWrapperId, const CPocoConflictChoice> {
public:
    CPocoConflictChoiceWrapper(const CPocoConflictChoice& choice, CPocoManager& manager)
        : PocoWrapper(choice, manager) {}
    // The index is signed inside the copy. A negative one arrives as a large number, -1 as
    // 4294967295, which the range check in SelectChoice then refuses.
    HResult GetIndex(uint32_t* out) override {
        return GiveNumber(out, [](const CPocoConflictChoice& its) { return its.index; });
    }
    HResult GetItem(IqxPocoItemWrapper** out) override {
        return With(out, [out](const CPocoConflictChoice& its) {
            *out = NewPocoItemWrapper(its.item);
            return kHResultOK;
        });
    }
    HResult GetName(wchar_t** out) override {
        return With(out, [out](const CPocoConflictChoice& its) { return GiveWideStr(its.name, out); });
    }
    HResult GetImage(ImageData* out) override {
        return GiveImage(out, [](const CPocoConflictChoice& its) { return its.icon; });
    }
    HResult GetIcon(uint32_t* out) override {
        return GiveNumber(out, [](const CPocoConflictChoice& its) { return its.icon; });
    }
};

class CPocoConflictWrapper : public PocoWrapper<IqxPocoConflictWrapper, kIqxPocoConflictWrapperId, CPocoConflict> {
public:
    explicit CPocoConflictWrapper(CPocoConflict& conflict) : PocoWrapper(conflict, conflict.GetManager()) {}
    HResult GetItem(IqxPocoItemWrapper** out) override {
        return With(out, [out](const CPocoConflict& its) {
            *out = NewPocoItemWrapper(its.GetItem());
            return kHResultOK;
        });
    }
    HResult GetCode(uint32_t* out) override {
        return GiveNumber(out, [](const CPocoConflict& its) { return its.GetCode(); });
    }
    HResult GetKind(uint32_t* out) override {
        return GiveNumber(out, [](const CPocoConflict& its) { return its.GetKind(); });
    }
    // kHResultOK means that the copy may go on without a solution, kHResultNo that this conflict
    // has to be solved first.
    HResult TestState() override {
        return Ask([](const CPocoConflict& its) { return its.TestState(); });
    }
    HResult GetText(wchar_t** out) override {
        return With(out, [out](const CPocoConflict& its) { return GiveWideStr(its.GetText(), out); });
    }
    HResult GetImage(ImageData* out) override {
        return GiveImage(out, [](const CPocoConflict& its) { return its.GetIcon(); });
    }
    HResult GetIcon(uint32_t* out) override {
        return GiveNumber(out, [](const CPocoConflict& its) { return its.GetIcon(); });
    }
    HResult HasChoices() override {
        return Ask([](const CPocoConflict& its) { return its.HasChoices(); });
    }
    HResult GetChoices(uint32_t* count, IqxPocoConflictChoiceWrapper*** out) override {
        return With(out, [=](CPocoConflict& its) {
            return GiveWrappers(its.GetChoices(), count, out,
                                [&](const CPocoConflictChoice* one) { return Wrap(its, one); });
        });
    }
    // With nothing selected, this succeeds and gives a null pointer.
    HResult GetSelectedChoice(IqxPocoConflictChoiceWrapper** out) override {
        return With(out, [out](CPocoConflict& its) {
            *out = Wrap(its, its.GetSelectedChoice());
            return kHResultOK;
        });
    }
    // Only the choice's index counts, even if it belongs to another conflict.
    HResult SelectChoice(IqxPocoConflictChoiceWrapper* choice) override {
        // With tests its first argument for null, which here is the input, so a null choice gives
        // kHResultNullPointer.
        return With(choice, [choice](CPocoConflict& its) {
            // If GetIndex fails, for example because the choice comes from a copy that has ended,
            // the index stays at UINT32_MAX and fails the range check below.
            uint32_t index = UINT32_MAX;
            choice->GetIndex(&index);
            const auto& choices = its.GetChoices();
            // With three choices, the indexes 0 to 2 pass and 3 gives kHResultFail.
            if (index >= choices.size()) return kHResultFail;
            its.ApplyChoice(*choices[index]);
            return kHResultOK;
        });
    }
    HResult GetBrowsePaths(uint32_t* count, wchar_t*** out) override {
        return With(out, [=](const CPocoConflict& its) { return GiveTexts(its.GetBrowsePaths(), count, out); });
    }
    HResult GetBrowsePath(wchar_t** out) override {
        return With(out, [out](const CPocoConflict& its) { return GiveWideStr(its.GetBrowsePath(), out); });
    }
    HResult SetBrowsePath(const wchar_t* path) override {
        return Ask([path](CPocoConflict& its) {
            its.SetBrowsePath(Utf8FromWide(path));
            return true;
        });
    }
    HResult RequiresRefresh() override {
        return Ask([](const CPocoConflict& its) { return its.RequiresRefresh(); });
    }
    HResult Refresh() override {
        return Ask([](CPocoConflict& its) {
            its.Refresh();
            return true;
        });
    }

private:
    // Null stays null, which is how GetSelectedChoice reports that nothing is selected.
    static IqxPocoConflictChoiceWrapper* Wrap(CPocoConflict& conflict, const CPocoConflictChoice* choice) {
        return choice ? NewComObject<CPocoConflictChoiceWrapper>(*choice, conflict.GetManager()) : nullptr;
    }
};

}  // namespace

// Accepting null lets GetParent and the GetItem methods pass on a missing item without a test of
// their own.
IqxPocoItemWrapper* NewPocoItemWrapper(CPocoItem* item) {
    return item ? NewComObject<CPocoItemWrapper>(*item) : nullptr;
}
IqxPocoConflictWrapper* NewPocoConflictWrapper(CPocoConflict* conflict) {
    return conflict ? NewComObject<CPocoConflictWrapper>(*conflict) : nullptr;
}

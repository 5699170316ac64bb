/*
 * Checks how a type definition control on a panel finds the VI that defines it, and when that VI
 * is loaded and let go. The fixture saves a program whose panel has one such control and whose
 * saved links name type.ctl, then loads it without its panel. The tests load the panel heap
 * themselves, because the panel's link object comes and goes with that heap, and then ask the
 * control for its referenced VI.
 */
#include "panel/PanelLinks.h"

#include "controls/TypeDef.h"
#include "execsys/LoadingPrograms.h"
#include "heapobjs/PropCallHelper.h"
#include "linker/CloseOperation.h"
#include "linker/HeapLinkRefs.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/PathTexts.h"
#include "panel/NewObjects.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOfVI.h"
#include "panel/PanelUnloading.h"
#include "saveload/SavedVI.h"
#include "vi/Above.h"
#include "vi/Clones.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

namespace {

// The uids tie the saved panel to its saved links and to the lookups in the tests, so all three
// have to use the same numbers.
constexpr int32_t kController = 10, kControl = 11, kInner = 12;

// Writes the panel as nested tags, closed in the reverse order of opening. The controller holds
// the type definition control, which in turn holds the numeric as its part.
std::string PanelWithTypeDef() {
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, kController).Int(SaveTag("typeDesc"), 1);
    out.Object(SaveTag("ddo"), kTypeDefClass, kControl).Int(SaveTag("typeDesc"), 1).Int(SaveTag("partID"), 82);
    out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, kNumericClass, kInner).Int(SaveTag("typeDesc"), 1);
    out.Int(SaveTag("partID"), kTypeDefControlPart).Close(kArrayElementTag).Close(SaveTag("partsList"));
    out.Close(SaveTag("ddo")).Close(kArrayElementTag).Close(SaveTag("ddoList"));
    out.Object(SaveTag("paneHierarchy"), kPaneClass, 3).Array(SaveTag("zPlaneList"), 1);
    // The ddoList has the controller in full already, so the pane only refers to it by uid.
    out.Reference(kArrayElementTag, kController).Close(SaveTag("zPlaneList")).Close(SaveTag("paneHierarchy"));
    return out.Close(SaveTag("root")).Close(kRootObjectTag).Bytes();
}

class PanelLinksThreadTest : public LoadingProgramsThreadTest {
protected:
    LinkIdentity Id(const char* name) { return LinkId(name, *context, (folder / name).c_str()); }
    VirtualInstrument* Load() {
        SavedMore more;
        more.panel = PanelWithTypeDef();
        more.addPanelLink = [&](SavedLinks& links) {
            links.Add("TDCC", "type.ctl", 0, TDImpPtr(), (folder / "type.ctl").c_str());
            // A count of 2 comes first, then the uids 11 and 999. Loading has to get past the uid
            // that matches nothing.
            for (const int32_t word : {2, kControl, 999}) links.writer.WriteInt32(word);  // the last one is no object
            links.writer.WritePath(nullptr);
        };
        SaveVI<LoadedVI::Run>(folder, "a.vi", 1, nullptr, 0, true, false, more);
        MgErr err = -1;
        VirtualInstrument* const vi = LoadVIByIdentity(Id("a.vi"), kLoadQuietly | kLoadSearchesNot, &err);
        EXPECT_EQ(0, err);
        return vi;
    }
    // The panel must be loaded, since the object is looked up by uid and used without a check.
    // Asking afresh each time also keeps this right after the heap was replaced.
    static const VirtualInstrument* DefinitionOn(VirtualInstrument& vi) {
        return VIUIDToObj(&vi, kControl)->GetReferencedVI();
    }
    StartTypes types;
};

// The definition is missing at first, turns up while the panel is loaded, and leaves again. The
// control has to follow each change without the panel being loaded anew.
TEST_F(PanelLinksThreadTest, ControlsFindTheirTypeDefinition) {
    VirtualInstrument* const vi = Load();
    ASSERT_TRUE(vi);
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    EXPECT_EQ(nullptr, DefinitionOn(*vi)) << "the file is missing";
    PropRequest path(GetPathTDR());  // programs still learn where it was
    // The numeric inside is asked, not the type definition control around it that has the link.
    path.Read(VIUIDToObj(vi, kInner), {0x633201B});
    EXPECT_EQ(0, path.error);
    EXPECT_EQ(folder / "type.ctl", TextOf(PathRef(*static_cast<Path*>(path.value.data))));
    EXPECT_EQ(kVIIsIdle, vi->GetExecState()) << "the program has its code without it";
    const HeapLinkObj* const links = FindHeapLinkObj(*vi, kPanelLink);
    ASSERT_TRUE(links);
    ASSERT_EQ(1u, links->GetHeldLinkRefs().size());
    EXPECT_TRUE(links->GetHeldLinkRefs()[0]->GetFlags() & kLinkRefIsTagged);

    // The clone's panel is loaded only after the definition has appeared, so both orders are
    // covered: the definition after the panel for the original, and before it for the clone.
    const std::unique_ptr<VirtualInstrument> clone(vi->Clone(1));
    VirtualInstrument definition(kControlVI, Id("type.ctl"));
    MgErr err;
    VILinkObj* const object = CreateVILinkObj(&err, definition, kControlLink, Id("type.ctl"), nullptr);
    ASSERT_EQ(0, err);
    EXPECT_EQ(&definition, DefinitionOn(*vi));
    ASSERT_EQ(0, LoadPanelHeap(*clone));
    EXPECT_EQ(&definition, DefinitionOn(*clone));
    object->Remove();
    EXPECT_EQ(nullptr, DefinitionOn(*vi));
    EXPECT_EQ(nullptr, DefinitionOn(*clone));

    // Dropping the heap takes the link object along, and loading the panel once more has to create
    // a new one.
    clone->SetFPHeap(nullptr);
    vi->SetFPHeap(nullptr);
    EXPECT_EQ(nullptr, FindHeapLinkObj(*vi, kPanelLink));
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    EXPECT_NE(nullptr, FindHeapLinkObj(*vi, kPanelLink));
}

// With type.ctl on disk, loading the program alone does not bring it in, but loading its panel
// does. From then on CloseVI refuses the definition until the program that uses it is closed, and
// then both are gone.
TEST_F(PanelLinksThreadTest, TheDefinitionComesAndGoesWithThePanel) {
    SavedMore control;
    control.kind = kControlVI;
    SaveVI<LoadedVI::Run>(folder, "type.ctl", 1, nullptr, 0, false, false, control);
    VirtualInstrument* const vi = Load();
    ASSERT_TRUE(vi);
    EXPECT_FALSE(FindVIByIdentity(Id("type.ctl")));
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    VirtualInstrument* const definition = FindVIByIdentity(Id("type.ctl"));
    ASSERT_TRUE(definition);
    EXPECT_EQ(definition, DefinitionOn(*vi));
    EXPECT_FALSE(definition->linkObj->IsBad()) << "or its controls would be greyed";
    EXPECT_FALSE(CloseVI(*definition)) << "the panel needs it";
    EXPECT_TRUE(CloseVI(*vi));
    EXPECT_FALSE(FindVIByIdentity(Id("type.ctl")));
}

TEST_F(PanelLinksThreadTest, ANewControlComesFromItsFile) {
    SavedMore control;
    control.kind = kControlVI;
    control.panel = StreamOfPanel(1);
    SaveVI<LoadedVI::Run>(folder, "type.ctl", 1, nullptr, 0, true, false, control);
    VirtualInstrument* const vi = Load();
    ASSERT_TRUE(vi);
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    VirtualInstrument* const definition = FindVIByIdentity(Id("type.ctl"));
    ASSERT_TRUE(definition);
    const AutoPath file(PathRef(folder / "type.ctl", PathRefFormatUnix()));
    const auto make = [&] { return NewPanelObjectByName(vi->GetFPHeap(), {50, 80}, "type.ctl", file, 0); };
    for (const bool isTypeDef : {false, true}) {
        // The same file gives two results. Without the flag the new object is a plain numeric with
        // no link, and with it a type definition control that refers to the definition.
        definition->flags = isTypeDef ? definition->flags | viTypeDef : definition->flags & ~viAnyTypeDef;
        BasicObject* const made = make();
        ASSERT_TRUE(made);
        EXPECT_EQ(isTypeDef ? kTypeDefClass : kNumericClass, ObjClassId(made));
        EXPECT_EQ(isTypeDef ? definition : nullptr, made->GetReferencedVI());
        EXPECT_TRUE(ObjGetTDR(made).IsNumeric());
        // Points are vertical, then horizontal. From {50, 80} the object gets top 40 and left 30,
        // so it begins 10 above and 50 to the left of the point.
        Rect place;
        made->GetRect(&place, 2);
        EXPECT_EQ(40, place.top);
        EXPECT_EQ(30, place.left);
    }
    definition->flags &= ~viAnyTypeDef;
    // An ordinary program is no source for a control, so the result is null.
    const AutoPath noControl(PathRef(folder / "a.vi", PathRefFormatUnix()));
    EXPECT_FALSE(NewPanelObjectByName(vi->GetFPHeap(), {}, "a.vi", noControl, 0));
}

TEST_F(PanelLinksThreadTest, ObjectsJoinAndLeaveTheirReference) {
    VirtualInstrument* const vi = Load();
    ASSERT_TRUE(vi);
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    LinkObj& links = *FindHeapLinkObj(*vi, kPanelLink);
    VirtualInstrument definition(kControlVI, Id("other.ctl"));
    MgErr err;
    CreateVILinkObj(&err, definition, kControlLink, Id("other.ctl"), nullptr);
    // The uid 999 matches no object, yet it counts as a user of the reference. That keeps the
    // reference alive below after the real control has left.
    HeapLinkRef* const ref = FindOrAddTypeDefRef(&err, Id("other.ctl"), links, 999);
    ASSERT_TRUE(ref) << err;
    // The same identity leads to the same reference, which now has two users, 999 and the control.
    EXPECT_EQ(ref, FindOrAddTypeDefRef(&err, Id("other.ctl"), links, kControl));
    EXPECT_EQ(&definition, DefinitionOn(*vi));
    EXPECT_EQ(nullptr, FindOrAddTypeDefRef(&err, Id("other.ctl"), links, kControl));
    EXPECT_EQ(1, err) << "it has it already";
    EXPECT_FALSE(ref->RemoveObject(kControl));
    EXPECT_EQ(nullptr, DefinitionOn(*vi));
    EXPECT_FALSE(ref->RemoveObject(kControl)) << "it has left";
    EXPECT_FALSE(IsDeferredClosePending());
    // RemoveObject returns true only for the last user. At that moment the reference goes, and
    // closing the definition is put off rather than done here.
    EXPECT_TRUE(ref->RemoveObject(999));
    EXPECT_TRUE(IsDeferredClosePending()) << "the panel does not need the definition any more";
    EXPECT_EQ(1u, links.GetHeldLinkRefs().size());
    // The definition is a local variable, so its link objects have to go before it does.
    RemoveLinkObjsOf(definition);
}

}  // namespace

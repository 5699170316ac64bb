// Managers of refnum objects for tests, installed as long as they live.
#pragma once
#include <map>
#include <string>

#include "Texts.h"
#include "tdcore/QXData.h"
#include "tdcore/TDManagers.h"
#include "tdcore/TDOMIdKinds.h"

// Sessions have numbers; 0 is none. Their data in saved values are "lib", "fn", 1 and "state".
class Sessions final : public IReferenceManagerForTDCore, public IObjectManagerForTDCore {
public:
    // Installs itself as both managers. Only one object should live at a time, as the destructor
    // sets both back to null and not to the ones before.
    Sessions() {
        SetReferenceManagerForTDCore(this);
        SetObjectManagerForTDCore(this);
    }
    ~Sessions() {
        SetReferenceManagerForTDCore(nullptr);
        SetObjectManagerForTDCore(nullptr);
    }
    // Looked up with [], which adds an unknown number with an empty name instead of failing.
    std::map<uint64_t, std::string> names{{0, ""}, {5, "COM5"}, {6, "task"}};
    // With cookies set, only the ByCookie function copies a name and the plain one fails; without
    // it, the other way round. A caller that takes the wrong one gets an error.
    bool cookies = false, classFlag = false;
    // The session that was registered last, for tests to look at.
    uint64_t registered = 0;

    // Reads all 8 bytes, so the value must be a refnum of that size.
    static uint64_t At(const void* value) { return *static_cast<const uint64_t*>(value); }
    uint32_t RefObjNameLength(const void* value) override { return static_cast<uint32_t>(names[At(value)].size()); }
    uint32_t RefObjNameLengthByCookie(const void* value) override { return RefObjNameLength(value); }
    MgErr CopyRefObjName(const void* value, LStrHandle* name, int32_t) override {
        return cookies ? MgErr{kErrGeneric} : CopyName(value, name);
    }
    MgErr CopyRefObjNameByCookie(const void* value, LStrHandle* name, int32_t) override {
        return cookies ? CopyName(value, name) : MgErr{kErrGeneric};
    }
    // Makes a new handle that the caller has to free.
    MgErr CopyName(const void* value, LStrHandle* name) {
        LongText text(names[At(value)]);
        *name = text.Release();
        return kErrNone;
    }
    MgErr FindRefObjTDR(const LStr* name, void* value, const TDImpPtr&) override {
        // Goes through the numbers in rising order, so of two sessions with the same name the
        // lower one is found. Without a match, value stays as it was.
        for (const auto& [session, text] : names)
            if (text == std::string(reinterpret_cast<const char*>(name->str), name->cnt)) {
                *static_cast<uint64_t*>(value) = session;
                return kErrNone;
            }
        return 7;
    }
    MgErr FindRefObjTDRCookie(const LStr* name, void* value, const TDImpPtr& type) override { return FindRefObjTDR(name, value, type); }
    size_t WriteRefObjName(const void* value, QXDataWriter& writer) override { return writer.WriteLStrString(names[At(value)]); }
    size_t WriteRefObjNameByCookie(const void* value, QXDataWriter& writer) override { return WriteRefObjName(value, writer); }
    bool UDRefnumDataIsCookie() override { return cookies; }

    int32_t FlattenSessionData(const TDImpPtr&, const void*, int32_t mode, void*, QXDataWriter& writer, uint32_t, size_t) override {
        // Mode 0 writes nothing and only asks for the size, which is the same in both modes.
        if (mode) {
            for (const char* text : {"lib", "fn"}) writer.WriteLStrString(text);
            writer.WriteUInt32(1);
            writer.WriteLStrString("state");
        }
        // Each text has four bytes of length in front: 4 + 3 for "lib", 4 + 2 for "fn", 4 for the
        // number, 4 + 5 for "state", 26 in all. It must change together with the texts above.
        return 4 + 3 + 4 + 2 + 4 + 4 + 5;
    }
    bool WriteSavedSessionData(const TDImpPtr&, const void*, void*, QXDataWriter&, uint32_t) override { return false; }
    MgErr GMRegisterSesnTDR(uint64_t* session, void* value, const TDImpPtr&) override {
        registered = *static_cast<uint64_t*>(value) = *session;
        return kErrNone;
    }
    MgErr CookieToSession(const void* value, uint64_t* session) override {
        *session = At(value) + 100;
        return kErrNone;
    }
    bool HasClassHierarchy(const TDOMIdImpPtr&) override { return false; }
    // Only the second class counts: the one named "base" is an ancestor of any class.
    bool IsAncestor(const TDOMIdImpPtr&, const TDOMIdImpPtr& b) override { return IOClassName(b) == std::string("base"); }
    uint32_t ClassState(const TDOMIdImpPtr&) override { return 3; }
    bool AreClassesRelated(const TDOMIdImpPtr&, const TDOMIdImpPtr&) override { return true; }
    MgErr GetParentClassOMId(const TDOMIdImpPtr&, TDOMIdImpPtr*) override { return kErrGeneric; }
    bool HasCompatibleParent(const TDImpPtr&, const TDImpPtr&) override { return false; }
    bool QueryClassFlag(const TDOMIdImpPtr&) override { return classFlag; }
    MgErr UnflattenSessionData(const TDImpPtr&, void*, QXDataReader& reader) override {
        std::string text;
        // Must read in the order in which FlattenSessionData writes, or the reader is out of step
        // with what follows.
        for (int i = 0; i < 2; i++) reader.ReadLStrString(text);
        reader.ReadUInt32();
        reader.ReadLStrString(text);
        // The last text is only compared if reading went well; cut data just passes its error on.
        EXPECT_TRUE(reader.Status() || text == "state");
        return reader.Status();
    }
};

// The access of a program to a property of a VI or of the application, for any type that the program gives for the
// value.
#pragma once
#include <initializer_list>
#include <string>

#include "heapobjs/PropCall.h"
#include "mgcore/PathRef.h"
#include "tdcore/SharedTDs.h"

struct PropertyAccess {  // the Give functions answer 1 for a type that can't take the value
    PropEntry& entry;    // has data

    bool IsRead() const { return entry.flags & PropEntry::kRead; }
    QXDataPtr Value(const TDImpPtr& usual = {}) const { return {entry.type ? entry.type : usual, entry.data}; }

    MgErr Give(const std::string& text) const { return Value(GetStringTDR()).SetString(text); }
    MgErr Give(uint32_t number) const {
        Value(GetUInt32TDR()).SetInt32(static_cast<int32_t>(number));
        return kErrNone;
    }
    MgErr Give(bool value) const {
        if (entry.type && !entry.type.IsBoolean()) return kErrBadArg;
        *static_cast<uint8_t*>(entry.data) = value;
        return kErrNone;
    }
    bool HasPath() const { return !entry.type || entry.type.IsPath(); }
    MgErr GivePath(Path path) const {
        return HasPath() ? PathRef(path).CopyToPath(static_cast<Path*>(entry.data)) : MgErr{kErrBadArg};
    }
    // Gives a rectangle or a point, as its numbers.
    MgErr Give(std::initializer_list<int32_t> numbers) const {
        if (!entry.type || entry.type.IsArray() || entry.type.NumElts() < numbers.size()) return kErrBadArg;
        int32_t i = 0;
        for (const int32_t number : numbers) Value().Element(i++).SetInt32(number);
        return kErrNone;
    }

    int32_t Part(int32_t index) const {  // an element of a written rectangle or point
        const bool isThere = entry.type && !entry.type.IsArray() && index < int32_t(entry.type.NumElts());
        return isThere ? Value().Element(index).GetInt32() : 0;
    }
    bool TakeBool() const { return *static_cast<const uint8_t*>(entry.data) != 0; }
    int32_t TakeNumber() const { return Value(GetUInt32TDR()).GetInt32(); }
    std::string TakeText() const {
        std::string text;
        Value(GetStringTDR()).GetString(&text);
        return text;
    }
};

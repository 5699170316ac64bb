// What a program gives to a method, and gets from it.
#pragma once
#include <string>
#include <vector>

#include "heapobjs/PropCall.h"
#include "server/References.h"

class QxVariant;

// The parameters of a request. What the caller did not wire has no data.
class MethodParameters {
public:
    explicit MethodParameters(const MethodRequest& request) : m_request(request) {}

    bool Has(int32_t index) const { return Data(index) != nullptr; }
    void* Data(int32_t index) const { return index < m_request.count ? m_request.parameters[index].data : nullptr; }
    // usual: the type when the caller gives none.
    QXDataPtr Value(int32_t index, const TDImpPtr& usual = {}) const;
    QXDataPtr Field(int32_t index, int32_t element) const;  // of a cluster; without data when there is none

    bool Bool(int32_t index, bool usual = false) const;
    int32_t Number(int32_t index, int32_t usual = 0) const;
    std::string Text(int32_t index) const;                // empty without one
    Path GetPath(int32_t index) const;                    // null without one; borrowed
    const QxVariant* Variant(int32_t index) const;        // null without one
    QxVariant** VariantHolder(int32_t index) const;       // the same, also when it is empty
    UHandle* Numbers(int32_t index, size_t bytes) const;  // an array of numbers of that size; null for what is none

    // Nothing happens for what is not wired.
    void Give(int32_t index, bool value) const;
    void Give(int32_t index, int32_t value) const;
    MgErr Give(int32_t index, const std::string& text) const;
    MgErr GivePath(int32_t index, const PathRef& path) const;  // 1: there is something else

private:
    const MethodRequest& m_request;
};
bool IsArrayOfNumbers(const TDImpPtr& type, size_t bytes);  // of that size, in one dimension
MgErr GivePicture(const QXDataPtr& to, int32_t image);      // as such a cluster; nothing happens without data
bool IsImageDataType(const TDImpPtr& type);                 // a cluster that has its handles where ImageData has them
// An answer for each, in an array of the caller's type. What is no array answers 1.
MgErr GiveTexts(const QXDataPtr& array, const std::vector<std::string>& texts);
MgErr GivePaths(const QXDataPtr& array, const std::vector<Path>& paths);

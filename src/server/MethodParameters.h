// The values that a program gives to a method, and gets from it.
#pragma once
#include <string>
#include <vector>

#include "heapobjs/PropCall.h"
#include "server/References.h"

class QxVariant;

// The parameters of a request. A parameter that the caller did not wire has no data.
class MethodParameters {
public:
    explicit MethodParameters(const MethodRequest& request) : m_request(request) {}

    bool Has(int32_t index) const { return Data(index) != nullptr; }
    void* Data(int32_t index) const { return index < m_request.count ? m_request.parameters[index].data : nullptr; }
    // usual: the type of a value that comes without one.
    QXDataPtr Value(int32_t index, const TDImpPtr& usual = {}) const;
    QXDataPtr Field(int32_t index, int32_t element) const;  // an element of a cluster; without data when there is none

    bool Bool(int32_t index, bool usual = false) const;
    int32_t Number(int32_t index, int32_t usual = 0) const;
    std::string Text(int32_t index) const;                // empty for a missing text
    Path GetPath(int32_t index) const;                    // null for a missing path; stays the caller's
    const QxVariant* Variant(int32_t index) const;        // null for a missing variant
    QxVariant** VariantHolder(int32_t index) const;       // null for a missing variant; may hold an empty one
    UHandle* Numbers(int32_t index, size_t bytes) const;  // an array of numbers of that size; null for any other value

    // These give results. They do nothing for a parameter that is not wired.
    void Give(int32_t index, bool value) const;
    void Give(int32_t index, int32_t value) const;
    MgErr Give(int32_t index, const std::string& text) const;
    MgErr GivePath(int32_t index, const PathRef& path) const;  // kErrBadArg: the parameter is no path

private:
    const MethodRequest& m_request;
};
// Bytes: the size of each number; only for arrays of one dimension.
bool IsArrayOfNumbers(const TDImpPtr& type, size_t bytes);
// Gives a cluster of the type below; does nothing without data.
MgErr GivePicture(const QXDataPtr& to, int32_t image);
bool IsImageDataType(const TDImpPtr& type);  // a cluster with handles where ImageData has them
// Gives an array of the caller's type with an element for each text. kErrBadArg: the parameter is no array.
MgErr GiveTexts(const QXDataPtr& array, const std::vector<std::string>& texts);
MgErr GivePaths(const QXDataPtr& array, const std::vector<Path>& paths);

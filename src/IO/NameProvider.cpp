#include "IO/NameProvider.h"

#include <algorithm>
#include <cstddef>

#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"

MgErr VariantArraySetSize(VariantArrayHandle* var, int32_t count) {
    const int32_t old = *var ? (**var)->cnt : 0;
    for (int32_t i = std::max(count, 0); i < old; i++) QxVariantDestroy((**var)->elt[i]);
    if (count <= 0) return DSDisposeHandleVar(reinterpret_cast<UHandle*>(var));
    const size_t size = offsetof(VariantArray, elt) + size_t(count) * sizeof(QxVariant*);
    if (const MgErr err = DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(var), size)) {
        if (*var) (**var)->cnt = std::min(old, count);
        return err;
    }
    (**var)->cnt = count;
    return kErrNone;
}

TagNames::~TagNames() {
    LStrArraySetSize(&names, 0);
    VariantArraySetSize(&attributes, 0);
}
void TagNames::Swap(TagNames& other) {
    std::swap(names, other.names);
    std::swap(attributes, other.attributes);
}

std::vector<std::string> ListNames(const TagNames& names) {
    std::vector<std::string> list;
    const int32_t plain = names.names ? (*names.names)->cnt : 0;
    for (int32_t i = 0; i < plain; i++) list.push_back(LStrHandleToStdString((*names.names)->elt[i]));
    for (int32_t i = 0; !names.names && i < names.Count(); i++) {
        QxVariant** const entry = &(*names.attributes)->elt[i];
        AutoDSHandle<LStrHandle> name;
        if (!QxVariantCStrGetStringAttr(entry, "n", name.Var()) && name)
            list.push_back(LStrHandleToStdString(name.Get()));
    }
    std::erase(list, "-");
    return list;
}

MgErr SetNameEntryAttributes(QxVariant** entry, const LStr* name, uint32_t symbol, int32_t command) {
    MgErr err = kErrNone;
    if (name) {
        AutoDSHandle<LStrHandle> copy;
        err = LStrFromPtr(copy.Var(), name->cnt, name->str);
        if (!err) err = QxVariantCStrSetStringAttr(entry, "n", copy.Get());
    }
    if (!err && symbol) err = QxVariantCStrSetUI32Attr(entry, "g", symbol);
    if (!err && command) err = QxVariantCStrSetUI32Attr(entry, "id", uint32_t(command));
    return err ? err : QxVariantCStrSetUI32Attr(entry, "f", 0x30000);
}

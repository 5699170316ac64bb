#include "heapobjs/Actions.h"

DoitPath& DoitPath::operator=(const DoitPath& other) {
    int32_t i = 0;
    while ((m_steps[i] = other.m_steps[i]).kind) i++;
    return *this;
}

void InitDoitRec(DoitStep at, BasicObject* object, uint32_t kind, uint32_t part, int64_t index) {
    if (!at) return;
    *at = {object, kind, part, index};
    at.Next();
}
void ResetDoitRec(DoitStep at) {
    if (at) InitDoitRec(at, at->object, at->kind, kObjectItself, 0);
}

#include "mgcore/MGPlacementDeletor.h"

static MGPlacementDeletor* gNewest;

void MGPlacementDeletor::Register(MGPlacementDeletor* deletor) {
    deletor->m_next = gNewest;
    gNewest = deletor;
}

void MGPlacementDeletor::DeleteAll() {
    MGPlacementDeletor* chain = gNewest;
    gNewest = nullptr;
    while (chain) {
        MGPlacementDeletor* next = chain->m_next;
        delete chain;
        chain = next;
    }
}

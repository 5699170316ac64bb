// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "data/Above.h"

// Nobody knows what charts show.
QXEditor* GetQXEditor() {
    return nullptr;
}

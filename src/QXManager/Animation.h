// Images that move.
#pragma once

bool AnimationsAreOn();  // by the setting "animateImages"; else their first frame stays

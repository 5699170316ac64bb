// Images that move.
#pragma once

bool AnimationsAreOn();  // the setting "animateImages"; when it is off, only the first frame of an image shows

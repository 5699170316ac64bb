// Elements of collections whose type has routines of its own in compiled code.
#pragma once

void InstallGeneratedDispatch();  // before programs run

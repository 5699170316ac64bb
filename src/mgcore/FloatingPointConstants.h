// Infinities, NaN and other constants that the whole engine shares.
#pragma once

class IServiceObject;
IServiceObject* GetFloatingPointConstantsService();

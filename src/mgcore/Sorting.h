// Sorting, searching and lists of objects; all functions are in the public header.
#pragma once
#include "qxrt/Sorting.h"

// Sorting, searching and lists of objects; everything stands in the public header.
#pragma once
#include "qxrt/Sorting.h"

/* The example of a plug-in control, for the engine that the tests have in themselves. */
#include "../../examples/dial/plugin.c"

/* The sockets of the network's browser, for tests: it needs none. */
int TrevanoSocketStartup(void) { return 0; }
int TrevanoSocketCleanup(void) { return 0; }

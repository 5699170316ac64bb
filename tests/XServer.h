// A display for tests, without a desktop: one server serves all tests of the process and ends with it.
#pragma once

bool StartXServer();  // and makes it the one that the environment names; false when there is none to start
